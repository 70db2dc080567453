import { confirm } from "../../common/dialog";
import { Store } from "../../common/store";
import { api, asFields, keptStore } from "../api";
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
    /** It ended while no view showed it. */
    unseen?: boolean;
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
/** A failure of the whole, and not of one of its parts. */
export const isFatal = ({ system }: Failure) => system === "All";
export const hasFailed = (job: Job) => !!job.failures?.some(isFatal);
export const wentWell = (job: Job) => job.done && !job.stopped && !job.failures;

/** These leave settings on the disk that the server does not work with yet. */
export const replacesSettings = ({ kind }: Job) => kind === "backup-restore" || kind === "ovx-transfer";
/** It came no further than its first look, and changed nothing. */
const wasRefused = (job: Job) => hasFailed(job) && !job.stopped && job.action === "Initialising...";
/** The slot in which such a job was started. It may end while the page is reloaded. */
const replacing = keptStore("replacing", "");

/** One of the two places in which a session can have a job. */
export class Slot extends Store<Job> {
    constructor(private readonly path: string) {
        super({ running: false, done: false });
    }

    private take(job: Job) {
        if (!job.running && replacing.value === this.path) {
            replacing.value = "";
            settingsWait.value ||= !wasRefused(job);
        }
        this.value = { ...job, unseen: !job.running && (this.value.running || this.value.unseen) };
    }

    private takeAsStopped() {
        this.take({ ...this.value, running: false, stopped: true });
    }

    async refresh() {
        const job = await api.get<Job>(`${this.path}/status`, {}, { quiet: true });
        if (job.kind) this.take(job);
        else if (this.value.running) this.takeAsStopped();
        // A job that ended by itself is forgotten only with its session, and its files with it.
        else if (!this.value.stopped) this.take(job);
    }

    /** A start ends the job that runs here, so it asks first. Answers whether it started. */
    async start(name: string, values: object = {}): Promise<boolean> {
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
        const job = await api.post<Job>(name, asFields(values));
        if (replacesSettings(job)) replacing.value = this.path;
        this.take(job);
        return true;
    }

    async stop() {
        await api.post(`${this.path}/stop`);
        this.takeAsStopped();
    }
}

export const tests = new Slot("outmailtest");
/** All tools share it, under whichever of their paths it is asked for. */
export const tools = new Slot("backupexport");
export const slots = [tests, tools];

export const findJobs = () => Promise.all(slots.map((slot) => slot.refresh()));
export const followJobs = () => Promise.all(slots.filter(({ value }) => value.running).map((slot) => slot.refresh()));

// A new session knows nothing of the last one's jobs.
api.session.listen(() => api.session.value && slots.some(({ value }) => value.kind) && findJobs().catch(() => {}));
