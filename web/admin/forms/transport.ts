import type { Field, Kind, Table } from "../../common/form";

/** A kind whose values may travel in another form than the one that its control edits. */
export interface Carried<T> extends Kind<T> {
    read?: (sent: any) => T;
    write?: (value: T) => unknown;
    /** The entries of a list by name. The server drops those that it does not like without a word. */
    namesOf?: (value: T) => string[];
}

/** One that does: a record has `Sent` where the control has `T`. */
export interface Converted<T, Sent> extends Carried<T> {
    read: (sent: Sent) => T;
}

type CarriedField<V> = Field<V> & { kind: Carried<V[keyof V]> };

const fieldsOf = <V extends object>(table: Table<V>, values: Partial<V>) =>
    table.filter((row): row is CarriedField<V> => "key" in row && row.key in values);

function converted<V extends object, Some extends Partial<V>>(table: Table<V>, values: Some, way: "read" | "write") {
    const result: Record<string, unknown> = { ...values };
    for (const { key, kind } of fieldsOf(table, values)) if (kind[way]) result[key] = kind[way](values[key] as any);
    return result as Some;
}

/** Both keep what the table does not name, so that it is posted back as it came. */
export const fromServer = <V extends object>(table: Table<V>, reply: V) => converted(table, reply, "read");
export const toServer = <V extends object, Some extends Partial<V>>(table: Table<V>, values: Some) =>
    converted(table, values, "write");

/** A sentence for each list that the server has stored with fewer entries than it was given. */
export function describeDropped<V extends object>(table: Table<V>, posted: V, stored: V): string[] {
    return fieldsOf(table, posted).flatMap(({ key, label, kind: { namesOf } }) => {
        if (!namesOf) return [];
        const kept = new Set(namesOf(stored[key]).map((name) => name.toLowerCase()));
        const given = new Map(namesOf(posted[key]).map((name) => [name.toLowerCase(), name]));
        if (kept.size >= given.size) return []; // it may spell them otherwise
        const lost = [...given].filter(([name]) => !kept.has(name)).map(([, name]) => name);
        const more = lost.length > 20 ? ` and ${lost.length - 20} more` : "";
        return [`The server left out of “${label}”: ${lost.slice(0, 20).join(", ")}${more}.`];
    });
}

const written = <T>(kind: Carried<T>, value: T) => (kind.write ? kind.write(value) : value);

// A list travels as an array, which a form carries as JSON text, unless one of these says otherwise.

/** JSON text inside a string, both ways. The types of the records have the list. */
export function asJsonText<T>(kind: Carried<T[]>): Carried<T[]> {
    return { ...kind, read: (text) => JSON.parse(text || "[]"), write: (list) => JSON.stringify(written(kind, list)) };
}

/** Posted as one text of lines; it comes as that or as an array. */
export function asLines(kind: Carried<string[]>, separator = "\n"): Converted<string[], string | string[]> {
    return {
        ...kind,
        read: (sent) => (typeof sent === "string" ? sent.split(separator).filter(Boolean) : (sent ?? [])),
        write: (list) => (written(kind, list) as string[]).join(separator),
    };
}
