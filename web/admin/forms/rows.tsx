import type { ComponentChildren } from "preact";
import type { Field, Form, Kind, Table } from "../../common/form";
import { number, toggle } from "../../common/kinds";
import type { Values } from "../api";

// Shorthand for the rows of a form's table.

export type Rows = Table<Values>;
type Nested = (Rows[number] | Rows)[];
/** A text is the hint. */
type More = string | Partial<Field<Values>>;
/** The key of a switch, or a test. */
type Test = string | ((values: Values) => boolean);

export const rows = (...nested: Nested): Rows => nested.flat();

export const section = (heading: string, hint?: string) => ({ heading, hint });

export function field(key: string, label: string, kind: Kind<any>, more: More = {}): Field<Values> {
    return { key, label, kind, ...(typeof more === "string" ? { hint: more } : more) };
}

export function half(key: string, label: string, kind: Kind<any>, more?: More): Field<Values> {
    return { ...field(key, label, kind, more), half: true };
}

export const needed = (row: Field<Values>): Field<Values> => ({ ...row, required: true });

export const flag = (key: string, label: string, more?: More) => field(key, label, toggle, more);

export const amount = (key: string, label: string, unit = "", more?: More) => half(key, label, number({ unit }), more);

/** A switch and, on its line, the value that it switches on. A text in place of a kind is the unit of a number. */
export function optional(
    use: string,
    key: string,
    label: string,
    kind: Kind<any> | string,
    hint?: string,
): [Field<Values>, Field<Values>] {
    return [
        flag(use, label, { hint }),
        field(key, `${label}: value`, typeof kind === "string" ? number({ unit: kind }) : kind, {
            beside: true,
            enabled: use,
        }),
    ];
}

export const buttons = (draw: (form: Form<Values>) => ComponentChildren) => ({
    draw: (form: Form<Values>) => <div class="row">{draw(form)}</div>,
});

export const is =
    (key: string, ...wanted: unknown[]) =>
    (values: Values) =>
        wanted.includes(values[key]);

/** Rows that are there only while the test holds. */
export function when(test: Test, ...nested: Nested): Rows {
    const holds = (values: Values) => (typeof test === "string" ? !!values[test] : test(values));
    return rows(...nested).map((row) => ({
        ...row,
        shown: (values) => holds(values) && (row.shown?.(values) ?? true),
    }));
}

/** A switch, and below it the rows that count while it is on. */
export function switched(head: Field<Values>, ...nested: Nested): Rows {
    const indented = rows(...nested).map((row) => {
        if ("key" in row) return { ...row, indent: true };
        return "draw" in row
            ? { ...row, draw: (form: Form<Values>) => <div class="indent">{row.draw(form)}</div> }
            : row;
    });
    return [head, ...when(head.key, indented)];
}
