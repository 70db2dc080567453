import type { ComponentChildren } from "preact";
import type { Editing, Field, Kind, Table } from "../../common/form";
import { number, toggle } from "../../common/kinds";
import type { Converted } from "./transport";

// Shorthand for the rows of a form's table. The record that the table is for says which keys there are, and of what
// kind they can be.

export type Rows<V> = Table<V>;
/** What a table is for is said where it is going, not by the rows in it. */
type Nested<V> = (Rows<NoInfer<V>>[number] | Rows<NoInfer<V>>)[];
type Key<V> = keyof V & string;
export type KeyOf<V, T> = { [K in keyof V]-?: V[K] extends T ? K : never }[keyof V] & string;
/** Edits what the record holds, or what it makes of that. */
type KindOf<Sent> = Kind<Sent> | Converted<any, Sent>;
/** A text is the hint. */
type More<V> = string | Partial<Field<V>>;
/** The key of a switch, or a test. */
type Test<V> = Key<V> | ((values: V) => boolean);

export const rows = <V,>(...nested: Nested<V>): Rows<V> => nested.flat();

export const section = (heading: string, hint?: string) => ({ heading, hint });

function row<V>(key: Key<V>, label: string, kind: Kind<any>, more: More<V> = {}): Field<V> {
    return { key, label, kind, ...(typeof more === "string" ? { hint: more } : more) };
}

export function field<V, K extends Key<V>>(key: K, label: string, kind: KindOf<V[K]>, more?: More<V>): Field<V> {
    return row(key, label, kind, more);
}

export function half<V, K extends Key<V>>(key: K, label: string, kind: KindOf<V[K]>, more?: More<V>): Field<V> {
    return { ...row(key, label, kind, more), half: true };
}

export const needed = <V,>(row: Field<V>): Field<V> => ({ ...row, required: true });

export const flag = <V,>(key: KeyOf<V, boolean>, label: string, more?: More<V>) => row<V>(key, label, toggle, more);

export const amount = <V,>(key: KeyOf<V, number>, label: string, unit = "", more?: More<V>): Field<V> => ({
    ...row(key, label, number({ unit }), more),
    half: true,
});

/** A switch and, on its line, the value that it switches on. A text in place of a kind is the unit of a number. */
export function optional<V, K extends Key<V>>(
    use: KeyOf<V, boolean>,
    key: K,
    label: string,
    kind: KindOf<V[K]> | string,
    hint?: string,
): [Field<V>, Field<V>] {
    return [
        flag(use, label, { hint }),
        row(key, `${label}: value`, typeof kind === "string" ? number({ unit: kind }) : kind, {
            beside: true,
            enabled: use,
        }),
    ];
}

export const buttons = <V,>(draw: (form: Editing<V>) => ComponentChildren) => ({
    draw: (form: Editing<V>) => <div class="row">{draw(form)}</div>,
});

export const is =
    <V, K extends Key<V>>(key: K, ...wanted: V[K][]) =>
    (values: V) =>
        wanted.includes(values[key]);

/** Rows that are there only while the test holds. */
export function when<V>(test: Test<V>, ...nested: Nested<V>): Rows<V> {
    const holds = (values: V) => (typeof test === "function" ? test(values) : !!values[test]);
    return rows<V>(...nested).map((row) => ({
        ...row,
        shown: (values) => holds(values) && (row.shown?.(values) ?? true),
    }));
}

/** A switch, and below it the rows that count while it is on. */
export function switched<V>(head: Field<V>, ...nested: Nested<V>): Rows<V> {
    const indented = rows<V>(...nested).map((row) => {
        if ("key" in row) return { ...row, indent: true };
        return "draw" in row ? { ...row, draw: (form: Editing<V>) => <div class="indent">{row.draw(form)}</div> } : row;
    });
    return [head, ...when(head.key, indented)];
}
