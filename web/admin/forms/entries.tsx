import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { Problem } from "../../common/api";
import { Badge, Button } from "../../common/controls";
import { type ControlProps, formDialog } from "../../common/form";
import { classes } from "../../common/format";
import { Icon } from "../../common/icons";
import { MenuButton } from "../../common/menu";
import { keysOf, pick } from "../api";
import type { Rows } from "./rows";
import { type Carried, fromServer, toServer } from "./transport";

/** Nothing when the person thought better of it. */
type Start<E> = () => E | undefined | Promise<E | undefined>;

/** How one record within a record is edited. */
export interface EntryForm<E, V = E> {
    noun: string;
    table: Rows<V>;
    /** Between an entry as the server has it and the flat values of its form, where they differ. */
    open?: (entry: E) => V;
    close?: (values: V) => E;
    /** The field that tells it from all others, in any letter case. */
    unique?: keyof E & keyof V & string;
    narrow?: boolean;
}

/** Answers the entry as the person left it. One that is not among `all` is new. */
export async function editEntry<E, V extends object>(form: EntryForm<E, V>, entry: E, all: E[]) {
    const { noun, table, unique, open = (entry) => entry as never, close = (values) => values as never } = form;
    const isNew = !all.includes(entry);
    const nameOf = (values: E | V) => String(values[unique!]).trim().toLowerCase();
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

export interface EntriesOptions<E, V = E> extends EntryForm<E, V> {
    blank: Start<E>;
    presets?: () => [label: string, start: Start<E>][];
    title: (entry: E, at: number) => string;
    summary?: (entry: E) => string;
    /** Stands before an entry, for what is changed in the list itself. */
    lead?: (entry: E, at: number, change: (change: Partial<E>) => void) => ComponentChildren;
    isOff?: (entry: E) => boolean;
    /** Their order means something. */
    ordered?: boolean;
    /** Stands in place of an empty list. */
    none: string;
    check?: (entries: E[]) => string | undefined;
}

const canonical = (entry: unknown) =>
    JSON.stringify(entry, (_, part) =>
        part?.constructor === Object ? Object.fromEntries(Object.entries(part).sort()) : part,
    );

/** Each stored entry notes in `original` what it is called, so that the server knows it again when it is renamed. */
export function remembering<E>(key: keyof E, original: string, kind: Carried<E[]>): Carried<E[]> {
    return { ...kind, read: (list: E[]) => list.map((entry) => ({ ...entry, [original]: entry[key] })) };
}

/** A list of records, each edited in a dialog. They are stored when the form around them is. */
export function entries<E extends object, V extends object = E>(options: EntriesOptions<E, V>): Carried<E[]> {
    return {
        Control: (props) => <Entries {...props} options={options} />,
        check: options.check,
        namesOf: (list) => list.map(options.title),
    };
}

/** Entries whose form shows the keys of the record in `key` among their own. */
export function flatEntries<E extends Record<K, object>, K extends keyof E>(
    key: K,
    options: EntriesOptions<E, E & E[K]>,
): Carried<E[]> {
    return entries({
        ...options,
        open: (entry) => ({ ...entry, ...entry[key] }),
        close(values) {
            const inner = keysOf(values).filter((name) => name in values[key]);
            const outer = keysOf(values).filter((name) => !inner.includes(name));
            return { ...pick(values, outer), [key]: pick(values, inner) } as E;
        },
    });
}

interface EntriesProps<E, V> extends ControlProps<E[]> {
    options: EntriesOptions<E, V>;
}

function Entries<E extends object, V extends object>({ value, onChange, label, input, options }: EntriesProps<E, V>) {
    const { noun, title, summary, presets, ordered } = options;
    async function add(start: Start<E>) {
        const begun = await start();
        const added = begun && (await editEntry(options, begun, value));
        if (added) onChange([...value, added]);
    }
    const replace = (entry: E, edited: E) => onChange(value.map((other) => (other === entry ? edited : other)));
    async function edit(entry: E) {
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

    function drawEntry(entry: E, at: number) {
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
