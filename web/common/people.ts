import { useLayoutEffect, useState } from "preact/hooks";

/** What a server tells at a time of a domain's users. `last` is empty at the end. */
export interface People {
    people: Record<string, string> | null;
    last: string;
}

/**
 * What the users of these domains are called, by their addresses. The server looks into every mailbox for it, so the
 * names come when the list is there already, and again whenever it is another one.
 */
export function usePeople(list: unknown, domains: string[], ask: (domain: string, after: string) => Promise<People>) {
    const [names, setNames] = useState<ReadonlyMap<string, string>>(new Map());
    useLayoutEffect(() => {
        let goesOn = true;
        const found = new Map(names);
        async function find(domain: string) {
            for (let after = ""; goesOn;) {
                const { people, last } = await ask(domain, after);
                for (const [user, name] of Object.entries(people ?? {})) found.set(`${user}@${domain}`, name);
                if (goesOn) setNames(new Map(found));
                if (!last) return;
                after = last;
            }
        }
        (async () => {
            for (const domain of domains) await find(domain);
        })().catch(() => {}); // the list is of use without them
        return () => void (goesOn = false);
    }, [list]);
    return names;
}
