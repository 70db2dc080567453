import type { ComponentChildren } from "preact";
import { useState } from "preact/hooks";
import { Badge, Button, Empty } from "../../common/controls";
import { formDialog } from "../../common/form";
import { counted } from "../../common/format";
import { Icon } from "../../common/icons";
import { type Column, List } from "../../common/list";
import { type Load, Loaded, useLoad } from "../../common/load";
import { tell } from "../../common/messages";
import { navigate, noteInAddress } from "../../common/router";
import { Page } from "../../common/shell";
import { type Rows, flag, rows } from "../forms/rows";
import { DomainSelect, settleDomain } from "../forms/user_picker";
import { type Account, type Sort, editorOf } from "./accounts";

export interface Listing {
    rows: Account[];
    /** Of users and mailing lists. Empty while the server has none. */
    domain?: string;
    /** False when the domain is full, or of a kind without accounts. */
    canAdd?: boolean;
}

/** What narrows a list. It stands in the address, and changing it leaves the focus where it is. */
export function useChoiceInAddress(query: URLSearchParams, name: string) {
    const [value, setValue] = useState(query.get(name) ?? "");
    return [value, (next: string) => (noteInAddress({ [name]: next }), setValue(next))] as const;
}

/** The accounts of one domain, and the control that chooses it. */
export function useDomainListing(
    query: URLSearchParams,
    fetch: (domain: string) => Promise<Listing>,
    inputs: unknown[] = [],
) {
    const [wished, setWished] = useChoiceInAddress(query, "domain");
    const load = useLoad(async () => {
        const domain = await settleDomain(wished);
        return { ...(await fetch(domain)), domain };
    }, [wished, ...inputs]);
    const domain = load.data?.domain ?? "";
    return { load, domain, select: <DomainSelect value={(load.stale && wished) || domain} onChange={setWished} /> };
}

interface ListProps<L> {
    sort: Sort;
    load: Load<L>;
    columns?: Column<Account>[];
    /** Beside the title, the filter field, and the count of selected rows. */
    pageActions?: ComponentChildren;
    tools?: ComponentChildren;
    actions: (selected: Account[]) => ComponentChildren;
}

export const stateColumn: Column<Account> = {
    title: "State",
    width: "104px",
    cell: ({ enabled }) => (enabled ? <Badge tone="success">Enabled</Badge> : <Badge>Disabled</Badge>),
};

export function AccountList<L extends Listing>({
    sort,
    load,
    columns = [stateColumn],
    pageActions,
    tools,
    actions,
}: ListProps<L>) {
    const { domain, canAdd = true } = load.data ?? {};
    const add = (
        <Button
            label={`Add ${sort.noun}`}
            icon="add"
            look="primary"
            disabled={!canAdd || domain === ""}
            onClick={() => navigate(editorOf(sort, { domain }))}
        />
    );
    const fullName = ({ name }: Account) => (domain ? `${name}@${domain}` : name);
    const nameCell = ({ name }: Account) => (
        <span class="named">
            <Icon name={sort.icon} />
            <span class="cut">
                {name}
                {domain && <span class="at-domain">@{domain}</span>}
            </span>
        </span>
    );
    const noRoom = "This domain is an alias or a backup domain, or has as many as it may have.";
    return (
        <Page
            title={sort.title}
            actions={
                <>
                    {pageActions}
                    {add}
                </>
            }
        >
            <Loaded load={load}>
                {({ rows }) =>
                    domain === "" ? (
                        <Empty icon="globe" title="A domain comes first" text={`Each ${sort.noun} belongs to one.`}>
                            <a class="button" href="/domains/edit">
                                Add a domain
                            </a>
                        </Empty>
                    ) : (
                        <>
                            {!canAdd && rows.length > 0 && <p class="hint">This domain has as many as it may have.</p>}
                            <List
                                keepsFilter
                                label={sort.title}
                                rows={rows}
                                keyOf={fullName}
                                nameOf={(row) => row.name}
                                textOf={(row) => `${fullName(row)} ${row.person ?? ""}`}
                                onOpen={({ name }) => navigate(editorOf(sort, { name, domain }))}
                                columns={[{ title: domain ? "Address" : "Name", cell: nameCell }, ...columns]}
                                tools={tools}
                                actions={actions}
                                empty={
                                    <Empty
                                        icon={sort.icon}
                                        title={`No ${sort.title.toLowerCase()}${domain ? " here" : " yet"}`}
                                        text={canAdd ? sort.purpose : noRoom}
                                    />
                                }
                            />
                        </>
                    )
                }
            </Loaded>
        </Page>
    );
}

const deeds = {
    Delete: { icon: "trash", done: "deleted" },
    Move: { icon: "folderMove", done: "moved" },
} as const;

interface ActionProps<V> {
    action: keyof typeof deeds;
    sort: Sort;
    selected: Account[];
    text?: string;
    /** What is asked first, and the first answers. */
    table: Rows<V>;
    values: V;
    run: (answers: V) => Promise<void>;
    reload: () => Promise<void>;
}

/** Asks, acts on the selected accounts, and shows what is left, also after a failure. */
export function AccountsButton<V extends object>(props: ActionProps<V>) {
    const { action, sort, selected, run, reload, ...question } = props;
    const noun = sort.noun;
    const { icon, done } = deeds[action];
    async function ask() {
        const all = counted(selected.length, noun);
        const danger = action === "Delete";
        const title = `${action} ${selected.length === 1 ? `the ${noun} “${selected[0]!.name}”` : all}${danger ? "?" : ""}`;
        const save = (answers: V) => run(answers).finally(reload);
        if (await formDialog({ ...question, title, action, danger, slight: true, save })) tell(`${all} ${done}.`);
    }
    return <Button label={action} icon={icon} onClick={() => void ask()} />;
}

export const askAboutFiles = {
    table: rows<{ deleteFiles: boolean }>(
        flag("deleteFiles", "Also delete their email and files", "Otherwise those stay on the disk until a cleanup."),
    ),
    values: { deleteFiles: false },
};
