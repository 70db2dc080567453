import { Problem } from "../../common/api";
import { Button } from "../../common/controls";
import { confirm } from "../../common/dialog";
import { saveFrom } from "../../common/files";
import { formatSize } from "../../common/format";
import { choice, file } from "../../common/kinds";
import { Page } from "../../common/shell";
import { useStore } from "../../common/store";
import { api, keptStore, temporary } from "../api";
import { path, ticks } from "../forms/kinds";
import { field, is, needed, rows, when } from "../forms/rows";
import { progressRow, uploadFile } from "../forms/upload";
import { JobView, backupSections } from "./job_view";
import { type Job, hasFailed, tools, wentWell } from "./jobs";
import { ToolForm } from "./tool_form";

/** The archives that the last jobs were about; their status does not tell. */
const [written, opened] = [keptStore("backupWritten", ""), keptStore("backupOpened", "")];

const archiveName = () => `backup-${new Date().toLocaleString("sv").replace(" ", "-").replaceAll(":", "")}.ovx`;
const nameIn = (path: string) => path.split(/[\\/]/).at(-1)!;

interface Target {
    sections: string[];
    /** On the server. */
    kept: boolean;
    path: string;
}

const backupTable = rows<Target>(
    needed(
        field(
            "sections",
            "What to back up",
            ticks(() => Object.entries(backupSections)),
            "A restore sends again what the outgoing queue held.",
        ),
    ),
    field(
        "kept",
        "Where to",
        choice([
            [false, "This computer, as a download"],
            [true, "A file on the server"],
        ]),
    ),
    when("kept", needed(field("path", "Archive", path({ newFile: archiveName }), "A file of that name is replaced."))),
);

const usualSections = Object.keys(backupSections).filter((name) => name !== "outmail");

const flagsOf = (sections: string[]) => Object.fromEntries(sections.map((name) => [name, true]));

async function backUp({ sections, kept, path }: Target) {
    const target = kept ? path : temporary(archiveName());
    if (await tools.start("backupexport/start", { ...flagsOf(sections), path: target })) written.value = target;
}

export function Backup() {
    const path = useStore(written);
    return (
        <Page title="Backup">
            <div class="tool">
                <section class="card">
                    <h2>Make an archive</h2>
                    <p class="hint">
                        One archive holds settings, accounts and email. The server goes on working meanwhile. Keep the
                        archive safe: passwords and keys are in it.
                    </p>
                    <ToolForm
                        table={backupTable}
                        initial={{ sections: usualSections, kept: false, path: "" }}
                        action="Back up"
                        run={backUp}
                    >
                        {({ values }) => (
                            <Button
                                label="Estimate size"
                                onClick={() => tools.start("backupexport/estimate", flagsOf(values.sections))}
                            />
                        )}
                    </ToolForm>
                </section>
                <JobView slot={tools} kinds={["backup-estimate", "backup-export"]}>
                    {(job) =>
                        job.kind === "backup-export" &&
                        !job.stopped &&
                        !hasFailed(job) &&
                        path && (
                            <Button
                                label="Download"
                                icon="download"
                                look={wentWell(job) ? "primary" : undefined}
                                onClick={async () =>
                                    saveFrom(
                                        (await api.get<{ link: string }>("backupexport/link", { path })).link,
                                        nameIn(path),
                                    )
                                }
                            />
                        )
                    }
                </JobView>
            </div>
        </Page>
    );
}

/** Answers where the archive then lies. */
async function upload(file: File): Promise<string> {
    const { mostBytes } = await api.get<{ mostBytes: number }>("backuprestore/upload");
    if (file.size > mostBytes) throw new Problem(`The server's disk has room for ${formatSize(mostBytes)}.`, ["file"]);
    return (await uploadFile<{ path: string }>("backuprestore/upload", file)).path;
}

interface Source {
    onServer: boolean;
    file?: File;
    path: string;
}

async function read({ onServer, file, path: stored }: Source) {
    const path = onServer ? stored : await upload(file!);
    if (await tools.start("backuprestore/read", { path })) opened.value = path;
}

const restoreTable = rows<Source>(
    field(
        "onServer",
        "Where the archive is",
        choice([
            [false, "On this computer"],
            [true, "On the server"],
        ]),
    ),
    when(is("onServer", false), needed(field("file", "Archive", file(".ovx")))),
    when("onServer", needed(field("path", "Archive", path({ ending: ".ovx" })))),
    progressRow,
);

/** What people would learn too late, by what the archive holds. */
const consequences: Record<string, string> = {
    accounts: "Users who were added since can no longer log in, and all passwords are the old ones.",
    config: "The administrator’s login is the old one, too.",
    mails: "No email is deleted, and what people have deleted since is there again.",
    outmail: "Mail that waited in the outgoing queue is sent again, or reported as failed.",
};

async function restore({ summary = [] }: Job) {
    const held = new Set(summary.filter(({ files }) => files > 0).map(({ subset }) => subset));
    const text = [
        "What the archive holds takes the place of today’s settings, accounts and files.",
        ...Object.keys(consequences).map((subset) => held.has(subset) && consequences[subset]),
    ]
        .filter(Boolean)
        .join(" ");
    if (await confirm({ title: "Restore this archive?", text, action: "Restore", danger: true }))
        await tools.start("backuprestore/start", { path: opened.value });
}

export function Restore() {
    const archive = useStore(opened);
    return (
        <Page title="Restore">
            <div class="tool">
                <section class="card">
                    <h2>Restore from an archive</h2>
                    <p class="hint">Open an archive to see what it holds. Nothing changes until you choose Restore.</p>
                    <ToolForm
                        table={restoreTable}
                        initial={{ onServer: false, file: undefined, path: "" }}
                        action="Open archive"
                        run={read}
                    />
                </section>
                <JobView slot={tools} kinds={["backup-read", "backup-restore"]}>
                    {(job) =>
                        job.kind === "backup-read" &&
                        wentWell(job) &&
                        archive && <Button label="Restore…" look="primary" onClick={() => restore(job)} />
                    }
                </JobView>
            </div>
        </Page>
    );
}
