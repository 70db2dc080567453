import type { ComponentChildren } from "preact";
import { useLayoutEffect, useMemo, useRef, useState } from "preact/hooks";
import { withQuery } from "../../common/api";
import { Button } from "../../common/controls";
import { Dialog, openDialog } from "../../common/dialog";
import { FormFields, useForm } from "../../common/form";
import { Loaded, useLoad } from "../../common/load";
import { tell } from "../../common/messages";
import { renamePlace, useLeaveGuard } from "../../common/router";
import { Page } from "../../common/shell";
import { type Values, api } from "../api";
import { RecordContext } from "./record_context";
import { storeSettings } from "../status/server_state";
import { type Need, learn } from "./known";
import type { Rows } from "./rows";
import { describeDropped, fromServer, toServer } from "./transport";

/** The tables of one form by their titles. Each begins with a heading. */
export type Tabs = Record<string, Rows>;

export interface RecordPageProps {
    title: string;
    above?: [href: string, title: string];
    actions?: ComponentChildren;
    tabs: Tabs;
    /** Its first field gets the focus. */
    isNew?: boolean;
    needs?: Need[];
    /** Answers the record as the server sends it; after a save, given what was saved. */
    load: (saved?: Values) => Promise<Values>;
    /** May answer warnings. */
    save: (values: Values) => Promise<string[] | void>;
    onSaved?: (stored: Values) => void;
}

/** A record of the server in one form with one Save, however many tabs it takes. */
export function RecordPage(props: RecordPageProps) {
    const load = useLoad(() => learn(...(props.needs ?? [])).then(() => props.load()));
    return (
        <Page title={props.title} above={props.above} actions={props.actions}>
            <Loaded load={load}>{(record) => <RecordForm {...props} record={record} />}</Loaded>
        </Page>
    );
}

export function SettingsPage({ name, ...props }: { name: string } & Omit<RecordPageProps, "load" | "save">) {
    return <RecordPage {...props} load={() => api.get(name)} save={(values) => storeSettings(name, values)} />;
}

const nameInAddress = (title: string) => title.toLowerCase().replace(/\W+/g, "-");

function RecordForm({ isNew, tabs, record, load, save, onSaved }: RecordPageProps & { record: Values }) {
    const table = useMemo(() => Object.values(tabs).flat(), [tabs]);
    const form = useForm(
        table,
        useMemo(() => fromServer(table, record), []),
    );
    useLeaveGuard(form.changed);

    const titles = Object.keys(tabs).filter((title) => tabs[title]!.some((row) => row.shown?.(form.values) ?? true));
    const query = new URLSearchParams(location.search);
    const tab = useRef(titles.find((title) => nameInAddress(title) === query.get("tab")) ?? titles[0]!);
    const redraw = useState({})[1];
    const isFaulty = (title: string) => tabs[title]!.some((row) => "key" in row && row.key in form.errors);
    // A refusal brings up the tab of its field, in time for that to get the focus.
    const saving = useRef(false);
    if (saving.current && titles.some(isFaulty)) {
        if (!isFaulty(tab.current)) tab.current = titles.find(isFaulty)!;
        saving.current = false;
    }
    const element = useRef<HTMLFormElement>(null);
    useLayoutEffect(() => {
        element.current!.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest", inline: "center" });
        if (isNew) element.current!.querySelector("input")?.focus();
    }, []);

    function show(title: string) {
        tab.current = title;
        renamePlace(withQuery(location.pathname, { ...Object.fromEntries(query), tab: nameInAddress(title) }));
        redraw({});
    }

    function submit(event: Event) {
        event.preventDefault();
        saving.current = true;
        form.submit(async (values) => {
            const posted = toServer(table, values);
            const warnings = (await save(posted)) ?? [];
            // Re-reading can fail where saving did not.
            const stored = await load(posted).then(
                (record) => fromServer(table, record),
                () => values,
            );
            form.reset(stored);
            const remarks = [...warnings, ...describeDropped(table, values, stored)];
            if (remarks.length > 0) showRemarks(remarks);
            else tell("Saved.");
            onSaved?.(stored);
        });
    }

    return (
        <form ref={element} class="record-form" noValidate onSubmit={submit}>
            {titles.length > 1 && <TabList titles={titles} current={tab.current} isFaulty={isFaulty} onChange={show} />}
            <div role={titles.length > 1 ? "tabpanel" : "group"} aria-label={tab.current} class="record-fields">
                <RecordContext.Provider value={form}>
                    <FormFields key={tab.current} form={{ ...form, table: tabs[tab.current]! }} />
                </RecordContext.Provider>
            </div>
            <div class="form-buttons">
                <Button label="Save" look="primary" submit busy={form.busy} />
                {form.changed && <Button label="Undo changes" look="quiet" onClick={() => form.reset()} />}
                <span class="hint" role="status">
                    {form.changed && "Not saved yet"}
                </span>
            </div>
        </form>
    );
}

interface TabListProps {
    titles: string[];
    current: string;
    isFaulty: (title: string) => boolean;
    onChange: (title: string) => void;
}

function TabList({ titles, current, isFaulty, onChange }: TabListProps) {
    function step(event: KeyboardEvent) {
        const at = titles.indexOf(current);
        const next = { ArrowRight: (at + 1) % titles.length, ArrowLeft: at - 1, Home: 0, End: -1 }[event.key];
        if (next === undefined) return;
        event.preventDefault();
        onChange(titles.at(next)!);
        [...(event.currentTarget as Element).querySelectorAll("button")].at(next)!.focus();
    }
    return (
        <div class="tab-list" role="tablist" aria-label="Parts of this form" onKeyDown={step}>
            {titles.map((title) => (
                <button
                    type="button"
                    role="tab"
                    class={isFaulty(title) ? "faulty" : undefined}
                    aria-selected={title === current}
                    tabIndex={title === current ? 0 : -1}
                    onClick={() => onChange(title)}
                >
                    {title}
                </button>
            ))}
        </div>
    );
}

/** Says what must not be missed, as a passing message might be. */
export function showRemarks(remarks: string[], title = "Saved, but please note") {
    return openDialog((close) => (
        <Dialog
            title={title}
            onCancel={close}
            onSubmit={close}
            buttons={<Button label="OK" look="primary" submit autofocus />}
        >
            {remarks.map((remark) => (
                <p>{remark}</p>
            ))}
        </Dialog>
    ));
}
