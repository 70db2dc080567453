import { type Fields, withQuery } from "../../common/api";
import type { IconName } from "../../common/icons";
import { store } from "../api";
import { refreshStatusSoon } from "../status/server_state";

// What the five kinds of accounts have in common.

export interface Account {
    name: string;
    enabled: boolean;
    group?: string;
    /** Whose it is, as far as that is known. */
    person?: string;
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

/** Account changes are in force at once. */
export async function storeAccounts(name: string, values: object) {
    try {
        await store(name, values);
    } finally {
        refreshStatusSoon();
    }
}

export const editorOf = ({ path }: Sort, query: Fields) => withQuery(`${path}/edit`, query);
export const namesOf = (rows: Account[]) => rows.map(({ name }) => name);
