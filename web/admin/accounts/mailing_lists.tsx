import { withQuery } from "../../common/api";
import { Button } from "../../common/controls";
import { type Form, formDialog } from "../../common/form";
import { counted } from "../../common/format";
import { address, choice, named, text, textWith, word } from "../../common/kinds";
import { useLoad } from "../../common/load";
import { tell } from "../../common/messages";
import { navigate } from "../../common/router";
import { type Values, api } from "../api";
import { addresses, either, filePath, messageText, ticks } from "../forms/kinds";
import { known } from "../forms/known";
import type { Tabs } from "../forms/record_page";
import { amount, buttons, field, flag, half, is, needed, optional, rows, section, switched, when } from "../forms/rows";
import { asJsonText } from "../forms/transport";
import { DomainSelect, settleDomain } from "../forms/user_picker";
import { runInDialog } from "../tools/job_view";
import { tests } from "../tools/jobs";
import {
    type Account,
    AccountForm,
    AccountList,
    DeleteAccounts,
    type Sort,
    nameThem,
    namesOf,
    storeAccounts,
} from "./account_pages";

const sort: Sort = {
    path: "/lists",
    title: "Mailing lists",
    noun: "mailing list",
    icon: "send",
    purpose: "A mailing list is one address whose email goes to all its members.",
};

export function MailingLists({ query }: { query: URLSearchParams }) {
    const load = useLoad(async () => {
        const domain = await settleDomain(query.get("domain"));
        const reply = await api.get<{ mailingLists: Account[]; canAddMailingList: boolean }>("mailinglists", {
            domain,
        });
        return { domain, rows: reply.mailingLists, canAdd: reply.canAddMailingList };
    });
    const domain = load.data?.domain ?? "";
    const others = known.domains.filter((other) => other !== domain);

    async function move(selected: Account[]) {
        const moved = await formDialog<Values>({
            title: `Move ${nameThem(sort, selected)}`,
            action: "Move",
            table: [field("targetDomain", "To the domain", choice(named(others)))],
            values: { targetDomain: others[0] },
            save: (values) =>
                storeAccounts("mailinglists/move", { ...values, domain, names: namesOf(selected).join() }).finally(
                    load.reload,
                ),
        });
        if (moved) tell(`${counted(selected.length, sort.noun)} moved.`);
    }

    return (
        <AccountList
            sort={sort}
            load={load}
            tools={<DomainSelect value={domain} onChange={(domain) => navigate(withQuery(sort.path, { domain }))} />}
            actions={(selected) => (
                <>
                    {others.length > 0 && <Button label="Move" icon="folderMove" onClick={() => void move(selected)} />}
                    <DeleteAccounts
                        sort={sort}
                        selected={selected}
                        text="This cannot be undone."
                        table={[flag("deleteFiles", "Also delete the file with the members")]}
                        values={{ deleteFiles: true }}
                        remove={(answers) =>
                            storeAccounts("mailinglists/delete", {
                                ...answers,
                                domain,
                                names: namesOf(selected).join(),
                            })
                        }
                        reload={load.reload}
                    />
                </>
            )}
        />
    );
}

/** Tests the addresses as they stand in the form, and offers to take out those that do not exist. */
function testMembers({ values, set }: Form<Values>) {
    const members: string[] = values.addresses.map((line: string) => line.trim()).filter(Boolean);
    return runInDialog(tests, "mailinglisttest/start", { addresses: members }, (job, close) => {
        const dead = new Set(
            job.failures?.filter(({ removable }) => removable).map(({ system }) => system.toLowerCase()),
        );
        const living = members.filter((member) => !dead.has(member.toLowerCase()));
        const remove = () => (set({ addresses: living }), close());
        return (
            living.length < members.length && (
                <Button
                    label={`Remove ${counted(members.length - living.length, "address", "addresses")}`}
                    icon="trash"
                    onClick={remove}
                />
            )
        );
    });
}

/** A subject, and a body that is typed or lies in a file. */
const mailRows = (name: string) =>
    rows(
        field(`${name}Subject`, "Subject", text),
        field(`${name}BodyIsFilePath`, "The body is", either("In a file on the server", "Typed here")),
        when(`${name}BodyIsFilePath`, field(`${name}BodyFilePath`, "File", filePath)),
        when(is(`${name}BodyIsFilePath`, false), field(`${name}Body`, "Body", messageText())),
    );

const tabs: Tabs = {
    List: rows(
        section("Mailing list"),
        needed(half("user", "Name", word, "What stands before the “@”.")),
        half("domain", "Domain", textWith({ readOnly: true }), "To change it, select the list and choose Move."),
        field(
            "triggerText",
            "Trigger text",
            text,
            "Only email with this in its subject goes to the members. Leave it empty to let all email through.",
        ),
        flag("isEnabled", "Enable this mailing list"),
        section("Members", "Single addresses, here or elsewhere, and whole groups and domains."),
        field("addresses", "Addresses", asJsonText(addresses())),
        buttons((form) => (
            <Button
                label="Test addresses"
                icon="pulse"
                disabled={form.values.addresses.length === 0}
                onClick={() => testMembers(form)}
            />
        )),
        field("groups", "All users of these groups", asJsonText(ticks(() => known.groups))),
        field("domains", "All users of these domains", asJsonText(ticks(() => known.domains))),
    ),
    Posting: rows(
        section("Who may post"),
        flag("useOnlyMembersCanTrigger", "Only members may post"),
        amount("maxTriggersPerDay", "Maximum posts per day"),
        section("What members get"),
        optional("useTriggeredReplyTo", "triggeredReplyTo", "Replies go to", address),
        optional("useTriggeredFrom", "triggeredFrom", "Replace the From address with", address),
        flag("useSMTPSender", "Send with an SMTP sender", "Failure notices can then come back."),
        section("Storage"),
        field("filePath", "File with the members", filePath, "The server chooses one for a new list."),
    ),
    "Joining and leaving": rows(
        section("Joining", "Whoever writes to the list without the trigger text becomes a member."),
        flag("allowAutoAdd", "People may join by email"),
        when(
            "allowAutoAdd",
            optional("useAutoAddSubject", "autoAddSubject", "Only with this in the subject", text),
            amount("maxAddressesPerDay", "Maximum new members per day"),
            amount("maxAddressesPerIPPerDay", "Maximum per IP address per day"),
            switched(flag("sendAddedMessage", "Send a welcome"), mailRows("addedMessage")),
        ),
        amount("maxAddresses", "Maximum members", "addresses"),
        section("Leaving"),
        flag("allowAutoRemove", "Members may leave by email"),
        when(
            "allowAutoRemove",
            field("autoRemoveSubject", "With this in the subject", text),
            switched(flag("sendRemovedMessage", "Send a confirmation"), mailRows("removedMessage")),
        ),
    ),
    Notifications: rows(
        section("Notifications", "Tell the list’s owners what happens."),
        flag("useNotifyAddress", "Send notifications"),
        when(
            "useNotifyAddress",
            field("notifyAddresses", "Send them to", asJsonText(addresses({ admin: true }))),
            section("When"),
            flag("notifyOnAdd", "Somebody joins", { half: true }),
            flag("notifyOnAddFail", "Somebody cannot join", { half: true }),
            flag("notifyOnTrigger", "Somebody posts", { half: true }),
            flag("notifyOnTriggerFail", "A post is refused", { half: true }),
            flag("notifyOnRemove", "Somebody leaves", { half: true }),
            section("Their text"),
            mailRows("notify"),
        ),
    ),
};

export function MailingList({ query }: { query: URLSearchParams }) {
    return (
        <AccountForm
            sort={sort}
            query={query}
            record={["mailinglist", "mailinglist", "user", "originalUser"]}
            tabs={tabs}
            needs={["domains", "groups"]}
        />
    );
}
