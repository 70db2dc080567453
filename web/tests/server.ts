import { type ChildProcessWithoutNullStreams, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import path from "node:path";
import readline from "node:readline";

/** The folder "web" of the sources; the build puts it in. */
declare const WEB_FOLDER: string;

/** The upper bound of every wait, in milliseconds. */
export const limit = 60_000;

export interface Setup {
    /** Those to switch on beside SMTP, POP3 and IMAP4, by the name of their settings file. */
    services: string[];
    /** Names and passwords in example.org. */
    mailboxes?: Record<string, string>;
    /** By file: "smtp" for "smtp.ini". An object is a section, a list repeats its section. */
    settings?: Record<string, object>;
    /** Whole files of the folder "config", such as "accounts/groups.ini". */
    files?: Record<string, object>;
}

/** The real server in a folder of its own, on free loopback ports. A test program's first argument says where it is. */
export class Server {
    folder = "";
    ports: Record<string, number> = {};
    private readonly process: ChildProcessWithoutNullStreams;
    private readonly lines: AsyncIterator<string>;
    private readonly ended: Promise<unknown[]>;

    private constructor(private readonly setup: Setup) {
        const python = fs.existsSync("/usr/bin/python3") ? "/usr/bin/python3" : "python3";
        const [programs, pages] = [process.argv[2]!, path.join(__dirname, "../pages")];
        this.process = spawn(python, [
            "-B",
            path.join(WEB_FOLDER, "tests/serve.py"),
            programs,
            pages,
            JSON.stringify(setup),
        ]);
        this.process.stderr.pipe(process.stderr);
        this.lines = readline.createInterface(this.process.stdout)[Symbol.asyncIterator]();
        this.ended = once(this.process, "close");
    }

    static async start(setup: Setup): Promise<Server> {
        const server = new Server(setup);
        await server.started();
        return server;
    }

    /** Ends every session. */
    async restart() {
        this.process.stdin.write("restart\n");
        await this.started();
    }

    async stop() {
        this.process.stdin.end();
        const [code] = await this.ended;
        if (code !== 0) throw new Error("The server did not end well.");
    }

    url(service: string): string {
        return `http://127.0.0.1:${this.ports[service]}`;
    }

    /** Hands a whole message to SMTP. */
    async deliver(to: string, message: string, from = "sender@example.net") {
        const options = ["--mail-from", from, "--mail-rcpt", to, "--upload-file", "-"];
        await curl([`smtp://127.0.0.1:${this.ports.smtp}/example.net`, ...options], message.replace(/\r?\n/g, "\r\n"));
    }

    /** The messages of a folder as IMAP4 has them, oldest first. Reading marks them as read. */
    async messages(user: string, folder = "INBOX", password?: string): Promise<string[]> {
        const messages = [];
        for (const uid of await this.uids(user, folder, password)) {
            messages.push(await this.askImap(user, password, `${encodeURIComponent(folder)};UID=${uid}`));
        }
        return messages;
    }

    async count(user: string, folder = "INBOX", password?: string): Promise<number> {
        return (await this.uids(user, folder, password)).length;
    }

    private async uids(user: string, folder: string, password?: string): Promise<string[]> {
        return (
            (await this.askImap(user, password, encodeURIComponent(folder), "--request", "UID SEARCH ALL")).match(
                /\d+/g,
            ) ?? []
        );
    }

    private askImap(user: string, password = this.setup.mailboxes?.[user], path: string, ...options: string[]) {
        const login = `${user.includes("@") ? user : `${user}@example.org`}:${password}`;
        return curl([`imap://127.0.0.1:${this.ports.imap4}/${path}`, "--user", login, ...options]);
    }

    private async started() {
        const { done, value } = await this.lines.next();
        if (done) throw new Error("The server did not start.");
        Object.assign(this, JSON.parse(value));
    }
}

export function curl(options: string[], input = ""): Promise<string> {
    return new Promise((resolve, reject) => {
        const all = ["--silent", "--show-error", "--noproxy", "*", "--max-time", String(limit / 1000), ...options];
        const child = execFile("curl", all, { maxBuffer: 1 << 26 }, (error, output) =>
            error ? reject(error) : resolve(output),
        );
        child.stdin!.on("error", () => {}).end(input); // it may end without reading
    });
}

/** Answers the first true value of the condition. */
export async function waitUntil<T>(what: string, condition: () => T | Promise<T>): Promise<NonNullable<T>> {
    for (const end = Date.now() + limit; Date.now() < end;) {
        const value = await condition();
        if (value) return value;
        await new Promise((resolve) => setTimeout(resolve, 50));
    }
    throw new Error(`Waited in vain for ${what}.`);
}
