type Items = Pick<Storage, "getItem" | "setItem" | "removeItem">;

/** A browser that blocks all cookies denies its storage as well, already to a look at it. Then the page remembers. */
function open(name: "sessionStorage" | "localStorage"): Items {
    try {
        return window[name];
    } catch {
        const items = new Map<string, string>();
        return {
            getItem: (key) => items.get(key) ?? null,
            setItem: (key, text) => void items.set(key, text),
            removeItem: (key) => void items.delete(key),
        };
    }
}

/** Ends with the tab. */
export const tabStorage = open("sessionStorage");
/** Of all tabs, and outlives them. */
export const sharedStorage = open("localStorage");
/** Whether tabs may know of each other. */
export const canShare = sharedStorage instanceof Storage;
