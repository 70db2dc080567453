import type { Fields } from "../../common/api";
import { choice, file } from "../../common/kinds";
import { Store, useStore } from "../../common/store";
import { api } from "../api";
import { type Rows, field, needed } from "../forms/rows";

// An import sends its file twice: for a proposal of which column holds what, and then for good.

const sent = new Store<number | undefined>(undefined);

export function uploadCsv<T>(name: string, file: File, query: Fields = {}): Promise<T> {
    sent.value = 0;
    return api
        .upload<T>(name, { file }, { query, onProgress: (share) => (sent.value = share) })
        .finally(() => (sent.value = undefined));
}

function Progress() {
    const share = useStore(sent);
    return <progress aria-label="Upload" value={share} hidden={share === undefined} />;
}

export const progressRow: Rows[number] = { draw: () => <Progress /> };
export const csvFileRow = needed(field("file", "CSV file", file(".csv")));

export type Columns = { key: string; description: string }[] | null;

/** `none` is what it means to choose no column. */
export const columnChoice = (columns: Columns, none = "None") =>
    choice((columns ?? []).map(({ key, description }) => [key, key === "" ? none : description]));
