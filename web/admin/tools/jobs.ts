import { confirm } from "../../common/dialog";
import { Store } from "../../common/store";
import { type Values, api, asFields } from "../api";
import { settingsWait } from "../status/server_state";

export interface Failure {
    system: string;
    message: string;
    solution: string;
    removable?: boolean;
}

export interface Job {
    running: boolean;
    done: boolean;
    /** The server forgets a job that is stopped; the page keeps what it last saw of it. */
    stopped?: boolean;
    kind?: string;
    action?: string;
    lines?: string[];
    failures?: Failure[];
    summary?: { subset: string; sizeKB: number; files: number }[];
    progress?: { total: number; processed: number; convertedOk: number; convertedFail: number };
}

const titles: Record<string, string> = {
    route: "Route test",
    dns: "DNS test",
    "dkim-txt": "DNS record test",
    retrievals: "Retrieval test",
    mailinglist: "Mailing list test",
    lookup: "Look-up",
    diagnostics: "Diagnostics",
    "bayes-autolearn": "Learning from users",
    "bayes-addspam": "Learning spam",
    "bayes-addnonspam": "Learning good email",
    "backup-estimate": "Size estimate",
    "backup-export": "Backup",
    "backup-read": "Reading the archive",
    "backup-restore": "Restore",
    "cleanup-scan": "Search for unused files",
    "cleanup-delete": "Cleanup",
    "ovx-transfer": "Transfer from an installation",
    "odbc-transfer": "ODBC transfer",
};
export const titleOf = ({ kind = "" }: Job) => titles[kind] ?? "Job";
export const wentWell = (job: Job) => job.done && !job.stopped && !job.failures;

/** One of the two places in which a session can have a job. */
export class Slot extends Store<Job> {
    constructor(private readonly path: string) {
        super({ running: false, done: false });
    }

    async refresh() {
        const job = await api.get<Job>(`${this.path}/status`, {}, { quiet: true });
        // These leave settings on the disk that the server does not work with yet.
        if (this.value.running && job.done && ["backup-restore", "ovx-transfer"].includes(job.kind ?? ""))
            settingsWait.value = true;
        if (job.kind) this.value = job;
        else if (this.value.running) this.value = { ...this.value, running: false, stopped: true };
    }

    /** A start ends the job that runs here, so it asks first. Answers whether it started. */
    async start(name: string, values: Values = {}): Promise<boolean> {
        await this.refresh();
        const text = `“${titleOf(this.value)}” is still running, and only one such job can run at a time.`;
        const question = {
            title: "Stop the running job?",
            text,
            action: "Stop it and start",
            cancel: "Let it run",
            danger: true,
        };
        if (this.value.running && !(await confirm(question))) return false;
        this.value = await api.post<Job>(name, asFields(values));
        return true;
    }

    async stop() {
        await api.post(`${this.path}/stop`);
        this.value = { ...this.value, running: false, stopped: true };
    }
}

export const tests = new Slot("outmailtest");
/** All tools share it, under whichever of their paths it is asked for. */
export const tools = new Slot("backupexport");
export const slots = [tests, tools];

export const findJobs = () => Promise.all(slots.map((slot) => slot.refresh()));
export const followJobs = () => Promise.all(slots.filter(({ value }) => value.running).map((slot) => slot.refresh()));
