import type { ComponentChildren } from "preact";
import { useLayoutEffect, useMemo, useState } from "preact/hooks";
import { type Fields, Problem, withQuery } from "../../common/api";
import { Button, Empty, SearchBox } from "../../common/controls";
import { DeleteButton } from "../../common/delete_button";
import { saveFile } from "../../common/files";
import { classes, counted, formatDate, formatNumber, formatSize } from "../../common/format";
import { List, useVisibleRows } from "../../common/list";
import { Loaded, useLoad } from "../../common/load";
import { navigate } from "../../common/router";
import { Page } from "../../common/shell";
import { api } from "../api";
import { pickUsers } from "../forms/user_picker";

/** Whose logs: the server's, or an account's. */
interface Source {
    title: string;
    name: "serverlogs" | "accountlogs";
    owner: Fields;
    actions?: ComponentChildren;
}

export function ServerLogs({ query }: { query: URLSearchParams }) {
    return <Logs source={{ title: "Server logs", name: "serverlogs", owner: {} }} file={query.get("file")} />;
}

export function AccountLogs({ query }: { query: URLSearchParams }) {
    const [user, domain] = [query.get("user"), query.get("domain")];
    async function choose() {
        const [user, domain] = (await pickUsers({ one: true }))?.[0]?.split("@") ?? [];
        if (user) navigate(withQuery("/account-logs", { user, domain }));
    }
    if (!user || !domain)
        return (
            <Page title="Account logs">
                <Empty
                    icon="fileText"
                    title="Whose logs?"
                    text="Each account has a log of its logins and of the email that reached it."
                >
                    <Button label="Choose a user" look="primary" onClick={() => void choose()} />
                </Empty>
            </Page>
        );
    const actions = <Button label="Another user" icon="user" onClick={() => void choose()} />;
    return (
        <Logs
            source={{ title: `Logs of ${user}@${domain}`, name: "accountlogs", owner: { user, domain }, actions }}
            file={query.get("file")}
        />
    );
}

const Logs = ({ source, file }: { source: Source; file: string | null }) =>
    file ? <Log {...source} file={file} /> : <LogFiles {...source} />;

function LogFiles({ title, name, owner, actions }: Source) {
    const load = useLoad(() => api.get<{ files: { name: string; unixTime: number; sizeKB: number }[] }>(name, owner));
    async function remove(names: string[]) {
        const { failedCount } = await api.post<{ failedCount: number }>(`${name}delete`, {
            ...owner,
            filenames: names.join(),
        });
        if (failedCount > 0) throw new Problem(`${counted(failedCount, "log")} could not be deleted.`);
    }
    return (
        <Page title={title} actions={actions}>
            <Loaded load={load}>
                {({ files }) => (
                    <List
                        label="Logs"
                        rows={files}
                        keyOf={(file) => file.name}
                        textOf={(file) => file.name}
                        onOpen={(file) => navigate(withQuery(location.pathname, { ...owner, file: file.name }))}
                        columns={[
                            { title: "Name", cell: (file) => file.name },
                            {
                                title: "Last written",
                                cell: (file) => formatDate(file.unixTime),
                                width: "230px",
                                minor: true,
                            },
                            {
                                title: "Size",
                                cell: (file) => formatSize(file.sizeKB * 1024),
                                width: "100px",
                                right: true,
                            },
                        ]}
                        actions={(selected) => {
                            const names = selected.map((file) => file.name);
                            return (
                                <DeleteButton
                                    noun="log"
                                    names={names}
                                    remove={() => remove(names)}
                                    reload={load.reload}
                                />
                            );
                        }}
                        empty={
                            <Empty
                                icon="fileText"
                                title="No logs"
                                text="Nothing has been logged yet, or logging is switched off."
                            />
                        }
                    />
                )}
            </Loaded>
        </Page>
    );
}

function Log({ title, name, owner, file }: Source & { file: string }) {
    const load = useLoad(() => api.get<{ content: string }>(`${name}/content`, { ...owner, filename: file }));
    const actions = (
        <>
            <Button label="Refresh" icon="refresh" onClick={load.reload} />
            <Button
                label="Download"
                icon="download"
                disabled={!load.data}
                onClick={() => saveFile(new Blob([load.data!.content]), file)}
            />
        </>
    );
    return (
        <Page title={file} above={[withQuery(location.pathname, owner), title]} actions={actions}>
            <Loaded load={load}>{({ content }) => <LogText content={content} />}</Loaded>
        </Page>
    );
}

const lineHeight = 22; // as in tools.css
const isFailure = (line: string) => /\b(Error|Failed|Failure): /.test(line.slice(0, 120));

function LogText({ content }: { content: string }) {
    const [filter, setFilter] = useState("");
    const [onlyFailures, setOnlyFailures] = useState(false);
    const all = useMemo(() => content.split(/\r?\n/).filter(Boolean), [content]);
    const lines = useMemo(() => {
        const wanted = new RegExp(filter.trim().replace(/[^\w\s]/g, "\\$&"), "i");
        return all.filter((line) => wanted.test(line) && (!onlyFailures || isFailure(line)));
    }, [all, filter, onlyFailures]);
    const { scroller, first, end, before, after } = useVisibleRows(lines.length, lineHeight);
    useLayoutEffect(() => scroller.current!.scrollTo({ top: lines.length * lineHeight }), [lines]); // the newest
    return (
        <div class="log">
            <div class="list-tools">
                <SearchBox label="Filter lines" value={filter} onInput={setFilter} />
                <Button
                    label="Failures only"
                    icon="warning"
                    look="quiet"
                    pressed={onlyFailures}
                    onClick={() => setOnlyFailures(!onlyFailures)}
                />
                <span class="list-count" role="status">
                    {lines.length < all.length && `${formatNumber(lines.length)} of `}
                    {counted(all.length, "line")}
                </span>
            </div>
            <div class="log-lines code" ref={scroller} tabIndex={0} role="group" aria-label="Lines of the log">
                <div style={{ paddingTop: before, paddingBottom: after }}>
                    {lines.slice(first, end).map((line, at) => (
                        <div key={first + at} class={classes(isFailure(line) && "failure")}>
                            {line}
                        </div>
                    ))}
                </div>
                {lines.length === 0 && <p class="hint">{all.length ? "No line matches." : "This log is empty."}</p>}
            </div>
        </div>
    );
}
