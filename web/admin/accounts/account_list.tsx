import type { ComponentChildren } from "preact";
import { type Fields, withQuery } from "../../common/api";
import { Badge, Button, Empty } from "../../common/controls";
import { formDialog } from "../../common/form";
import { counted } from "../../common/format";
import { Icon, type IconName } from "../../common/icons";
import { type Column, List } from "../../common/list";
import { type Load, Loaded } from "../../common/load";
import { tell } from "../../common/messages";
import { navigate } from "../../common/router";
import { Page } from "../../common/shell";
import { type Values, api, store } from "../api";
import { RecordPage, type RecordPageProps } from "../forms/record_page";
import type { Rows } from "../forms/rows";
import { refreshStatusSoon } from "../status/server_state";

// What the five kinds of accounts share: a list, a form, and the way to delete.

export interface Account {
    name: string;
    enabled: boolean;
    group?: string;
}

export interface Sort {
    /** Of its list; the form is below that. */
    path: string;
    title: string;
    noun: string;
    icon: IconName;
    /** What one is good for, told while there is none. */
    purpose: string;
}

export interface Listing {
    rows: Account[];
    /** Of users and mailing lists. Empty while the server has none. */
    domain?: string;
    /** False when the domain is full, or of a kind without accounts. */
    canAdd?: boolean;
}

/** Account changes are in force at once. */
export async function storeAccounts(name: string, values: Values) {
    try {
        await store(name, values);
    } finally {
        refreshStatusSoon();
    }
}

export const editorOf = ({ path }: Sort, query: Fields) => withQuery(`${path}/edit`, query);
export const namesOf = (rows: Account[]) => rows.map(({ name }) => name);
export const nameThem = ({ noun }: Sort, rows: Account[]) =>
    rows.length === 1 ? `the ${noun} “${rows[0]!.name}”` : counted(rows.length, noun);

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
                                key={domain}
                                label={sort.title}
                                rows={rows}
                                keyOf={(row) => row.name}
                                textOf={(row) => (domain ? `${row.name}@${domain}` : row.name)}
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

interface DeleteProps {
    sort: Sort;
    selected: Account[];
    text: string;
    /** What else is asked, and its first answers. */
    table: Rows;
    values: Values;
    remove: (answers: Values) => Promise<void>;
    reload: () => Promise<void>;
}

export function DeleteAccounts({ sort, selected, text, table, values, remove, reload }: DeleteProps) {
    async function ask() {
        const title = `Delete ${nameThem(sort, selected)}?`;
        if (
            !(await formDialog({
                title,
                text,
                action: "Delete",
                danger: true,
                table,
                values,
                save: (answers) => remove(answers).catch(async (error) => (await reload(), Promise.reject(error))),
            }))
        )
            return;
        await reload();
        tell(`${counted(selected.length, sort.noun)} deleted.`);
    }
    return <Button label="Delete" icon="trash" onClick={() => void ask()} />;
}

interface FormProps extends Pick<RecordPageProps, "tabs" | "needs" | "actions"> {
    sort: Sort;
    query: URLSearchParams;
    /** Its path in the API, the parameter that names it there, and the keys of its name and of the name that it had. */
    record: [path: string, parameter: string, key: string, original: string];
    /** Fetches what else the form needs. */
    prepare?: () => Promise<unknown>;
}

/** The form of the record that the address names, or of a new one. */
export function AccountForm({ sort, query, record: [path, parameter, key, original], prepare, ...props }: FormProps) {
    const [name, domain] = [query.get("name") ?? "", query.get("domain") ?? undefined];
    async function load(saved?: Values) {
        await prepare?.();
        const now: string = saved?.[key] ?? name;
        const inDomain = domain && (saved?.domain ?? domain);
        const values = await api.get<Values>(path, { domain: inDomain, [parameter]: now });
        return { ...values, ...(now && domain && { originalDomain: inDomain }), [original]: now };
    }
    function onSaved(stored: Values) {
        const now = { name: stored[key], domain: domain && stored.domain };
        if (!name) navigate(withQuery(sort.path, { domain: now.domain }), { replace: true, force: true });
        else if (now.name !== name || now.domain !== domain)
            navigate(editorOf(sort, now), { replace: true, force: true });
    }
    return (
        <RecordPage
            {...props}
            title={!name ? `New ${sort.noun}` : domain ? `${name}@${domain}` : name}
            above={[withQuery(sort.path, { domain }), sort.title]}
            isNew={!name}
            load={load}
            save={(values) => storeAccounts(path, values)}
            onSaved={onSaved}
        />
    );
}
