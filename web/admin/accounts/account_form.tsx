import { withQuery } from "../../common/api";
import { navigate } from "../../common/router";
import { type Values, api } from "../api";
import { RecordPage, type RecordPageProps } from "../forms/record_page";
import { type Sort, editorOf, storeAccounts } from "./accounts";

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

/** The page of a form that needs nothing but its address. */
export const accountEditor =
    (props: Omit<FormProps, "query">) =>
    ({ query }: { query: URLSearchParams }) => <AccountForm {...props} query={query} />;
