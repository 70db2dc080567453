import type { ComponentChildren, ComponentType } from "preact";
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { Problem, sentenceOf } from "./api";
import { Button, Notice, useUniqueId } from "./controls";
import { Dialog, confirmDiscard, openDialog } from "./dialog";
import { classes } from "./format";
import { Loaded, useLoad } from "./load";
import { tell } from "./messages";
import { outdatedKey } from "./outdated";
import { useLeaveGuard } from "./router";
import { Page } from "./shell";

// A form is a table: a list of fields, headings and free content over one record of values.

export interface ControlProps<T> {
    value: T;
    onChange: (value: T) => void;
    label: string;
    /** For the element that the label names. */
    input: {
        id: string;
        name: string;
        disabled: boolean;
        required?: boolean;
        "aria-invalid"?: boolean;
        "aria-describedby"?: string;
    };
}

/** How a value is shown and entered; see kinds.tsx. Make a kind once, not while drawing. */
export interface Kind<T> {
    Control: ComponentType<ControlProps<T>>;
    /** The control stands before its label, as a switch does. */
    inline?: boolean;
    check?: (value: T) => string | undefined;
}

export interface Field<V> {
    key: keyof V & string;
    label: string;
    kind: Kind<any>;
    hint?: string;
    required?: boolean;
    /** Shares its line with a neighbour where there is room. */
    half?: boolean;
    /** Stands below the switch that it belongs to. */
    indent?: boolean;
    /** Stands beside the switch before it, whose label tells what it is; its own is for screen readers. */
    beside?: boolean;
    /** The key of a switch, or a test. */
    enabled?: (keyof V & string) | ((values: V) => boolean);
    shown?: (values: V) => boolean;
    /** Answers what is wrong with it. */
    check?: (values: V) => string | undefined | false;
}

/** Begins a section. Where it is not shown, neither are its rows. */
export interface Heading<V> {
    heading: string;
    hint?: string | ((values: V) => string);
    shown?: (values: V) => boolean;
}

export interface Content<V> {
    draw: (form: Editing<V>) => ComponentChildren;
    shown?: (values: V) => boolean;
}

export type Table<V> = (Field<V> | Heading<V> | Content<V>)[];

/** What a row may do. */
export interface Editing<V> {
    values: V;
    set: (change: Partial<V>) => void;
}

/**
 * Gets all values; of a record from the server what is to be posted: its token and what was changed, so that nothing
 * else is touched, whoever was there meanwhile; and what it was.
 */
export type Save<V> = (values: V, changes: Partial<V>, shown: V) => unknown;

export interface Form<V> extends Editing<V> {
    table: Table<V>;
    changed: boolean;
    busy: boolean;
    /** By key; under "" what concerns no field. */
    errors: Record<string, string>;
    /** Makes these the unchanged values; without any, goes back to the last ones. */
    reset: (values?: V) => void;
    /**
     * Checks the fields and runs `save`. Shows what it throws, and answers whether all went well. What `load` answers
     * takes the place of values that are too old to be saved.
     */
    submit: (save: Save<V>, load?: () => Promise<V>) => Promise<boolean>;
}

function sectionsOf<V>(table: Table<V>, values: V) {
    const sections: { heading?: Heading<V>; rows: (Field<V> | Content<V>)[] }[] = [{ rows: [] }];
    for (const row of table) {
        if ("heading" in row) sections.push({ heading: row, rows: [] });
        else if (row.shown?.(values) ?? true) sections.at(-1)!.rows.push(row);
    }
    return sections.filter(({ heading, rows }) => rows.length > 0 && (heading?.shown?.(values) ?? true));
}

function isEnabled<V>({ enabled }: Field<V>, values: V): boolean {
    return typeof enabled === "function" ? enabled(values) : enabled === undefined || !!values[enabled];
}

function faultOf<V>(field: Field<V>, values: V) {
    const value = values[field.key];
    if (field.required && String(value ?? "") === "") return "This is needed.";
    return field.kind.check?.(value) || field.check?.(values);
}

function changesOf<V extends object>(unchanged: V, values: V): Partial<V> {
    const keys = Object.keys(values) as (keyof V)[];
    const changed = keys.filter(
        (key) => key === "shown" || JSON.stringify(values[key]) !== JSON.stringify(unchanged[key]),
    );
    return Object.fromEntries(changed.map((key) => [key, values[key]])) as Partial<V>;
}

export function useForm<V extends object>(table: Table<V>, initial: V): Form<V> {
    const [unchanged, setUnchanged] = useState(initial);
    const [values, setValues] = useState(initial);
    const [errors, setErrors] = useState<Record<string, string>>({});
    const [busy, setBusy] = useState(false);
    const [refusals, setRefusals] = useState(0);
    const latest = useRef(values); // a control may change its value in the event that submits
    useLayoutEffect(() => {
        if (refusals === 0) return;
        const scope = [...document.querySelectorAll("dialog[open]")].at(-1) ?? document;
        scope.querySelector("[role=alert]")?.scrollIntoView({ block: "nearest" });
        scope.querySelector<HTMLElement>("[aria-invalid=true]")?.focus();
    }, [refusals]);

    function refuse(faults: Record<string, string>) {
        setErrors(faults);
        setRefusals((count) => count + 1);
        return false;
    }

    function reset(next = unchanged) {
        setUnchanged(next);
        setValues((latest.current = next));
        setErrors({});
    }

    return {
        table,
        values,
        busy,
        errors,
        changed: values !== unchanged && JSON.stringify(values) !== JSON.stringify(unchanged),
        set(change) {
            setValues((latest.current = { ...latest.current, ...change }));
            setErrors((old) => Object.fromEntries(Object.entries(old).filter(([key]) => !(key in change))));
        },
        reset,
        async submit(save, load) {
            if (busy) return false;
            const values = latest.current;
            const fields = sectionsOf(table, values)
                .flatMap(({ rows }) => rows)
                .filter((row): row is Field<V> => "key" in row && isEnabled(row, values));
            const faults = fields.map((field) => [field.key, faultOf(field, values)]).filter(([, fault]) => fault);
            if (faults.length > 0) return refuse(Object.fromEntries(faults));
            setErrors({});
            setBusy(true);
            try {
                await save(values, changesOf(unchanged, values), unchanged);
                return true;
            } catch (error) {
                if (load && error instanceof Problem && error.key === outdatedKey)
                    reset(await load().catch(() => unchanged));
                const concerned = error instanceof Problem ? error.fields : [];
                const key = concerned.find((key) => fields.some((field) => field.key === key));
                return refuse({ [key ?? ""]: sentenceOf(error) });
            } finally {
                setBusy(false);
            }
        },
    };
}

function FieldRow<V>({ form, field, heading }: { form: Form<V>; field: Field<V>; heading?: string }) {
    const id = useUniqueId();
    const { key, label, kind, hint } = field;
    const error = form.errors[key];
    const disabled = !isEnabled(field, form.values);
    const isNamedAlready = field.beside || (label === heading && !kind.inline && !field.half);
    const notes = classes(error && `${id}-error`, hint && `${id}-hint`) || undefined;
    return (
        <div
            class={classes(
                "field",
                kind.inline && "inline",
                field.half && "half",
                field.indent && "indent",
                field.beside && "beside",
            )}
            aria-disabled={disabled || undefined}
        >
            <label for={id} class={isNamedAlready ? "unseen" : undefined}>
                {label}
            </label>
            <kind.Control
                value={form.values[key]}
                onChange={(value) => form.set({ [key]: value } as Partial<V>)}
                label={label}
                input={{
                    id,
                    name: key,
                    disabled,
                    required: field.required,
                    "aria-invalid": !!error,
                    "aria-describedby": notes,
                }}
            />
            {error && (
                <p class="field-error" id={`${id}-error`} role="alert">
                    {error}
                </p>
            )}
            {hint && (
                <p class="hint" id={`${id}-hint`}>
                    {hint}
                </p>
            )}
        </div>
    );
}

/** The rows of a form, without the `form` element and its buttons. */
export function FormFields<V>({ form }: { form: Form<V> }) {
    return (
        <div class="form">
            {form.errors[""] && <Notice tone="danger">{form.errors[""]}</Notice>}
            {sectionsOf(form.table, form.values).map(({ heading, rows }) => (
                <section key={heading?.heading ?? ""}>
                    {heading && (
                        <div class="section-heading">
                            <h2>{heading.heading}</h2>
                            {heading.hint && (
                                <p class="hint">
                                    {typeof heading.hint === "string" ? heading.hint : heading.hint(form.values)}
                                </p>
                            )}
                        </div>
                    )}
                    {rows.map((row) =>
                        "key" in row ? (
                            <FieldRow key={row.key} form={form} field={row} heading={heading?.heading} />
                        ) : (
                            <div key={form.table.indexOf(row)}>{row.draw(form)}</div>
                        ),
                    )}
                </section>
            ))}
        </div>
    );
}

/** At the foot of a page's form. */
export function FormButtons<V>({ form, action = "Save" }: { form: Form<V>; action?: string }) {
    const element = useRef<HTMLDivElement>(null);
    function undo() {
        element.current!.querySelector("button")!.focus();
        form.reset();
    }
    return (
        <div ref={element} class="form-buttons">
            <Button label={action} look="primary" submit busy={form.busy} />
            {form.changed && <Button label="Undo changes" look="quiet" onClick={undo} />}
            <span class="hint" role="status">
                {form.changed && "Not saved yet"}
            </span>
        </div>
    );
}

export interface FormPageProps<V> {
    title: string;
    intro?: string;
    /** Beside the title. */
    actions?: ComponentChildren;
    table: Table<V>;
    load: () => Promise<V>;
    /** May answer a sentence to be told in place of "Saved." Afterwards the page loads the record again. */
    save: Save<V>;
    action?: string;
}

/** A page that loads a record, shows it as a form and saves it. Give it a `key` where it serves several records. */
export function FormPage<V extends object>(props: FormPageProps<V>) {
    const load = useLoad(props.load);
    return (
        <Page title={props.title} intro={props.intro} actions={props.actions}>
            <Loaded load={load}>{(initial) => <PageForm {...props} initial={initial} />}</Loaded>
        </Page>
    );
}

function PageForm<V extends object>({ table, initial, load, save, action }: FormPageProps<V> & { initial: V }) {
    const form = useForm(table, initial);
    useLeaveGuard(form.changed);
    function submit(event: Event) {
        event.preventDefault();
        form.submit(async (values, ...more) => {
            const outcome = await save(values, ...more);
            form.reset(await load().catch(() => values));
            tell(typeof outcome === "string" ? outcome : "Saved.");
        }, load);
    }
    return (
        <form class="page-form" noValidate onSubmit={submit}>
            <FormFields form={form} />
            <FormButtons form={form} action={action} />
        </form>
    );
}

export interface FormDialogOptions<V> {
    title: string;
    text?: string;
    table: Table<V>;
    values: V;
    /** The dialog stays open and shows what this throws. */
    save?: Save<V>;
    /** Answers the values as they are now. */
    load?: () => Promise<V>;
    action?: string;
    wide?: boolean;
    danger?: boolean;
    /** It asks only a click or two, which may be lost without a question. */
    slight?: boolean;
}

/** Asks for values in a dialog. Answers them once they are saved, or nothing when it is cancelled. */
export function formDialog<V extends object>(options: FormDialogOptions<V>): Promise<V | undefined> {
    return openDialog<V>((close) => <FormDialog {...options} close={close} />);
}

function FormDialog<V extends object>({
    title,
    text,
    table,
    values,
    save,
    load,
    action = "Save",
    wide,
    danger,
    slight,
    close,
}: FormDialogOptions<V> & { close: (values?: V) => void }) {
    const form = useForm(table, values);
    const guarded = form.changed && !slight;
    useLeaveGuard(guarded);
    const cancel = async () => (!guarded || (await confirmDiscard())) && close();
    const submit = () =>
        form.submit(async (values, ...more) => {
            await save?.(values, ...more);
            close(values);
        }, load);
    return (
        <Dialog
            title={title}
            wide={wide}
            onCancel={cancel}
            onSubmit={submit}
            buttons={
                <>
                    <Button label="Cancel" onClick={() => void cancel()} />
                    <Button label={action} look={danger ? "danger" : "primary"} submit busy={form.busy} />
                </>
            }
        >
            {text && <p>{text}</p>}
            <FormFields form={form} />
        </Dialog>
    );
}
