import { FormPage, type Table } from "../../common/form";
import { address, choice, number, text, toggle } from "../../common/kinds";
import { api } from "../api";
import { folderKind, refreshMail } from "../mail/folders";
import { forwardingRows } from "./forwarding_fields";

type Switch =
    | `canEdit${"DefaultFrom" | "ComposeHtml" | "Redirections" | "Password"}`
    | "composeHtml"
    | `use${"ReplyTo" | "DefaultFrom" | "RequestReadReceipt" | "SentFolder" | "DeletedFolder" | "DraftsFolder" | "AutoDeleteDays" | "PasswordReset" | "Redirection" | "StillDeliver" | "CycleAddresses"}`;
type Text =
    | "replyTo"
    | "defaultFrom"
    | "sentFolder"
    | "deletedFolder"
    | "draftsFolder"
    | "passwordResetQuestion"
    | "passwordResetAnswer"
    | "redirectTo";
type Values = Record<Switch, boolean> & Record<Text, string> & { sendReadReceiptMode: number; autoDeleteDays: number };

const below = (enabled: Switch) => ({ enabled, indent: true, required: true });

// prettier-ignore
const table: Table<Values> = [
    { heading: "Writing" },
    { key: "composeHtml", label: "Write formatted text", kind: toggle, hint: "Otherwise new messages begin as plain text.", shown: (values) => values.canEditComposeHtml },
    { key: "useDefaultFrom", label: "Send from another of my addresses", kind: toggle, shown: (values) => values.canEditDefaultFrom },
    { key: "defaultFrom", label: "Sender address", kind: address, shown: (values) => values.canEditDefaultFrom, ...below("useDefaultFrom") },
    { key: "useReplyTo", label: "Have replies go to another address", kind: toggle },
    { key: "replyTo", label: "Reply address", kind: address, ...below("useReplyTo") },

    { heading: "Read receipts" },
    { key: "useRequestReadReceipt", label: "Ask for a receipt with every message", kind: toggle },
    { key: "sendReadReceiptMode", label: "When others ask for one", kind: choice([[0, "Ask me"], [1, "Never send it"], [2, "Always send it"]]) },

    { heading: "Folders" },
    { key: "useSentFolder", label: "Keep copies of sent messages", kind: toggle },
    { key: "sentFolder", label: "Folder for sent messages", kind: folderKind, ...below("useSentFolder") },
    { key: "useDraftsFolder", label: "Allow saving drafts", kind: toggle },
    { key: "draftsFolder", label: "Folder for drafts", kind: folderKind, ...below("useDraftsFolder") },
    { key: "useDeletedFolder", label: "Keep deleted messages", kind: toggle, hint: "Otherwise they are gone for good at once." },
    { key: "deletedFolder", label: "Folder for deleted messages", kind: folderKind, ...below("useDeletedFolder") },
    { key: "useAutoDeleteDays", label: "Clear old messages out of that folder", kind: toggle, enabled: "useDeletedFolder", indent: true },
    { key: "autoDeleteDays", label: "When they are older than", kind: number({ unit: "days", min: 1 }), indent: true, enabled: (values) => values.useDeletedFolder && values.useAutoDeleteDays },

    ...forwardingRows<Values>("redirectTo", ";", "useCycleAddresses"),

    { heading: "Forgotten password", shown: (values) => values.canEditPassword },
    { key: "usePasswordReset", label: "Let me reset it with a security question", kind: toggle },
    { key: "passwordResetQuestion", label: "Security question", kind: text, ...below("usePasswordReset") },
    { key: "passwordResetAnswer", label: "Answer", kind: text, ...below("usePasswordReset") },
];

export function Options() {
    return (
        <FormPage
            title="Options"
            table={table}
            load={() => api.get<Values>("accountoptions")}
            save={(_, changes) => api.post("accountoptions", changes).then(refreshMail)}
        />
    );
}
