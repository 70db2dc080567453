import type { ComponentChildren } from "preact";
import { useLayoutEffect, useMemo, useRef, useState } from "preact/hooks";
import { useUniqueId } from "../../common/controls";
import { FormButtons, FormFields, useForm } from "../../common/form";
import { Loaded, useLoad } from "../../common/load";
import { tell } from "../../common/messages";
import { showRemarks } from "../../common/remarks";
import { noteInAddress, useLeaveGuard } from "../../common/router";
import { Page } from "../../common/shell";
import type { Records } from "../../records";
import { api } from "../api";
import { storeSettings } from "../status/server_state";
import { type Need, learn } from "./known";
import { RecordContext } from "./record_context";
import type { Rows } from "./rows";
import { TabList } from "./tab_list";
import { describeDropped, fromServer, toServer } from "./transport";

/** The tables of one form by their titles. Each begins with a heading. */
export type Tabs<V> = Record<string, Rows<V>>;

export interface RecordPageProps<V> {
    title: string;
    above?: [href: string, title: string];
    actions?: ComponentChildren;
    tabs: Tabs<V>;
    /** Its first field gets the focus. */
    isNew?: boolean;
    needs?: Need[];
    /** Answers the record as the server sends it; after a save, given what was saved. */
    load: (saved?: V) => Promise<V>;
    /** May answer warnings. */
    save: (values: V, changes: Partial<V>, shown: V) => Promise<string[] | void>;
    onSaved?: (stored: V) => void;
}

/** A record of the server in one form with one Save, however many tabs it takes. */
export function RecordPage<V extends object>(props: RecordPageProps<V>) {
    const load = useLoad(() => learn(...(props.needs ?? [])).then(() => props.load()));
    return (
        <Page title={props.title} above={props.above} actions={props.actions}>
            <Loaded load={load}>{(record) => <RecordForm {...props} record={record} />}</Loaded>
        </Page>
    );
}

interface SettingsPageProps<N extends keyof Records> extends Omit<RecordPageProps<Records[N]>, "load" | "save"> {
    name: N;
}

export function SettingsPage<N extends keyof Records>({ name, ...props }: SettingsPageProps<N>) {
    return (
        <RecordPage
            {...props}
            load={() => api.get<Records[N]>(name)}
            save={(_, changes, shown) => storeSettings(name, changes, shown)}
        />
    );
}

const nameInAddress = (title: string) => title.toLowerCase().replace(/\W+/g, "-");

function RecordForm<V extends object>(props: RecordPageProps<V> & { record: V }) {
    const { isNew, tabs, record, load, save, onSaved } = props;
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
    const panel = useUniqueId();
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
        noteInAddress({ tab: nameInAddress(title) });
        redraw({});
    }

    function submit(event: Event) {
        event.preventDefault();
        saving.current = true;
        form.submit(
            async (values, changes, shown) => {
                const posted = toServer(table, values);
                const warnings = (await save(posted, toServer(table, changes), toServer(table, shown))) ?? [];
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
            },
            async () => fromServer(table, await load()),
        );
    }

    return (
        <form ref={element} class="record-form" noValidate onSubmit={submit}>
            {titles.length > 1 && (
                <TabList titles={titles} current={tab.current} panel={panel} isFaulty={isFaulty} onChange={show} />
            )}
            <div
                id={panel}
                role={titles.length > 1 ? "tabpanel" : "group"}
                aria-label={tab.current}
                class="record-fields"
            >
                <RecordContext.Provider value={form}>
                    <FormFields key={tab.current} form={{ ...form, table: tabs[tab.current]! }} />
                </RecordContext.Provider>
            </div>
            <FormButtons form={form} />
        </form>
    );
}
