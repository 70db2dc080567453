import { Badge, Button, Empty, Notice } from "../../common/controls";
import { DeleteButton } from "../../common/delete_button";
import { type Table, formDialog } from "../../common/form";
import { newPassword, number, toggle, word } from "../../common/kinds";
import { List } from "../../common/list";
import { Loaded, useLoad, usePoll } from "../../common/load";
import { Page } from "../../common/shell";
import { api } from "../api";
import { pathOf } from "../mail/folder_names";
import { folderKind } from "../mail/folders";
import { fetchFromOtherMailboxes } from "../mail/list_head";

interface Entry {
    index: number;
    displayName: string;
    enabled: boolean;
    /** Why the last fetch has failed. */
    failure: string;
    folder: string;
    isBeingFetched: boolean;
    leaveOnServer: boolean;
    useSsl: boolean;
}

type Retrieval = Record<"host" | "user" | "password" | "folder", string> &
    Record<"port" | "deleteDays" | "deleteEmails", number> &
    Record<"enabled" | "useSsl" | "sslRequired" | "leaveOnServer" | "useDeleteDays" | "useDeleteEmails", boolean>;

// prettier-ignore
const table: Table<Retrieval> = [
    { key: "host", label: "POP3 server", kind: word, required: true, half: true },
    { key: "port", label: "Port", kind: number({ min: 1, max: 65535 }), half: true },
    { key: "user", label: "User name", kind: word, required: true, half: true },
    { key: "password", label: "Password", kind: newPassword, half: true },
    { key: "useSsl", label: "Encrypt the connection", kind: toggle, hint: "Most providers want this, on port 995." },
    { key: "sslRequired", label: "Never fetch without encryption", kind: toggle, enabled: "useSsl", indent: true },
    { heading: "Fetched mail" },
    { key: "folder", label: "Put it into", kind: folderKind, required: true },
    { key: "leaveOnServer", label: "Leave a copy in the other mailbox", kind: toggle, hint: "Otherwise it is deleted there once it is safe here." },
    { key: "useDeleteDays", label: "Delete old copies there", kind: toggle, indent: true, shown: (values) => values.leaveOnServer },
    { key: "deleteDays", label: "After", kind: number({ unit: "days", min: 1 }), indent: true, enabled: "useDeleteDays", shown: (values) => values.leaveOnServer },
    { key: "useDeleteEmails", label: "Limit the number of copies there", kind: toggle, indent: true, shown: (values) => values.leaveOnServer },
    { key: "deleteEmails", label: "At most", kind: number({ unit: "messages", min: 1 }), indent: true, enabled: "useDeleteEmails", shown: (values) => values.leaveOnServer },
    { key: "enabled", label: "Fetch from this mailbox", kind: toggle, hint: "Switch it off for a pause." },
];

/** `shown` tells the server which list the numbers are about. */
async function fetchList() {
    const reply = await api.get<{ shown: string; canAddPop3Retrieval: boolean; pop3Retrievals: Entry[] | null }>(
        "pop3retrievals",
    );
    return {
        shown: reply.shown,
        canAdd: reply.canAddPop3Retrieval,
        entries: (reply.pop3Retrievals ?? []).map((entry, index) => ({ ...entry, index })),
    };
}

function stateOf(entry: Entry) {
    if (!entry.enabled) return <Badge>Paused</Badge>;
    if (entry.isBeingFetched) return <Badge tone="info">Fetching</Badge>;
    return entry.failure ? <Badge tone="danger">Failed</Badge> : <Badge tone="success">Active</Badge>;
}

export function Retrievals() {
    const load = useLoad(fetchList);
    usePoll(() => load.data?.entries.some((entry) => entry.isBeingFetched) && load.reload(), 1000);
    async function edit(entry?: Entry) {
        const values = await api.get<Retrieval>("pop3retrieval", { index: entry?.index, shown: load.data!.shown });
        function save(all: Retrieval, changes: Partial<Retrieval>) {
            const posted = entry ? changes : all;
            const fields = { ...posted, confirmPassword: posted.password };
            return api.post("pop3retrieval", fields, { displayName: entry?.displayName }).then(load.reload);
        }
        formDialog({ title: entry?.displayName ?? "Add a mailbox", wide: true, table, values, save });
    }
    const remove = (entries: Entry[]) =>
        api.post("pop3retrievalsdelete", {
            indexes: entries.map(({ index }) => index).join(),
            shown: load.data!.shown,
        });
    return (
        <Page
            title="Other mailboxes"
            intro="The server can collect your mail from mailboxes at other providers, over POP3."
            actions={
                <>
                    {load.data?.entries.some(({ enabled }) => enabled) && (
                        <Button
                            label="Fetch now"
                            icon="refresh"
                            onClick={() => fetchFromOtherMailboxes().finally(load.reload)}
                        />
                    )}
                    <Button
                        label="Add"
                        icon="add"
                        look="primary"
                        disabled={!load.data?.canAdd}
                        onClick={() => edit()}
                    />
                </>
            }
        >
            {load.data?.entries.map(
                (entry) =>
                    entry.enabled &&
                    entry.failure && (
                        <Notice tone="danger">
                            {entry.displayName} could not be fetched: {entry.failure}
                        </Notice>
                    ),
            )}
            <Loaded load={load}>
                {({ entries }) => (
                    <List
                        label="Mailboxes"
                        rows={entries}
                        keyOf={(entry) => `${entry.index} ${entry.displayName}`}
                        nameOf={(entry) => entry.displayName}
                        onOpen={edit}
                        columns={[
                            { title: "Mailbox", cell: (entry) => entry.displayName },
                            { title: "Into", minor: true, width: "20%", cell: (entry) => pathOf(entry.folder) },
                            {
                                title: "Connection",
                                minor: true,
                                width: "140px",
                                cell: (entry) => (entry.useSsl ? "Encrypted" : "Not encrypted"),
                            },
                            {
                                title: "Copies",
                                minor: true,
                                width: "110px",
                                cell: (entry) => (entry.leaveOnServer ? "Left there" : "Removed"),
                            },
                            {
                                title: "State",
                                width: "108px",
                                cell: stateOf,
                            },
                        ]}
                        actions={(selected) => (
                            <DeleteButton
                                noun="mailbox"
                                plural="mailboxes"
                                names={selected.map((entry) => entry.displayName)}
                                warning="Mail that was fetched already stays here."
                                remove={() => remove(selected)}
                                reload={load.reload}
                            />
                        )}
                        empty={
                            <Empty
                                icon="download"
                                title="No other mailboxes"
                                text="Add one to read all your mail in one place."
                            />
                        }
                    />
                )}
            </Loaded>
        </Page>
    );
}
