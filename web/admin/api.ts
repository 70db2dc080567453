import { Api, type Fields, Problem } from "../common/api";
import { confirm } from "../common/dialog";
import { saveFile } from "../common/files";
import { tabStorage } from "../common/storage";
import { Store } from "../common/store";
import { errors } from "./errors";

/** They end connections and jobs, call other programs, or go through whole mailboxes. */
const longWork = [
    "reinitialise",
    "antivirusfiltering/testscanner",
    "odbc/testdatabase",
    "odbc/createtables",
    "outmailclearqueue",
    "outmailtest/stop",
    "backupexport/stop",
    "bayesreset",
    "bayesremove",
    "domain",
    "domains/delete",
    "user",
    "user/clone",
    "users/delete",
    "users/move",
    "importuserscsv",
];
export const api = new Api("admin.session", errors, (name, isPost) => isPost && longWork.includes(name));

export const keysOf = <V extends object>(values: V) => Object.keys(values) as (keyof V & string)[];
export const pick = <V, K extends keyof V>(values: V, keys: readonly K[]) =>
    Object.fromEntries(keys.map((key) => [key, values[key]])) as Pick<V, K>;

/** Stands for a stored password, and keeps it when it is posted back. */
export const passwordMask = "**********";
/** Stands for the administrator's address in a list of addresses. */
export const adminAddressTag = "####ADMINEMAIL####";
export const defaultGroup = "<Default>";

/** A form carries a list or a record as JSON text. */
export function asFields(values: object): Fields {
    return Object.fromEntries(
        Object.entries(values).map(([key, value]) => [key, typeof value === "object" ? JSON.stringify(value) : value]),
    );
}

interface SaveReply {
    locked?: boolean;
    reinitRequired?: boolean;
    warnings?: string[] | null;
}

/** Posts a change. While somebody else edits the accounts nothing is stored, and the person may try again. */
export async function store(name: string, values: object): Promise<SaveReply> {
    for (;;) {
        const reply = (await api.post<SaveReply | null>(name, asFields(values))) ?? {};
        if (!reply.locked) return reply;
        const text = "Another administrator or a tool is working on the accounts just now.";
        if (!(await confirm({ title: "Nothing was stored", text, action: "Try again" })))
            throw new Problem(`Nothing was stored. ${text}`);
    }
}

/** A path for a file that is only made to be downloaded: it goes with the session. */
export const temporary = (name: string) => `temp/${name}`;

/** Has the server write a file, and hands that to the browser. */
export async function download(name: string, fileName: string, values: object = {}) {
    const content = await api.inTurn(async (calls) =>
        calls.file(name, { path: (await calls.post<{ filePath: string }>(name, asFields(values))).filePath }),
    );
    saveFile(content, fileName);
}

/** A value that outlives a reload of the tab. */
export function keptStore<T>(name: string, initial: T): Store<T> {
    const key = `admin.${name}`;
    const kept = new Store<T>(JSON.parse(tabStorage.getItem(key) ?? "null") ?? initial);
    kept.listen(() => tabStorage.setItem(key, JSON.stringify(kept.value)));
    return kept;
}
