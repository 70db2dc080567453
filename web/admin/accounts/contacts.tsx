import { useContext } from "preact/hooks";
import { Button } from "../../common/controls";
import { type ControlProps, formDialog } from "../../common/form";
import { counted } from "../../common/format";
import { address, choice, named, text } from "../../common/kinds";
import { List } from "../../common/list";
import { MenuButton } from "../../common/menu";
import { tell } from "../../common/messages";
import { aboutColumns, contactLayout, freeLayout, personFields } from "../../common/person_fields";
import { showRemarks } from "../../common/remarks";
import type { Records } from "../../records";
import { api, download } from "../api";
import { type EntryForm, editEntry, entries } from "../forms/entries";
import { ticks } from "../forms/kinds";
import { known, learn } from "../forms/known";
import { RecordContext, depending } from "../forms/record_context";
import { type Rows, field, flag, half, needed, rows, section } from "../forms/rows";
import { asJsonText } from "../forms/transport";
import { progressRow, uploadFile } from "../forms/upload";
import { type Columns, type CsvSource, columnChoice, csvFileRow } from "./csv_import";

type User = Records["user"];
type Shared = Records["sharedaddressbook"];

/** The two kinds of address books differ in their keys and paths. */
interface Book<Owner = any, Contact = any, Group = any> {
    contacts: keyof Owner & string;
    groups: keyof Owner & string;
    name: keyof Contact & keyof Group & string;
    address: keyof Contact & string;
    members: keyof Group & string;
    importPath: string;
    exportPath: string;
}
type Contact = Record<string, string>;
type Group = Record<string, any>;

export const personalBook: Book<User, User["addressBookEntries"][number], User["addressBookGroups"][number]> = {
    contacts: "addressBookEntries",
    groups: "addressBookGroups",
    name: "displayName",
    address: "emailAddress",
    members: "names",
    importPath: "user/addressbookimport",
    exportPath: "user/addressbookexport",
};
export const sharedBook: Book<Shared, Shared["entries"][number], Shared["groups"][number]> = {
    contacts: "entries",
    groups: "groups",
    name: "commonName",
    address: "email",
    members: "members",
    importPath: "sharedaddressbook/import",
    exportPath: "sharedaddressbook/export",
};

const contactForm = (book: Book): EntryForm<Contact> => ({
    noun: "contact",
    unique: book.name,
    table: rows<any>(
        needed(half(book.name, "Display name", text)),
        needed(half(book.address, "Email address", address)),
        personFields,
    ),
});

const blankContact = (book: Book): Contact =>
    Object.fromEntries([book.name, book.address, ...personFields.map(({ key }) => key)].map((key) => [key, ""]));

/** What an import answers: contacts with the keys of a user's book, or columns to choose from. */
interface Found {
    entries: string;
    notImported: number;
    errors?: string[];
    map?: Contact;
    fields: Columns;
    hasTitles?: boolean;
}

async function importContacts(book: Book): Promise<Contact[] | undefined> {
    let reply: Found | undefined;
    const source = await formDialog<CsvSource & { format: number }>({
        title: "Import contacts",
        action: "Import",
        table: [csvFileRow, field("format", "It comes from", contactLayout), progressRow],
        values: { file: undefined, format: freeLayout },
        async save({ file, format }) {
            reply = await uploadFile<Found>(book.importPath, file!, { format });
            if (!reply.map) reply = await uploadFile<Found>(book.importPath, file!, { format, phase: "commit" });
        },
    });
    if (!source?.file || !reply) return undefined;
    const { file, format } = source;
    if (reply.map) {
        const column = columnChoice(reply.fields);
        const mapped = await formDialog<Contact>({
            title: "Which column holds what?",
            text: aboutColumns(file.name, !!reply.hasTitles),
            action: "Import",
            wide: true,
            table: rows(
                half("displayName", "Display name", column),
                needed(half("emailAddress", "Email address", column)),
                personFields.map(({ key, label }) => half(key, label, column)),
                progressRow,
            ),
            values: reply.map,
            save: async (map) =>
                (reply = await uploadFile(book.importPath, file, {
                    ...map,
                    format,
                    mapped: true,
                    phase: "commit",
                })),
        });
        if (!mapped) return undefined;
    }
    if (reply.notImported > 0)
        await showRemarks(
            [`${counted(reply.notImported, "row")} left out:`, ...(reply.errors ?? [])],
            "Not all could be read",
        );
    return JSON.parse(reply.entries).map(({ displayName, emailAddress, ...details }: Contact) => ({
        ...details,
        [book.name]: displayName,
        [book.address]: emailAddress,
    }));
}

const allUsers = { domain: "", group: "", noCommonNameAction: "user", useAllDetails: true };

const usersTable = rows<typeof allUsers>(
    half(
        "domain",
        "Of the domain",
        choice(() => [["", "All domains"], ...named(known.domains)]),
    ),
    half(
        "group",
        "In the group",
        choice(() => [["", "All groups"], ...named(known.groups)]),
    ),
    field(
        "noCommonNameAction",
        "Users without a display name",
        choice([
            ["user", "Are listed by their username"],
            ["givenName", "Are listed by their first name"],
            ["surname", "Are listed by their surname"],
            ["skip", "Are left out"],
        ]),
    ),
    flag("useAllDetails", "With all their personal information", "Otherwise only name and address."),
);

async function contactsOfUsers(): Promise<Contact[] | undefined> {
    await learn("domains", "groups");
    let found: Contact[] | undefined;
    await formDialog({
        title: "Add users of this server",
        action: "Add",
        table: usersTable,
        values: allUsers,
        save: async (values) =>
            (found = JSON.parse((await api.post<{ entries: string }>("sharedaddressbook/addusers", values)).entries)),
    });
    return found;
}

function Contacts({ value, label, input, book }: ControlProps<Contact[]> & { book: Book }) {
    const form = useContext(RecordContext);
    const nameOf = (contact: Contact) => contact[book.name]!;

    /** The groups follow their members: to a new name, or out of the book. */
    function change(contacts: Contact[], renamed: [from: string, to: string] | [] = []) {
        const gone = new Set(value.map(nameOf));
        for (const contact of contacts) gone.delete(nameOf(contact));
        const follow = (names: string[]) =>
            names.map((name) => (name === renamed[0] ? renamed[1]! : name)).filter((name) => !gone.has(name));
        form.set({
            [book.contacts]: contacts,
            [book.groups]: form.values[book.groups].map((group: Group) => ({
                ...group,
                [book.members]: follow(group[book.members]),
            })),
        });
    }

    async function edit(contact: Contact) {
        const edited = await editEntry(contactForm(book), contact, value);
        if (!edited) return;
        if (value.includes(contact))
            change(
                value.map((other) => (other === contact ? edited : other)),
                [nameOf(contact), nameOf(edited)],
            );
        else change([...value, edited]);
    }

    function addAll(found?: Contact[]) {
        if (!found) return;
        const taken = new Set(value.map((contact) => nameOf(contact).toLowerCase()));
        const isNew = (name: string) => !taken.has(name) && !!taken.add(name);
        const added = found.filter((contact) => isNew(nameOf(contact).toLowerCase()));
        change([...value, ...added]);
        const rest = found.length - added.length;
        tell(
            `${counted(added.length, "contact")} added${rest ? `, ${rest} left out whose name is taken` : ""}. Save to keep them.`,
        );
    }

    const exportAll = () =>
        download(book.exportPath, "contacts.csv", {
            ...(book === sharedBook && { name: form.values.name }),
            entries: value,
        });

    return (
        <fieldset class="contacts" {...input} aria-label={label} tabIndex={-1}>
            <List
                label="Contacts"
                rows={value}
                keyOf={nameOf}
                textOf={(contact) => `${nameOf(contact)} ${contact[book.address]}`}
                onOpen={edit}
                columns={[
                    { title: "Name", cell: nameOf },
                    { title: "Email address", cell: (contact) => contact[book.address], minor: true },
                ]}
                actions={(selected) => {
                    const leaving = new Set(selected);
                    return (
                        <Button
                            label="Remove"
                            icon="trash"
                            onClick={() => change(value.filter((contact) => !leaving.has(contact)))}
                        />
                    );
                }}
                empty={<p class="entries-none">No contacts yet. Add one, or import many.</p>}
            />
            <div class="row field-tools">
                <Button label="Add contact" icon="add" look="quiet" onClick={() => void edit(blankContact(book))} />
                {book === sharedBook && (
                    <Button
                        label="Add users…"
                        icon="users"
                        look="quiet"
                        onClick={() => contactsOfUsers().then(addAll)}
                    />
                )}
                <MenuButton
                    label="Import / export"

                    look="quiet"
                    items={() => [
                        { label: "Import contacts…", icon: "upload", run: () => importContacts(book).then(addAll) },
                        { label: "Export contacts", icon: "download", disabled: value.length === 0, run: exportAll },
                    ]}
                />
            </div>
        </fieldset>
    );
}

export function contactRows<Owner>(book: Book<Owner>): Rows<Owner> {
    const contacts = asJsonText<Contact>({
        Control: (props) => <Contacts {...props} book={book} />,
        namesOf: (all) => all.map((contact) => contact[book.name]!),
    });
    const groups = depending((values: Record<string, Contact[]>) =>
        asJsonText(
            entries<Group>({
                noun: "group",
                unique: book.name,
                table: rows(
                    needed(half(book.name, "Name", text)),
                    half("description", "Note", text),
                    field(
                        book.members,
                        "Members",
                        ticks(
                            () => values[book.contacts]!.map((contact) => contact[book.name]!),
                            "Add contacts first.",
                        ),
                    ),
                ),
                blank: () => ({ [book.name]: "", description: "", [book.members]: [] }),
                title: (group) => group[book.name],
                summary: (group) => counted(group[book.members].length, "member"),
                none: "No groups yet.",
            }),
        ),
    );
    return rows<any>(
        section("Contacts", "WebMail proposes them as recipients."),
        field(book.contacts, "Contacts", contacts),
        section("Contact groups", "One name for several contacts."),
        field(book.groups, "Groups", groups),
    );
}
