import { choice, file } from "../../common/kinds";
import { field, needed } from "../forms/rows";

// An import sends its file twice: for a proposal of which column holds what, and then for good.

export interface CsvSource {
    file?: File;
}

export const csvFileRow = needed(field<CsvSource, "file">("file", "CSV file", file(".csv")));

export type Columns = { key: string; description: string }[] | null;

/** `none` is what it means to choose no column. */
export const columnChoice = (columns: Columns, none = "None") =>
    choice((columns ?? []).map(({ key, description }) => [key, key === "" ? none : description]));
