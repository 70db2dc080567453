import type { ComponentChildren } from "preact";
import { Button, Empty } from "../../common/controls";
import { DeleteButton } from "../../common/delete_button";
import { type Kind, type Table, formDialog } from "../../common/form";
import { address, text } from "../../common/kinds";
import { List } from "../../common/list";
import { type Load, Loaded, useLoad } from "../../common/load";
import { MenuButton } from "../../common/menu";
import { type Person, detailFields, displayNameField, loadCountries, nameFields } from "../../common/person_fields";
import { navigate, usePlace } from "../../common/router";
import { NavLink, Page } from "../../common/shell";
import { type AddressBook, type Contact, api, namesField } from "../api";
import { writeToAddress } from "../mail/view";
import { exportContacts, importContacts } from "./contact_transfer";
import { PersonCell } from "./person_cell";

type Card = Person & { emailAddress: string };
type GroupCard = { displayName: string; description: string; members: string[]; shown: string };
type GroupReply = Omit<GroupCard, "members"> & { contacts: (Contact & { selected: boolean })[] | null };

const useBook = () => useLoad(() => api.get<AddressBook>("addressbook"));

const remove = (what: "contacts" | "groups", names: string[]) =>
    api.post(`addressbookdelete${what}`, { names: namesField(names) });

const writeTo = (addresses: string[]) => () => void navigate(writeToAddress(addresses.filter(Boolean).join(";")));

function BookPage({
    load,
    add,
    children,
}: {
    load: Load<AddressBook>;
    add: ComponentChildren;
    children: (book: AddressBook) => ComponentChildren;
}) {
    const { path } = usePlace();
    const transfers = (
        <MenuButton
            label="Import and export"
            icon="more"
            iconOnly
            items={() => [
                { label: "Import from a file…", icon: "upload", run: () => importContacts().then(load.reload) },
                { label: "Export to a file", icon: "download", run: exportContacts },
            ]}
        />
    );
    return (
        <Page
            title="Contacts"
            actions={
                <>
                    {add}
                    {transfers}
                </>
            }
        >
            <div class="tabs">
                <NavLink href="/contacts" icon="user" label="People" current={path === "/contacts"} />
                <NavLink href="/contacts/groups" icon="users" label="Groups" />
            </div>
            <Loaded load={load}>{children}</Loaded>
        </Page>
    );
}

const contactTable: Table<Card> = [
    ...nameFields,
    { key: "emailAddress", label: "Email address", kind: address, required: true, half: true },
    { ...displayNameField, half: true, hint: "Left empty, it is the full name." },
    { heading: "Details" },
    ...detailFields,
];

export function Contacts() {
    const load = useBook();
    async function edit(name?: string) {
        await loadCountries(api);
        const values = await api.get<Card>("addressbookcontact", { displayName: name });
        function save(card: Card, changes: Partial<Card>) {
            const displayName =
                card.displayName.trim() || `${card.firstName} ${card.surname}`.trim() || card.emailAddress;
            const posted = { ...(name ? changes : card), displayName };
            return api.post("addressbookcontact", posted, { displayName: name }).then(load.reload);
        }
        formDialog({ title: name ?? "New contact", wide: true, table: contactTable, values, save });
    }
    return (
        <BookPage
            load={load}
            add={
                <Button
                    label="New contact"
                    icon="add"
                    look="primary"
                    disabled={!load.data?.canAddContact}
                    onClick={() => edit()}
                />
            }
        >
            {({ contacts }) => (
                <List
                    label="Contacts"
                    rows={contacts ?? []}
                    keyOf={nameOf}
                    textOf={wordsOf}
                    onOpen={(contact) => edit(contact.displayName)}
                    columns={[
                        {
                            title: "Name",
                            cell: (contact) => <PersonCell name={contact.displayName} address={contact.emailAddress} />,
                        },
                        { title: "Email address", minor: true, cell: (contact) => contact.emailAddress },
                        {
                            title: "Write",
                            untitled: true,
                            width: "64px",
                            right: true,
                            cell: (contact) => (
                                <Button
                                    label={`Write to ${contact.displayName}`}
                                    icon="mail"
                                    iconOnly
                                    onClick={writeTo([contact.emailAddress])}
                                />
                            ),
                        },
                    ]}
                    actions={(selected) => (
                        <>
                            <Button
                                label="Write"
                                icon="mail"
                                onClick={writeTo(selected.map((contact) => contact.emailAddress))}
                            />
                            <DeleteButton
                                noun="contact"
                                names={selected.map(nameOf)}
                                remove={() => remove("contacts", selected.map(nameOf))}
                                reload={load.reload}
                            />
                        </>
                    )}
                    empty={
                        <Empty
                            icon="book"
                            title="No contacts"
                            text="Add the people you write to, and their addresses are completed as you type."
                        >
                            <Button
                                label="Import from a file"
                                icon="upload"
                                onClick={() => void importContacts().then(load.reload)}
                            />
                        </Empty>
                    }
                />
            )}
        </BookPage>
    );
}

const nameOf = ({ displayName }: { displayName: string }) => displayName;
const wordsOf = ({ displayName, fullName, emailAddress }: Contact) => `${displayName} ${fullName} ${emailAddress}`;

function membersKind(contacts: Contact[]): Kind<string[]> {
    return {
        Control: ({ value, onChange }) => (
            <List
                label="Contacts"
                rows={contacts}
                keyOf={nameOf}
                textOf={wordsOf}
                selection={[new Set(value), (names) => onChange([...names])]}
                columns={[
                    { title: "Name", cell: nameOf },
                    { title: "Email address", minor: true, cell: (contact) => contact.emailAddress },
                ]}
                empty={<Empty icon="book" title="No contacts" text="Add people first, then gather them in a group." />}
            />
        ),
    };
}

export function Groups() {
    const load = useBook();
    async function edit(name?: string) {
        const { displayName, description, shown, ...reply } = await api.get<GroupReply>("addressbookgroup", {
            displayName: name,
        });
        const contacts = reply.contacts ?? [];
        formDialog<GroupCard>({
            title: name ?? "New group",
            wide: true,
            table: [
                { key: "displayName", label: "Name", kind: text, required: true, half: true },
                { key: "description", label: "Note", kind: text, half: true },
                { key: "members", label: "Members", kind: membersKind(contacts) },
            ],
            values: {
                displayName,
                description,
                members: contacts.filter(({ selected }) => selected).map(nameOf),
                shown,
            },
            save(group, changes) {
                const { members, ...posted } = name ? changes : group;
                const fields = { ...posted, names: members && namesField(members) };
                return api.post("addressbookgroup", fields, { displayName: name }).then(load.reload);
            },
        });
    }
    return (
        <BookPage
            load={load}
            add={
                <Button
                    label="New group"
                    icon="add"
                    look="primary"
                    disabled={!load.data?.canAddGroup}
                    onClick={() => edit()}
                />
            }
        >
            {({ groups }) => (
                <List
                    label="Groups"
                    rows={groups ?? []}
                    keyOf={nameOf}
                    textOf={nameOf}
                    onOpen={(group) => edit(group.displayName)}
                    columns={[
                        { title: "Name", cell: nameOf },
                        { title: "Members", cell: (group) => group.contacts?.join(", ") },
                        { title: "Note", minor: true, cell: (group) => group.description },
                    ]}
                    actions={(selected) => (
                        <DeleteButton
                            noun="group"
                            names={selected.map(nameOf)}
                            warning="Its members stay among your contacts."
                            remove={() => remove("groups", selected.map(nameOf))}
                            reload={load.reload}
                        />
                    )}
                    empty={
                        <Empty
                            icon="users"
                            title="No groups"
                            text="Gather contacts in a group to write to all of them by its name."
                        />
                    }
                />
            )}
        </BookPage>
    );
}
