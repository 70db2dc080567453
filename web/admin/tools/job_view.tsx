import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { Button } from "../../common/controls";
import { Dialog, confirm, openDialog } from "../../common/dialog";
import { counted, formatNumber, formatSize } from "../../common/format";
import { Icon } from "../../common/icons";
import { useStore } from "../../common/store";
import { type Job, type Slot, hasFailed, isFatal, slots, titleOf } from "./jobs";

export const backupSections: Record<string, string> = {
    config: "Settings",
    accounts: "Accounts",
    mails: "Emails",
    templates: "WebMail templates",
    certs: "Certificates",
    dkim: "DKIM keys",
    ldap: "LDAP databases",
    logs: "Logs",
    outmail: "Outgoing queue",
    bayes: "Bayesian database",
};

/** More would make the page slow, and nobody reads them. */
const mostShown = 500;

interface JobViewProps {
    slot: Slot;
    /** The slot's job is shown if its kind is one of these. */
    kinds?: string[];
    /** What can be done with the job once it has ended. */
    children?: (job: Job) => ComponentChildren;
}

function describeState(job: Job): string {
    const { running, stopped, action, failures } = job;
    if (stopped) return "Stopped.";
    if (running) return action || "Starting…";
    if (hasFailed(job) || (failures && job.progress?.convertedOk === 0)) return "Failed.";
    const ended = action || "Completed.";
    return failures && !ended.includes("found") ? `${ended} ${counted(failures.length, "problem")} found.` : ended;
}

/** Look-ups report no failures: what went wrong is in their words. */
const tellsOfTrouble = ({ action = "", lines = [] }: Job) =>
    [action, ...lines].some((line) => /Did Not Match|Failure\.|Unable to /.test(line));

const toneOf = (job: Job) =>
    job.running ? "info" : job.failures ? "danger" : job.stopped || tellsOfTrouble(job) ? "warning" : "success";

function JobMark({ job }: { job: Job }) {
    return job.running ? <span class="spinner" /> : <Icon name={toneOf(job) === "success" ? "check" : "warning"} />;
}

async function stop(slot: Slot) {
    const text = "What it has changed so far stays, and the rest is not done.";
    const halfDone = /restore|transfer/.test(slot.value.kind ?? "");
    if (
        !halfDone ||
        (await confirm({ title: "Stop half way?", text, action: "Stop", cancel: "Let it run", danger: true }))
    )
        await slot.stop();
}

/** Any job: how far it is, and its lines and failures as they come. */
export function JobView({ slot, kinds, children }: JobViewProps) {
    const job = useStore(slot);
    const element = useRef<HTMLElement>(null);
    useLayoutEffect(
        () => element.current?.querySelector("header")!.scrollIntoView({ block: "nearest" }),
        [job.kind, job.running],
    );
    const isShown = !!job.kind && (kinds?.includes(job.kind) ?? true);
    useLayoutEffect(() => {
        if (isShown && job.unseen) slot.value = { ...job, unseen: false };
    }, [job]);
    if (!isShown) return null;
    const { running, progress, summary, failures } = job;
    const lines = job.kind === "cleanup-scan" ? [] : (job.lines ?? []).filter((line) => line !== job.action);

    return (
        <section ref={element} class="job" aria-label={titleOf(job)}>
            <header>
                <span class={`job-icon ${toneOf(job)}`}>
                    <JobMark job={job} />
                </span>
                <div class="grow">
                    <strong>{titleOf(job)}</strong>
                    <p class="hint" role="status">
                        {describeState(job)}
                    </p>
                </div>
                {running ? (
                    <Button label="Stop" icon="stop" onClick={() => stop(slot)} />
                ) : (
                    <div class="row">{children?.(job)}</div>
                )}
            </header>
            {progress && (running || progress.total > 0) && (
                <label class="job-progress">
                    <progress value={progress.processed} max={progress.total || 1} />
                    {formatNumber(progress.convertedOk)} of {counted(progress.total, "user")} converted
                    {progress.convertedFail > 0 && `, ${formatNumber(progress.convertedFail)} failed`}
                </label>
            )}
            {summary && !hasFailed(job) && (
                <table>
                    <thead>
                        <tr>
                            <th>Content</th>
                            <th>Files</th>
                            <th>Size</th>
                        </tr>
                    </thead>
                    <tbody>
                        {summary.map(({ subset, files, sizeKB }) => (
                            <tr class={subset === "total" ? "total" : undefined}>
                                <td>{backupSections[subset] ?? "In all"}</td>
                                <td>{formatNumber(files)}</td>
                                <td>{files ? formatSize(sizeKB * 1024) : "–"}</td>
                            </tr>
                        ))}
                    </tbody>
                </table>
            )}
            {failures && (
                <ul class="job-failures">
                    {failures.slice(0, mostShown).map((failure) => (
                        <li>
                            {!isFatal(failure) && <strong>{failure.system}</strong>}
                            <p>{failure.message}</p>
                            {failure.solution && <p class="hint">{failure.solution}</p>}
                        </li>
                    ))}
                    {failures.length > mostShown && <li>And {formatNumber(failures.length - mostShown)} more.</li>}
                </ul>
            )}
            {lines.length > 0 && <pre>{lines.join("\n").trim()}</pre>}
        </section>
    );
}

/** The job goes on when the dialog is closed. */
export function showJob(slot: Slot, offer?: (job: Job, close: () => void) => ComponentChildren) {
    openDialog((close) => (
        <Dialog
            title="Progress and results"
            wide
            onCancel={close}
            onSubmit={close}
            buttons={<Button label="Close" submit autofocus />}
        >
            <JobView slot={slot}>{(job) => offer?.(job, close)}</JobView>
        </Dialog>
    ));
}

export async function runInDialog(slot: Slot, name: string, values?: object, offer?: Parameters<typeof showJob>[1]) {
    if (await slot.start(name, values)) showJob(slot, offer);
}

/** Keeps jobs in sight on every page, until their end has been seen. */
export function RunningJobs() {
    return (
        <>
            {slots.map((slot) => (
                <RunningJob slot={slot} />
            ))}
        </>
    );
}

function RunningJob({ slot }: { slot: Slot }) {
    const job = useStore(slot);
    if (!job.running && !job.unseen) return null;
    return (
        <button type="button" class={`nav-link running-job ${toneOf(job)}`} onClick={() => showJob(slot)}>
            <JobMark job={job} />
            <span class="nav-label">
                {job.running ? "Running" : "Ended"}: {titleOf(job)}
            </span>
        </button>
    );
}
