import { choice, named, text } from "../../common/kinds";
import { useLoad } from "../../common/load";
import type { Records } from "../../records";
import { api, defaultGroup, keysOf } from "../api";
import { textLines, ticks } from "../forms/kinds";
import { known } from "../forms/known";
import type { Tabs } from "../forms/record_page";
import { type KeyOf, amount, field, flag, needed, optional, rows, section, switched } from "../forms/rows";
import { accountEditor } from "./account_form";
import { AccountList, AccountsButton } from "./account_list";
import { type Account, type Sort, namesOf, storeAccounts } from "./accounts";

const sort: Sort = {
    path: "/groups",
    title: "Groups",
    noun: "group",
    icon: "users",
    purpose: "A group gives its users their rights and limits.",
};

export function Groups() {
    const load = useLoad(async () => ({ rows: (await api.get<{ groups: Account[] }>("groups")).groups }));
    function actions(chosen: Account[]) {
        const selected = chosen.filter(({ name }) => name !== defaultGroup);
        if (selected.length === 0) return <span class="hint">The default group cannot be deleted.</span>;
        const others = namesOf(load.data!.rows.filter((row) => !selected.includes(row)));
        return (
            <AccountsButton<{ moveUsersToGroup: string }>
                action="Delete"
                sort={sort}
                selected={selected}
                text="No user is deleted."
                table={[field("moveUsersToGroup", "Move the users to", choice(named(others)))]}
                values={{ moveUsersToGroup: defaultGroup }}
                run={(answers) => storeAccounts("groups/delete", { ...answers, names: namesOf(selected) })}
                reload={load.reload}
            />
        );
    }
    return <AccountList sort={sort} load={load} actions={actions} />;
}

type GroupRecord = Records["group"];

const flags = (labels: Partial<Record<KeyOf<GroupRecord, boolean>, string>>) =>
    keysOf(labels).map((key) => flag<GroupRecord>(key, labels[key]!, { half: true }));

const tabs: Tabs<GroupRecord> = {
    Group: rows(
        section("Group", "Its rights and limits hold for all users in it, of whatever domain."),
        needed(field("group", "Name", text, { enabled: (values) => !values.isDefault })),
        flag("enableUsers", "Enable its users"),
        section("Users may"),
        flags({
            allowMailRecv: "Receive email",
            allowSMTPAuth: "Log in to SMTP to send",
            allowPOP3: "Use POP3",
            allowIMAP4: "Use IMAP4",
            allowWebmail: "Use WebMail",
            allowAutoResponses: "Have auto responses sent",
            allowOwnName: "Choose the name others see",
        }),
        section("Logins"),
        flag("useOnlySecureLogin", "Only allow secure logins", "A login without TLS is refused."),
        flag("enableAccountLogs", "Keep a log for each account"),
    ),
    Limits: rows(
        section("Receiving", "They can only be smaller than the server’s general sizes."),
        optional("useMaxMailSizeKB", "maxMailSizeKB", "Maximum email size", "KB"),
        flag("sendFailureOnMailTooBig", "Tell the sender when an email is too large"),
        optional("useMaxAccountSizeKB", "maxAccountSizeKB", "Maximum account size", "KB"),
        flag("sendFailureOnAccountFull", "Tell the sender when an account is full"),
        section("Sending", "For each user."),
        optional("useMaxMailSendsPerDay", "maxMailSendsPerDay", "Maximum emails per day", "emails"),
        optional("useMaxMailSendsPerDayKB", "maxMailSendsPerDayKB", "Maximum volume per day", "KB"),
        optional("useMaxRecipientsPerDay", "maxRecipientsPerDay", "Maximum recipients per day", "recipients"),
        section("Lists", "How many entries each user may have."),
        amount("maxAddressBookEntries", "Address book", "entries"),
        amount("maxBlockListEntries", "Block list", "entries"),
        amount("maxCustomFilters", "Custom filters", "filters"),
        amount("maxRedirectionEntries", "Redirection", "addresses"),
        amount("maxPOP3Retrs", "POP3 retrievals", "mailboxes"),
    ),
    WebMail: rows(
        section("In WebMail users may"),
        flags({
            allowWebMailSendToExternal: "Send to other servers",
            allowPasswordWebMailEdit: "Change their password",
            allowAddressBookWebMailEdit: "Edit their address book",
            allowFiltersWebMailEdit: "Edit their filters",
            allowAutoResponseWebMailEdit: "Edit their auto response",
            allowRedirectionWebMailEdit: "Redirect their email",
            allowPOP3RetrWebMailEdit: "Edit their POP3 retrievals",
            allowFileStoreWebMailEdit: "Store files",
            allowFromAddressWebMailEdit: "Edit their From address",
        }),
        section("POP3 retrievals run", "When a user’s own remote mailboxes are fetched."),
        flags({
            allowPOP3RetrPOP3LoginTrigger: "On a POP3 login",
            allowPOP3RetrIMAP4LoginTrigger: "On an IMAP4 login",
            allowPOP3RetrWebMailLoginTrigger: "On a WebMail login",
            allowPOP3RetrWebMailManualTrigger: "On request in WebMail",
        }),
        section("Shared address books"),
        switched(
            flag("useSharedAddressBooks", "Show shared address books"),
            field(
                "sharedAddressBooks",
                "Address books",
                ticks(() => known.books),
            ),
        ),
    ),
    Folders: rows(
        section("Default folders", "Made for each new account."),
        switched(flag("useDefaultDirs", "Make default folders"), field("defaultDirs", "Default folders", textLines)),
        section("Permanent folders", "Made as well. Users can neither delete nor rename them."),
        switched(
            flag("usePermanentDirs", "Keep permanent folders"),
            field("permanentDirs", "Permanent folders", textLines),
        ),
    ),
};

export const Group = accountEditor({
    sort,
    record: ["group", "group", "group", "originalGroup"],
    tabs,
    needs: ["books"],
});
