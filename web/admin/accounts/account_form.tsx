import { withQuery } from "../../common/api";
import { navigate } from "../../common/router";
import type { Records } from "../../records";
import { api, pick } from "../api";
import { RecordPage, type RecordPageProps } from "../forms/record_page";
import { type Sort, editorOf, storeAccounts } from "./accounts";

type Path = "domain" | "group" | "user" | "mailinglist" | "sharedaddressbook";

interface FormProps<P extends Path> extends Pick<RecordPageProps<Records[P]>, "tabs" | "needs" | "actions"> {
    sort: Sort;
    query: URLSearchParams;
    /** Its path in the API, the parameter that names it there, and the keys of its name and of the name that it had. */
    record: [path: P, parameter: string, key: keyof Records[P], original: keyof Records[P]];
    /** Fetches what else the form needs. */
    prepare?: () => Promise<unknown>;
}

/** The form of the record that the address names, or of a new one. */
export function AccountForm<P extends Path>({ sort, query, record, prepare, ...props }: FormProps<P>) {
    const [path, parameter, key, original] = record;
    const nameOf = (values: Records[P]) => String(values[key]);
    const domainOf = (values: Records[P]) => ("domain" in values ? values.domain : undefined);
    const [name, domain] = [query.get("name") ?? "", query.get("domain") ?? undefined];
    async function load(saved?: Records[P]) {
        await prepare?.();
        const now = saved ? nameOf(saved) : name;
        const inDomain = domain && (saved ? domainOf(saved) : domain);
        const values = await api.get<Records[P]>(path, { domain: inDomain, [parameter]: now });
        return { ...values, ...(now && domain && { originalDomain: inDomain }), [original]: now };
    }
    /** What a stored one is called goes with every change. */
    const identity = [original, "domain", "originalDomain"] as (keyof Records[P])[];
    const save = (values: Records[P], changes: Partial<Records[P]>) =>
        storeAccounts(path, name ? { ...pick(values, identity), ...changes } : values);
    function onSaved(stored: Records[P]) {
        const now = { name: nameOf(stored), domain: domain && domainOf(stored) };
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
            save={save}
            onSaved={onSaved}
        />
    );
}

/** The page of a form that needs nothing but its address. */
export const accountEditor =
    <P extends Path>(props: Omit<FormProps<P>, "query">) =>
    ({ query }: { query: URLSearchParams }) => <AccountForm {...props} query={query} />;
