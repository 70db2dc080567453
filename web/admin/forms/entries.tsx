import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { Problem } from "../../common/api";
import { Badge, Button } from "../../common/controls";
import { type ControlProps, formDialog } from "../../common/form";
import { classes } from "../../common/format";
import { Icon } from "../../common/icons";
import { MenuButton } from "../../common/menu";
import { type Values, pick } from "../api";
import type { Rows } from "./rows";
import { type Carried, fromServer, toServer } from "./transport";

/** Nothing when the person thought better of it. */
type Start = () => Values | undefined | Promise<Values | undefined>;

/** How one record within a record is edited. */
export interface EntryForm {
    noun: string;
    table: Rows;
    /** Between an entry as the server has it and the flat values of its form. */
    open?: (entry: Values) => Values;
    close?: (values: Values) => Values;
    /** The field that tells it from all others, in any letter case. */
    unique?: string;
    narrow?: boolean;
}

/** Answers the entry as the person left it. One that is not among `all` is new. */
export async function editEntry(form: EntryForm, entry: Values, all: Values[]): Promise<Values | undefined> {
    const { noun, table, unique, open = (entry) => entry, close = (values) => values } = form;
    const isNew = !all.includes(entry);
    const nameOf = (values: Values) => String(values[unique!]).trim().toLowerCase();
    const values = await formDialog({
        title: `${isNew ? "Add" : "Edit"} ${noun}`,
        action: isNew ? "Add" : "OK",
        wide: !form.narrow,
        table,
        values: fromServer(table, open(entry)),
        save(values) {
            if (unique && all.some((other) => other !== entry && nameOf(other) === nameOf(values)))
                throw new Problem("The list has that one already.", [unique]);
        },
    });
    return values && close(toServer(table, values));
}

export interface EntriesOptions extends EntryForm {
    blank: Start;
    presets?: () => [label: string, start: Start][];
    title: (entry: Values, at: number) => string;
    summary?: (entry: Values) => string;
    /** Stands before an entry, for what is changed in the list itself. */
    lead?: (entry: Values, at: number, change: (change: Values) => void) => ComponentChildren;
    isOff?: (entry: Values) => boolean;
    /** Their order means something. */
    ordered?: boolean;
    /** Stands in place of an empty list. */
    none: string;
    check?: (entries: Values[]) => string | undefined;
}

const canonical = (entry: Values) =>
    JSON.stringify(entry, (_, part) =>
        part?.constructor === Object ? Object.fromEntries(Object.entries(part).sort()) : part,
    );

/** For an entry whose form shows the keys of the record in `key` among its own. */
export function flattening(key: string): Pick<EntryForm, "open" | "close"> {
    return {
        open: (entry) => ({ ...entry, ...entry[key] }),
        close(values) {
            const inner = Object.keys(values[key]);
            return {
                ...pick(
                    values,
                    Object.keys(values).filter((name) => !inner.includes(name)),
                ),
                [key]: pick(values, inner),
            };
        },
    };
}

/** Each stored entry notes in `original` what it is called, so that the server knows it again when it is renamed. */
export function remembering(key: string, original: string, kind: Carried<Values[]>): Carried<Values[]> {
    return { ...kind, read: (list: Values[]) => list.map((entry) => ({ ...entry, [original]: entry[key] })) };
}

/** A list of records, each edited in a dialog. They are stored when the form around them is. */
export function entries(options: EntriesOptions): Carried<Values[]> {
    return {
        Control: (props) => <Entries {...props} options={options} />,
        check: options.check,
        namesOf: (list) => list.map(options.title),
    };
}

function Entries({ value, onChange, label, input, options }: ControlProps<Values[]> & { options: EntriesOptions }) {
    const { noun, title, summary, presets, ordered } = options;
    async function add(start: Start) {
        const begun = await start();
        const added = begun && (await editEntry(options, begun, value));
        if (added) onChange([...value, added]);
    }
    const replace = (entry: Values, edited: Values) =>
        onChange(value.map((other) => (other === entry ? edited : other)));
    async function edit(entry: Values) {
        const edited = await editEntry(options, entry, value);
        if (edited && canonical(edited) !== canonical(entry)) replace(entry, edited);
    }
    // The focus follows an entry that is moved, and goes to a neighbour of one that is removed.
    const element = useRef<HTMLFieldSetElement>(null);
    const wanted = useRef<[at: number, selector: string]>();
    useLayoutEffect(() => {
        if (!wanted.current) return;
        const [at, selector] = wanted.current;
        wanted.current = undefined;
        const item = element.current!.querySelectorAll("li")[Math.min(at, value.length - 1)] ?? element.current!;
        (item.querySelector<HTMLElement>(`${selector}:enabled`) ?? item.querySelector("button"))!.focus();
    }, [value]);
    function remove(at: number) {
        wanted.current = [at, ".entry"];
        onChange(value.filter((_, place) => place !== at));
    }
    function swap(a: number, b: number) {
        wanted.current = [b, b < a ? ".up" : ".down"];
        onChange(value.map((entry, at) => (at === a ? value[b]! : at === b ? value[a]! : entry)));
    }

    function drawEntry(entry: Values, at: number) {
        const [name, off] = [title(entry, at), options.isOff?.(entry)];
        return (
            <li key={at} class={classes(off && "off")}>
                {options.lead?.(entry, at, (change) => replace(entry, { ...entry, ...change }))}
                <button type="button" class="entry" onClick={() => edit(entry)}>
                    <strong>
                        {name} {off && <Badge>Off</Badge>}
                    </strong>
                    {summary && <span class="hint">{summary(entry)}</span>}
                    <Icon name="edit" />
                </button>
                {ordered && value.length > 1 && (
                    <>
                        <Button
                            label={`Move up: ${name}`}
                            class="up"
                            icon="arrowUp"
                            iconOnly
                            disabled={at === 0}
                            onClick={() => swap(at, at - 1)}
                        />
                        <Button
                            label={`Move down: ${name}`}
                            class="down"
                            icon="arrowDown"
                            iconOnly
                            disabled={at === value.length - 1}
                            onClick={() => swap(at, at + 1)}
                        />
                    </>
                )}
                <Button label={`Remove: ${name}`} icon="trash" iconOnly onClick={() => remove(at)} />
            </li>
        );
    }
    return (
        <fieldset ref={element} class="entries" {...input} aria-label={label} tabIndex={-1}>
            {value.length > 0 ? <ul>{value.map(drawEntry)}</ul> : <p class="entries-none">{options.none}</p>}
            <div class="row">
                <Button label={`Add ${noun}`} icon="add" look="quiet" onClick={() => void add(options.blank)} />
                {presets && (
                    <MenuButton
                        label="Add from a preset"

                        look="quiet"
                        items={() => presets().map(([label, start]) => ({ label, run: () => add(start) }))}
                    />
                )}
            </div>
        </fieldset>
    );
}
