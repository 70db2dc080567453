import { Button } from "../../common/controls";
import type { Editing } from "../../common/form";
import { counted } from "../../common/format";
import { address, choice, named, text, textWith, word } from "../../common/kinds";
import type { Records } from "../../records";
import { api } from "../api";
import { bodyRows } from "../forms/body_rows";
import { addresses, filePath, ticks } from "../forms/kinds";
import { known, learn } from "../forms/known";
import type { Tabs } from "../forms/record_page";
import { amount, buttons, field, flag, half, needed, optional, rows, section, switched, when } from "../forms/rows";
import { asJsonText } from "../forms/transport";
import { runInDialog } from "../tools/job_view";
import { tests } from "../tools/jobs";
import { accountEditor } from "./account_form";
import { AccountList, AccountsButton, useDomainListing } from "./account_list";
import { type Account, type Sort, namesOf, storeAccounts } from "./accounts";

const sort: Sort = {
    path: "/lists",
    title: "Mailing lists",
    noun: "mailing list",
    icon: "send",
    purpose: "A mailing list is one address whose email goes to all its members.",
};

export function MailingLists({ query }: { query: URLSearchParams }) {
    const { load, domain, select } = useDomainListing(query, async (domain) => {
        await learn("domainsForAccounts");
        const reply = await api.get<{ mailingLists: Account[]; canAddMailingList: boolean }>("mailinglists", {
            domain,
        });
        return { rows: reply.mailingLists, canAdd: reply.canAddMailingList };
    });
    const others = known.domainsForAccounts.filter((other) => other !== domain);
    const posting = (path: string, selected: Account[]) => (answers: object) =>
        storeAccounts(path, { ...answers, domain, names: namesOf(selected).join() });
    return (
        <AccountList
            sort={sort}
            load={load}
            tools={select}
            actions={(selected) => (
                <>
                    {others.length > 0 && (
                        <AccountsButton<{ targetDomain: string }>
                            action="Move"
                            sort={sort}
                            selected={selected}
                            table={[field("targetDomain", "To the domain", choice(named(others)))]}
                            values={{ targetDomain: others[0]! }}
                            run={posting("mailinglists/move", selected)}
                            reload={load.reload}
                        />
                    )}
                    <AccountsButton<{ deleteFiles: boolean }>
                        action="Delete"
                        sort={sort}
                        selected={selected}
                        text="This cannot be undone."
                        table={[flag("deleteFiles", "Also delete the file with the members")]}
                        values={{ deleteFiles: true }}
                        run={posting("mailinglists/delete", selected)}
                        reload={load.reload}
                    />
                </>
            )}
        />
    );
}

type ListRecord = Records["mailinglist"];

/** Tests the addresses as they stand in the form, and offers to take out those that do not exist. */
function testMembers({ values, set }: Editing<ListRecord>) {
    const members = values.addresses.map((line) => line.trim()).filter(Boolean);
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

const mailRows = (name: "addedMessage" | "removedMessage" | "notify") =>
    rows<ListRecord>(
        field(`${name}Subject`, "Subject", text),
        bodyRows(`${name}BodyIsFilePath`, `${name}BodyFilePath`, `${name}Body`),
    );

const tabs: Tabs<ListRecord> = {
    List: rows(
        section("Mailing list"),
        needed(half("user", "Name", word, "What stands before the “@”.")),
        half("domain", "Domain", textWith({ readOnly: true }), "“Move” among the mailing lists changes it."),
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
        amount("maxAddresses", "Maximum members", "addresses"),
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
        section("Joining"),
        flag("allowAutoAdd", "People may join by email", "The list then needs a trigger text."),
        when(
            "allowAutoAdd",
            optional(
                "useAutoAddSubject",
                "autoAddSubject",
                "With this in the subject",
                text,
                "While this is off, an email with an empty subject makes its sender a member.",
            ),
            amount("maxAddressesPerDay", "Maximum new members per day"),
            amount("maxAddressesPerIPPerDay", "Maximum per IP address per day"),
            switched(flag("sendAddedMessage", "Send a welcome"), mailRows("addedMessage")),
        ),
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
            section("What they say"),
            mailRows("notify"),
        ),
    ),
};

export const MailingList = accountEditor({
    sort,
    record: ["mailinglist", "mailinglist", "user", "originalUser"],
    tabs,
    needs: ["domains", "groups"],
});
