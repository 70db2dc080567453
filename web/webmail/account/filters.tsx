import type { Fields } from "../../common/api";
import { Button, Empty, Notice } from "../../common/controls";
import { DeleteButton } from "../../common/delete_button";
import { FormPage, type Table, formDialog } from "../../common/form";
import { choice, text, toggle, word } from "../../common/kinds";
import { List } from "../../common/list";
import { Loaded, useLoad } from "../../common/load";
import { Page } from "../../common/shell";
import { api } from "../api";
import { pathOf } from "../mail/folder_names";
import { folderKind } from "../mail/folders";

// Three pages over one record of the server.

type Rule = { index?: number; useSubject: boolean; subject: string; from: string; useFolder: boolean; folder: string };

type Technique = "SpamDetection" | "BlockList" | "ExclusiveList";
type Switches = Record<`use${Technique}` | `use${Technique}Folder`, boolean> &
    Record<`${Uncapitalize<Technique>}Folder`, string>;

interface Lists {
    /** The server's token for this state of them. */
    shown: string;
    customFilters: Rule[] | null;
    canAddCustomFilter: boolean;
    blockListAddresses: string[] | null;
    canAddBlockListAddress: boolean;
}

const fetchFilters = () => api.get<Switches & Lists>("filters");

type Change = [name: string, fields: Fields, switches?: Partial<Switches>];

/** The server takes a change of what was `shown` into a draft, which a second request stores. */
function changeList(shown: string, ...[name, fields, switches]: Change) {
    return api.inTurn(async (calls) => {
        const draft = await calls.post<{ shown: string }>(name, { ...fields, shown });
        await calls.post("filters", { ...switches, shown: draft.shown });
    });
}

const fate = choice([
    [true, "Move it to a folder"],
    [false, "Delete it"],
]);

const ruleTable: Table<Rule> = [
    {
        key: "useSubject",
        label: "When",
        kind: choice([
            [true, "The subject"],
            [false, "The sender’s address"],
        ]),
        half: true,
    },
    { key: "subject", label: "Contains", kind: text, required: true, half: true, shown: (rule) => rule.useSubject },
    { key: "from", label: "Contains", kind: word, required: true, half: true, shown: (rule) => !rule.useSubject },
    { key: "useFolder", label: "Then", kind: fate, half: true },
    { key: "folder", label: "Folder", kind: folderKind, required: true, half: true, shown: (rule) => rule.useFolder },
];

const conditionOf = (rule: Rule) =>
    rule.useSubject ? `Subject contains “${rule.subject}”` : `Sender contains “${rule.from}”`;

export function Filters() {
    const load = useLoad(fetchFilters);
    const change = (...change: Change) => changeList(load.data!.shown, ...change).finally(load.reload);
    const edit = (rule: Rule) =>
        void formDialog({
            title: rule.index === undefined ? "New filter" : "Filter",
            wide: true,
            table: ruleTable,
            values: rule,
            save: (values) => change("filterscustomfilter", values),
        });
    const add = () => edit({ useSubject: true, subject: "", from: "", useFolder: true, folder: "" });
    const move =
        ({ index }: Rule, way: string) =>
        () =>
            change(`filterscustomfiltermove${way}`, { index });
    return (
        <Page
            title="Filters"
            intro="Filters sort mail as it arrives. They are tried from the top."
            actions={
                <Button
                    label="New filter"
                    icon="add"
                    look="primary"
                    disabled={!load.data?.canAddCustomFilter}
                    onClick={add}
                />
            }
        >
            <Loaded load={load}>
                {({ customFilters: rules }) => (
                    <List
                        label="Filters"
                        rows={rules ?? []}
                        keyOf={(rule) => String(rule.index)}
                        nameOf={conditionOf}
                        onOpen={edit}
                        columns={[
                            { title: "When", cell: conditionOf },
                            {
                                title: "Then",
                                minor: true,
                                cell: (rule) => (rule.useFolder ? `Move to ${pathOf(rule.folder)}` : "Delete"),
                            },
                            {
                                title: "Order",
                                width: "104px",
                                right: true,
                                cell: (rule) => (
                                    <>
                                        <Button
                                            label="Move up"
                                            icon="arrowUp"
                                            iconOnly
                                            disabled={rule === rules![0]}
                                            onClick={move(rule, "up")}
                                        />
                                        <Button
                                            label="Move down"
                                            icon="arrowDown"
                                            iconOnly
                                            disabled={rule === rules!.at(-1)}
                                            onClick={move(rule, "down")}
                                        />
                                    </>
                                ),
                            },
                        ]}
                        actions={(selected) => (
                            <DeleteButton
                                noun="filter"
                                names={selected.map(conditionOf)}
                                reload={load.reload}
                                remove={() =>
                                    changeList(load.data!.shown, "filterscustomfiltersdelete", {
                                        indexes: selected.map((rule) => rule.index).join(),
                                    })
                                }
                            />
                        )}
                        empty={
                            <Empty
                                icon="filter"
                                title="No filters"
                                text="Add one to move newsletters or a colleague’s mail to a folder of their own."
                            />
                        }
                    />
                )}
            </Loaded>
        </Page>
    );
}

function techniqueRows(
    technique: Technique,
    folder: keyof Switches,
    heading: string,
    label: string,
): Table<Switches & Lists> {
    const [on, moves] = [`use${technique}`, `use${technique}Folder`] as const;
    return [
        { heading },
        { key: on, label, kind: toggle },
        { key: moves, label: "What happens to it", kind: fate, half: true, enabled: on },
        {
            key: folder,
            label: "Folder",
            kind: folderKind,
            half: true,
            required: true,
            enabled: on,
            shown: (values) => values[moves],
        },
    ];
}

const junkTable = [
    ...techniqueRows(
        "SpamDetection",
        "spamDetectionFolder",
        "Spam",
        "Keep mail that the server takes for spam out of the inbox",
    ),
    ...techniqueRows(
        "BlockList",
        "blockListFolder",
        "Blocked senders",
        "Keep mail from blocked senders out of the inbox",
    ),
    ...techniqueRows(
        "ExclusiveList",
        "exclusiveListFolder",
        "Strangers",
        "Let only mail from my contacts into the inbox",
    ),
];

export function JunkMail() {
    const save = (_: Switches & Lists, changes: Partial<Switches>) => api.post("filters", { ...changes });
    return <FormPage title="Junk mail" table={junkTable} load={fetchFilters} save={save} />;
}

export function BlockedSenders() {
    const load = useLoad(fetchFilters);
    const change = (...change: Change) => changeList(load.data!.shown, ...change).finally(load.reload);
    const add = () =>
        void formDialog({
            title: "Block a sender",
            action: "Block",
            table: [
                {
                    key: "address",
                    label: "Address",
                    kind: word,
                    required: true,
                    hint: "A star stands for any text: *@example.net blocks a whole domain.",
                },
            ],
            values: { address: "" },
            save: ({ address }) =>
                change("filtersblocklistaddress", { address: address.trim() }, { useBlockList: true }),
        });
    const unblock = (addresses: string[]) => () =>
        change("filtersblocklistaddressesdelete", { addresses: addresses.join() });
    return (
        <Page
            title="Blocked senders"
            actions={
                <Button
                    label="Add"
                    icon="add"
                    look="primary"
                    disabled={!load.data?.canAddBlockListAddress}
                    onClick={add}
                />
            }
        >
            <Loaded load={load}>
                {({ blockListAddresses, useBlockList }) => (
                    <>
                        {blockListAddresses && !useBlockList && (
                            <Notice tone="warning">
                                Blocking is switched off under <a href="/settings/junk">Junk mail</a>.
                            </Notice>
                        )}
                        <List
                            label="Senders"
                            rows={blockListAddresses ?? []}
                            keyOf={String}
                            textOf={String}
                            columns={[{ title: "Address", cell: String }]}
                            actions={(selected) => <Button label="Unblock" onClick={unblock(selected)} />}
                            empty={
                                <Empty
                                    icon="block"
                                    title="Nobody is blocked"
                                    text="Add a sender here, or choose “Block sender” in the menu of a message."
                                />
                            }
                        />
                    </>
                )}
            </Loaded>
        </Page>
    );
}
