import { useLayoutEffect } from "preact/hooks";
import { withQuery } from "./api";
import { closeDialogs, confirmDiscard } from "./dialog";
import { Store, useStore } from "./store";

// The address bar names the page. Plain links to this origin are followed without loading the page anew.
// No address may have a parameter "id", begin with "/api/" or "/_", or end in "logout": the server takes those.

export interface Place {
    /** In lower case. */
    path: string;
    query: URLSearchParams;
}

const here = (): Place => ({ path: location.pathname.toLowerCase(), query: new URLSearchParams(location.search) });
const place = new Store(here());
/** Our position in the browser's history, so that a step which the person takes back can be undone. */
let position: number = history.state?.position ?? 0;
const guards = new Set<object>();

export const usePlace = () => useStore(place);

/** While `changed`, leaving the page asks first. */
export function useLeaveGuard(changed: boolean) {
    useLayoutEffect(() => {
        if (!changed) return;
        const guard = {};
        guards.add(guard);
        return () => void guards.delete(guard);
    }, [changed]);
}

/** Asks where input would be lost. After a yes nothing asks again. */
export async function mayLeave(): Promise<boolean> {
    if (guards.size > 0 && !(await confirmDiscard())) return false;
    guards.clear();
    return true;
}

interface Step {
    replace?: boolean;
    /** Does not ask: the input is saved, or stays on the page. */
    force?: boolean;
}

export async function navigate(address: string, { replace, force }: Step = {}) {
    const same = address === location.pathname + location.search;
    if (guards.size > 0 && !force && (same || !(await mayLeave()))) return;
    if (replace || same) history.replaceState({ position }, "", address);
    else history.pushState({ position: ++position }, "", address);
    place.value = here();
}

/** Gives the page another address for reloads and bookmarks, and leaves it as it is. */
export function renamePlace(address: string) {
    history.replaceState({ position }, "", address);
}

/** Changes parameters of the address in that way. Empty ones are left out. */
export function noteInAddress(change: Record<string, string>) {
    const query = Object.entries({ ...Object.fromEntries(here().query), ...change }).filter(([, value]) => value);
    renamePlace(withQuery(location.pathname, Object.fromEntries(query)));
}

export function startRouter() {
    addEventListener("beforeunload", (event) => guards.size > 0 && event.preventDefault());

    let afterReturn: (() => void) | undefined;
    addEventListener("popstate", () => {
        const steps = (history.state?.position ?? 0) - position;
        if (steps === 0) {
            afterReturn?.();
            afterReturn = undefined;
        } else if (guards.size > 0) {
            afterReturn = async () => (await mayLeave()) && history.go(steps);
            history.go(-steps);
        } else {
            position += steps;
            closeDialogs();
            place.value = here();
        }
    });

    addEventListener("click", (event) => {
        const link = (event.target as Element).closest?.("a");
        if (!link || link.origin !== location.origin || link.target || link.hasAttribute("download")) return;
        if (link.isContentEditable || event.defaultPrevented || event.ctrlKey || event.metaKey || event.shiftKey)
            return;
        event.preventDefault();
        navigate(link.pathname + link.search);
    });
}
