import { useLayoutEffect, useState } from "preact/hooks";
import type { Row } from "./view";

/** Where the keyboard is in the list, and which rows are checked. Messages are named by their UIDs. */
export interface Selection {
    cursor: number;
    checked: number[];
    /** `withOpen` lets a selection begin with the open message. */
    toggle: (uid: number, withOpen?: boolean) => void;
    /** Checks exactly those from where the selection began to this one. */
    extend: (uid: number) => void;
    checkAll: () => void;
    /** Checks nothing. */
    reset: (cursor: number) => void;
}

/** The cursor follows the open message. All starts anew when one of `listed` changes. */
export function useSelection(rows: Row[], open: number, listed: unknown[]): Selection {
    const [{ cursor, anchor, checked }, set] = useState({ cursor: open, anchor: open, checked: [] as number[] });
    const reset = (cursor: number) => set({ cursor, anchor: cursor, checked: [] });
    useLayoutEffect(() => reset(open), listed);
    useLayoutEffect(() => void (open && reset(open)), [open]);
    const uids = rows.map((row) => row.uid);
    return {
        cursor,
        checked: uids.filter((uid) => checked.includes(uid)),
        toggle(uid, withOpen) {
            const before = withOpen && checked.length === 0 && open !== uid ? [open] : checked;
            set({
                cursor: uid,
                anchor: uid,
                checked: before.includes(uid) ? before.filter((other) => other !== uid) : [...before, uid],
            });
        },
        extend(uid) {
            const from = uids.includes(anchor) ? anchor : uid;
            const ends = [uids.indexOf(from), uids.indexOf(uid)];
            set({ cursor: uid, anchor: from, checked: uids.slice(Math.min(...ends), Math.max(...ends) + 1) });
        },
        checkAll: () => set({ cursor, anchor, checked: uids }),
        reset,
    };
}
