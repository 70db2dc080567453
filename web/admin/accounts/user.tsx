import { withQuery } from "../../common/api";
import { Icon } from "../../common/icons";
import { address, choice, named, text, word } from "../../common/kinds";
import { type Person, personFields } from "../../common/person_fields";
import type { Records } from "../../records";
import { api } from "../api";
import { bodyRows } from "../forms/body_rows";
import { entries } from "../forms/entries";
import { addresses, either, folderPath, messageText, secret, suggesting } from "../forms/kinds";
import { domainChoice, groupChoice, languageChoice } from "../forms/known";
import { depending } from "../forms/record_context";
import type { Tabs } from "../forms/record_page";
import { type KeyOf, field, flag, half, is, needed, optional, rows, section, switched, when } from "../forms/rows";
import { asJsonText } from "../forms/transport";
import { AccountForm } from "./account_form";
import { contactRows, personalBook } from "./contacts";
import { userSort } from "./users";

let folders: string[] = [];
const folder = suggesting(() => folders);

type UserRecord = Records["user"];

/** A user's own card has other keys for some details than a contact has. */
const cardKeys: Record<keyof Person, KeyOf<UserRecord, string>> = {
    displayName: "commonName",
    firstName: "firstName",
    surname: "surname",
    company: "organization",
    department: "department",
    telephone: "telephoneNumber",
    street: "streetAddress",
    postcode: "zipPostalCode",
    city: "townCity",
    state: "stateProvince",
    country: "country",
    description: "description",
};

const customFilters = depending(({ maxCustomFilters }: UserRecord) =>
    asJsonText(
        entries<UserRecord["customFilters"][number]>({
            noun: "filter",
            narrow: true,
            ordered: true,
            table: rows(
                field("ifSubjectContains", "Look at", either("The subject", "The sender")),
                when("ifSubjectContains", needed(field("subjectContains", "The subject contains", text))),
                when(is("ifSubjectContains", false), needed(field("fromAddress", "The sender contains", word))),
                field("useIntoDir", "Then", either("Place the email in a folder", "Delete the email")),
                when("useIntoDir", needed(field("intoDir", "Folder", folder))),
            ),
            blank: () => ({
                ifSubjectContains: true,
                subjectContains: "",
                fromAddress: "",
                useIntoDir: true,
                intoDir: "Inbox",
            }),
            title: (filter) =>
                filter.ifSubjectContains
                    ? `The subject contains “${filter.subjectContains}”`
                    : `The sender contains “${filter.fromAddress}”`,
            summary: (filter) => (filter.useIntoDir ? `Place it in “${filter.intoDir}”` : "Delete it"),
            none: `No filters. The group allows ${maxCustomFilters}.`,
        }),
    ),
);

const signUpAnswers = asJsonText(
    entries<UserRecord["signupOptions"][number]>({
        noun: "answer",
        narrow: true,
        unique: "name",
        table: rows(needed(field("name", "Name", word)), field("value", "Value", text)),
        blank: () => ({ name: "", value: "" }),
        title: (answer) => answer.name,
        summary: (answer) => answer.value,
        none: "Nothing else was asked.",
    }),
);

const aliasChoice = depending(({ aliasAddresses }: UserRecord) => choice(() => named(aliasAddresses.filter(Boolean))));

const junkRows = (name: "spam" | "blockList" | "addressBook", on: KeyOf<UserRecord, boolean>, label: string) =>
    switched<UserRecord>(
        flag(on, label),
        half(`${name}PlaceInDirectory`, "Such email is", either("Placed in a folder", "Deleted")),
        when(`${name}PlaceInDirectory`, needed(half(`${name}Directory`, "Folder", folder))),
    );

const tabs: Tabs<UserRecord> = {
    Account: rows(
        section("Account", "A name and a password are all that a user needs."),
        needed(half("user", "Name", word, "What stands before the “@”.")),
        half("domain", "Domain", domainChoice),
        needed(half("password", "Password", secret)),
        half("inGroup", "Group", groupChoice, "Its rights and limits hold for the user."),
        flag("isEnabled", "Enable this user", "While this is off, email is refused, and not redirected either."),
        section("Aliases", "Further addresses whose email arrives here."),
        field("aliasAddresses", "Aliases", asJsonText(addresses({ existing: false }))),
        section("Storage"),
        field("userDirectory", "Directory", folderPath, {
            hint: "The server chooses one for a new user. Changing it moves no email.",
            check: (values) => values.originalUser && !values.userDirectory && "This is needed.",
        }),
    ),
    Delivery: rows(
        section("Redirection", "Email goes on to other addresses."),
        switched(
            flag("useRedirections", "Redirect email"),
            needed(field("redirectionAddresses", "Redirect to", asJsonText(addresses()))),
            flag("stillDeliverToUser", "Keep a copy here"),
            flag("cycleAddresses", "Take turns", "Each email goes only to the next of the addresses."),
        ),
        section("Auto response", "Such as a note that the user is away."),
        switched(
            flag(
                "enableAutoResponse",
                "Send an auto response",
                "Only to email that stays here, not to what is redirected without a copy.",
            ),
            field(
                "autoResponseSubject",
                "Subject",
                text,
                "Here and below, !S! stands for the email’s subject and !F! for its sender.",
            ),
            bodyRows("autoResponseMessageIsFile", "autoResponseMessageFile", "autoResponseMessageText"),
            flag("useAutoResponseReplyTo", "Replies go to another address"),
            when("useAutoResponseReplyTo", needed(field("autoResponseReplyTo", "Reply-To of the response", address))),
        ),
    ),
    Filters: rows(
        section("Custom filters", "The first that matches decides."),
        field("customFilters", "Filters", customFilters),
        section("Junk", "For email that no custom filter matches."),
        junkRows("spam", "spamFilterEnabled", "Filter email with the SPAM flag"),
        junkRows("blockList", "blockListEnabled", "Filter senders on the user’s block list"),
        junkRows("addressBook", "addressBookFilterEnabled", "Filter senders who are not in the address book"),
    ),
    Options: rows(
        section("Folders"),
        optional("useSaveSentItems", "saveSentItemsDir", "Save copies of sent email in", folder),
        optional("useSaveDrafts", "saveDraftsDir", "Save drafts in", folder),
        optional("useSaveDeletedItems", "saveDeletedItemsDir", "Put deleted email into", folder),
        optional("useAutoDelete", "autoDeleteDays", "Remove deleted email after", "days"),
        section("WebMail"),
        half("language", "Language", languageChoice),
        half(
            "sendReadReceiptMode",
            "Send read receipts",
            choice([
                [0, "Ask each time"],
                [1, "Never"],
                [2, "Always"],
            ]),
        ),
        flag("alwaysRequestReadReceipt", "Always request a read receipt"),
        flag("composeInHtml", "Compose in HTML"),
        optional("useWebMailDefaultFrom", "webMailDefaultFrom", "Send from an alias", aliasChoice),
        optional("useWebMailReplyTo", "webMailReplyTo", "Replies go to", address),
        section("Signatures"),
        switched(
            flag("useNewEmailSignature", "Sign new emails"),
            field("newEmailSignature", "Signature of new emails", messageText(4)),
        ),
        switched(
            flag("useReplyForwardSignature", "Sign replies and forwards"),
            field("replyForwardSignature", "Signature of replies and forwards", messageText(4)),
        ),
        section(
            "Password reset",
            "Whoever knows the answer can set a new password in WebMail. It counts only as the user has entered it there himself.",
        ),
        switched(
            flag("enablePasswordReset", "Enable password resetting"),
            needed(field("passwordResetQuestion", "Question", text)),
            needed(field("passwordResetAnswer", "Answer", text)),
        ),
    ),
    Personal: rows(
        section("Personal information", "LDAP and shared address books can publish it."),
        field("commonName", "Display name", text),
        personFields.map(({ key, label, kind, half }) => field(cardKeys[key], label, kind, { half })),
        section("Sign-up", "What else was asked when the account was made."),
        field("signupOptions", "Answers", signUpAnswers),
    ),
    "Address book": contactRows(personalBook),
};

export function User({ query }: { query: URLSearchParams }) {
    const owner = { user: query.get("name") ?? "", domain: query.get("domain") ?? "" };
    const logs = owner.user && (
        <a class="button" href={withQuery("/account-logs", owner)}>
            <Icon name="fileText" />
            Logs
        </a>
    );
    return (
        <AccountForm
            sort={userSort}
            query={query}
            record={["user", "user", "user", "originalUser"]}
            tabs={tabs}
            needs={["domainsForAccounts", "groups", "languages", "countries"]}
            prepare={async () =>
                (folders = (await api.get<{ directories: string[] }>("user/directories", owner)).directories)
            }
            actions={logs}
        />
    );
}
