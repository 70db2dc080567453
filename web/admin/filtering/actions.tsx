import type { Kind } from "../../common/form";
import { text, word } from "../../common/kinds";
import { adminAddressTag } from "../api";
import { bodyRows } from "../forms/body_rows";
import { entries } from "../forms/entries";
import { addresses, filePath, folderPath, isAddressOrTag, messageText } from "../forms/kinds";
import { type Rows, field, flag, half, needed, rows } from "../forms/rows";
import { headerName } from "./conditions";
import { type Action, type PartType, capitalised, listed, matchRows, partForm, quoted, sayMatch } from "./parts";

const tagHint = "Tags such as ####SUBJECT#### and ####FROMADDRESS#### are filled in.";
const addressOrTag: Kind<string> = {
    ...word,
    check: (value) => (isAddressOrTag(value) ? undefined : "Enter an address like name@example.org."),
};
const addressList = addresses({ admin: true });

const plain = (phrase: string): PartType<Action> => ({ name: capitalised(phrase), say: () => phrase });
const toAddresses = (phrase: string): PartType<Action> => ({
    name: capitalised(phrase),
    rows: rows(needed(field("addresses", "Addresses", addressList))),
    say: (part) => `${phrase} ${listed(part.addresses, "and")}`,
});
/** Acts on those things whose name or address matches. */
const ifMatching = (phrase: string, whose: string, ...more: Rows<Action>): PartType<Action> => ({
    name: capitalised(phrase),
    rows: rows(matchRows, ...more),
    say: (part) => `${phrase} whose ${whose} ${sayMatch(part)}${part.renameTo ? ` to ${quoted(part.renameTo)}` : ""}`,
});
const copying = (what: string): PartType<Action> => ({
    name: `Copy all ${what} to directory`,
    rows: rows(needed(field("directory", "Directory", folderPath))),
    say: (part) => `copy all ${what} to ${quoted(part.directory)}`,
});

const noticeRow = flag<Action>("insertBlockedAttachmentMessage", "Leave a notice of what was removed");
const mailRows = rows<Action>(
    needed(field("from", "From", addressOrTag, `${adminAddressTag} stands for the admin email address.`)),
    field("subject", "Subject", text),
    bodyRows("bodyFromFile", "bodyFile", "body", tagHint),
);

const contentTypes: Record<string, PartType<Action>> = {
    placeInDirectory: {
        name: "Place in account directory",
        rows: rows(
            needed(field("directory", "Folder", text, "A folder of each recipient’s account, such as Junk E-mail.")),
        ),
        say: (part) => `place it in the folder ${quoted(part.directory)}`,
    },
    redirectTo: toAddresses("redirect to"),
    sendCopyTo: toAddresses("send copy to"),
    addRecipients: toAddresses("add recipients"),
    renameRecipients: ifMatching(
        "rename recipients",
        "address",
        needed(field("renameTo", "New recipient", addressOrTag)),
    ),
    removeRecipients: ifMatching("remove recipients", "address"),
    removeAllRecipients: plain("remove all recipients"),
    renameSender: {
        name: "Rename sender",
        rows: rows(needed(field("sender", "New sender", addressOrTag))),
        say: (part) => `rename the sender to ${quoted(part.sender)}`,
    },
    markAsSpam: plain("set SPAM flag"),
    unmarkAsSpam: plain("remove SPAM flag"),
    addCustomEvent: {
        name: "Add custom event",
        rows: rows(needed(field("event", "Custom event", word, "Later rules can test for it."))),
        say: (part) => `add the custom event ${quoted(part.event)}`,
    },
    removeCustomEvent: ifMatching("remove custom events", "name"),
    editHeader: {
        name: "Edit header line",
        rows: rows(needed(half("headerLine", "Header line", headerName)), field("value", "New text", text, tagHint)),
        say: (part) => `set ${part.headerLine} to ${quoted(part.value)}`,
    },
    addSignature: {
        ...plain("add signature"),
        rows: rows(
            needed(field("textSignature", "As plain text", messageText(4))),
            needed(field("htmlSignature", "As HTML", messageText(4))),
        ),
    },
    convertToHtml: plain("convert text content to HTML"),
    stripAttachments: ifMatching("strip attachments", "name", noticeRow),
    renameAttachments: ifMatching("rename attachments", "name", needed(field("renameTo", "New name", text))),
    stripAllAttachments: { ...plain("strip all attachments"), rows: [noticeRow] },
    copyAllAttachmentsToDir: copying("attachments"),
    sendMailTo: {
        name: "Send email",
        rows: rows(needed(field("recipients", "To", addressList)), mailRows),
        say: (part) => `send ${quoted(part.subject)} to ${listed(part.recipients, "and")}`,
    },
    sendMailToRecipients: {
        name: "Send email to recipients",
        rows: mailRows,
        say: (part) => `send ${quoted(part.subject)} to the recipients`,
    },
    replyWith: { name: "Reply to email", rows: mailRows, say: (part) => `reply with ${quoted(part.subject)}` },
    addTextToFile: {
        name: "Add text to file",
        rows: rows(needed(field("file", "File", filePath)), needed(field("text", "Text", messageText(3), tagHint))),
        say: (part) => `add text to ${quoted(part.file)}`,
    },
    executeApplication: {
        name: "Execute application",
        rows: rows(
            needed(field("application", "Application", filePath)),
            field("parameters", "Parameters", word, tagHint),
        ),
        say: (part) => `execute ${quoted(part.application)}`,
    },
    stopFiltering: plain("stop filtering"),
    deleteMail: plain("delete email"),
};

const scannerTypes: Record<string, PartType<Action>> = {
    stripAllInfectedParts: { ...plain("strip all infected parts"), rows: [noticeRow] },
    copyAllInfectedPartsToDir: copying("infected parts"),
    ...contentTypes,
};

const sayAction = (part: Action) => scannerTypes[part.type]?.say(part) ?? "do something unknown";
export const sayActions = (actions: Action[]) => actions.map(sayAction).join("; ");

const unset: Partial<Action> = {
    ...Object.fromEntries(
        "directory renameTo sender event textSignature htmlSignature subject body bodyFile file text application parameters"
            .split(" ")
            .map((key) => [key, ""]),
    ),
    addresses: [],
    recipients: [],
    headerLine: "Subject",
    from: adminAddressTag,
    bodyFromFile: false,
    insertBlockedAttachmentMessage: true,
    hideWindow: true,
};

const actionsOf = (types: Record<string, PartType<Action>>, none: string) =>
    entries({
        ...partForm("action", types, unset),
        ordered: true,
        blank: () => ({ type: Object.keys(types)[0] }) as Action,
        title: sayAction,
        lead: (_, at) => <span class="entry-lead">{at ? "and" : "Then"}</span>,
        none,
    });

export const contentActions = actionsOf(contentTypes, "Say what happens to that email.");
export const scannerActions = actionsOf(scannerTypes, "Say what happens to an infected email.");
