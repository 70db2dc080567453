import { Button, Notice } from "../../common/controls";
import { type Content, FormPage, type Table } from "../../common/form";
import { address, multiline, text, toggle } from "../../common/kinds";
import { tell } from "../../common/messages";
import { api } from "../api";
import { richText } from "../compose/editor";

// The texts that the server writes in the person's name.

/** A button that fetches the server's own text for some fields. */
function standardText<V>(name: string, keys: (keyof V)[], shown: (values: V) => boolean): Content<V> {
    return {
        shown,
        draw: (form) => (
            <Button
                label="Use the standard text"
                look="quiet"
                icon="refresh"
                onClick={async () => {
                    const standard = await api.get<V>(name);
                    if (keys.every((key) => !standard[key])) tell("This server has no standard text for it.");
                    else form.set(Object.fromEntries(keys.map((key) => [key, standard[key]])) as Partial<V>);
                }}
            />
        ),
    };
}

type SignatureValues = {
    useSignatureNew: boolean;
    signatureNew: string;
    useSignatureReply: boolean;
    signatureReply: string;
};

/** The server would cut off the text in the middle of a tag, and takes a megabyte of encoded pictures. */
function tooLong(html: string) {
    const text = html.replace(/src="data:[^"]*"/g, "");
    if (new Blob([text]).size > 10240) return "This signature is too long.";
    return html.length - text.length > 1_048_576 && "The pictures are too large. Together they may have 750 KB.";
}

const signatureTable: Table<SignatureValues> = [
    { heading: "New messages" },
    { key: "useSignatureNew", label: "Sign new messages", kind: toggle },
    {
        key: "signatureNew",
        label: "Signature for new messages",
        kind: richText,
        enabled: "useSignatureNew",
        check: (values) => tooLong(values.signatureNew),
    },
    standardText("signaturesdefaultnew", ["signatureNew"], (values) => values.useSignatureNew),
    { heading: "Replies and forwards" },
    { key: "useSignatureReply", label: "Sign replies and forwards", kind: toggle },
    {
        key: "signatureReply",
        label: "Signature for replies and forwards",
        kind: richText,
        enabled: "useSignatureReply",
        check: (values) => tooLong(values.signatureReply),
    },
    standardText("signaturesdefaultreply", ["signatureReply"], (values) => values.useSignatureReply),
];

export function Signatures() {
    return (
        <FormPage
            title="Signatures"
            table={signatureTable}
            load={() => api.get<SignatureValues>("signatures")}
            save={(_, changes) => api.post("signatures", changes)}
        />
    );
}

type ResponseValues = {
    useAutoResponse: boolean;
    subject: string;
    body: string;
    bodyIsFile: boolean;
    useReplyTo: boolean;
    replyTo: string;
};

const responseTable: Table<ResponseValues> = [
    {
        key: "useAutoResponse",
        label: "Answer incoming mail automatically",
        kind: toggle,
        hint: "For the time that you are away. Mail that is forwarded without a copy here is not answered.",
    },
    {
        key: "subject",
        label: "Subject",
        kind: text,
        enabled: "useAutoResponse",
        hint: "!S! stands for the subject of the message that is answered.",
    },
    {
        key: "body",
        label: "Text",
        kind: multiline({ rows: 9 }),
        enabled: "useAutoResponse",
        shown: (values) => !values.bodyIsFile,
        check: ({ subject, body }) => !subject && !body && "Enter a text, or people get an empty answer.",
    },
    {
        draw: () => <Notice>The text comes from a file that your administrator keeps.</Notice>,
        shown: (values) => values.bodyIsFile,
    },
    standardText("autoresponsedefault", ["subject", "body"], (values) => values.useAutoResponse && !values.bodyIsFile),
    { key: "useReplyTo", label: "Have replies go to another address", kind: toggle, enabled: "useAutoResponse" },
    {
        key: "replyTo",
        label: "Reply address",
        kind: address,
        required: true,
        indent: true,
        enabled: (values) => values.useAutoResponse && values.useReplyTo,
    },
];

export function AutoResponse() {
    return (
        <FormPage
            title="Auto response"
            table={responseTable}
            load={() => api.get<ResponseValues>("autoresponse")}
            save={(_, changes) => api.post("autoresponse", changes)}
        />
    );
}
