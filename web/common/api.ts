import { tabStorage } from "./storage";
import { Store } from "./store";

/** Fields of a query or form. Switches go as "true" and "false"; an undefined field is left out. */
export type Fields = Record<string, string | number | boolean | undefined>;

/** For each error key of the server its sentence, and the keys of the form fields that it may concern. */
export type ErrorTable = Record<string, string | [sentence: string, ...fields: string[]]>;

/**
 * A failure in words for the person. A form shows it at the first of `fields` that it has. `key` is the server's, and
 * `data` what it says besides.
 */
export class Problem extends Error {
    constructor(
        sentence: string,
        readonly fields: string[] = [],
        readonly key?: string,
        readonly data: Record<string, unknown> = {},
    ) {
        super(sentence);
    }
}

export function sentenceOf(error: unknown): string {
    if (error instanceof Problem) return error.message;
    console.error(error);
    return "Something went wrong. Reload the page and try again.";
}

export const isAbort = (error: unknown) => error instanceof DOMException && error.name === "AbortError";

/** What a login answers. */
export interface Session {
    id: string;
    user: string;
    emailAddress?: string;
}

interface Watching {
    /** Gets the share that is sent, from 0 to 1. */
    onProgress?: (share: number) => void;
    signal?: AbortSignal;
}

export interface UploadOptions extends Watching {
    query?: Fields;
}

export interface TurnOptions {
    /** Drops the work if its turn has not come yet. */
    signal?: AbortSignal;
    /** Nobody waits for it, so the page shows no wait. */
    quiet?: boolean;
}

export interface Download {
    content: Promise<Blob>;
}

interface Envelope {
    data: unknown;
    errors?: string[] | null;
    invalidSessionId?: string;
}

class SessionEnded extends Error {}

/** In place of a missing file comes an envelope, and only envelopes have their type in quotes. */
const isEnvelope = (request: XMLHttpRequest) => !!request.getResponseHeader("Content-Type")?.startsWith('"');

const unreachable = () => new Problem("The server does not answer. Check your connection and try again.");

/** After so many milliseconds without a byte nobody waits any longer, or all else would wait too. */
export const patience = 30_000;
/** Where the server itself works for minutes and says nothing meanwhile. */
const longPatience = 20 * patience;

/** Larger ones of a user may have to wait for each other, and the server says nothing meanwhile. */
const smallUpload = 100_000;

/** Sends a request that is open. Ends with the head of the answer; `content` ends with the last byte. */
async function exchange(
    request: XMLHttpRequest,
    limit: number,
    body?: string | FormData,
    { onProgress, signal }: Watching = {},
): Promise<{ content: Promise<unknown> }> {
    let silence = 0;
    let onHead = () => {};
    const head = new Promise<void>((resolve) => (onHead = resolve));
    const content = new Promise((resolve, reject) => {
        const heard = () => {
            clearTimeout(silence);
            silence = window.setTimeout(() => {
                reject(unreachable());
                request.abort();
            }, limit);
        };
        request.onreadystatechange = () => {
            heard();
            if (request.readyState === XMLHttpRequest.HEADERS_RECEIVED) onHead();
        };
        request.onprogress = heard;
        if (body !== undefined)
            request.upload.onprogress = (event) => {
                heard();
                onProgress?.(event.loaded / (event.total || 1));
            };
        request.onload = () => resolve(request.response);
        request.onerror = () =>
            reject(
                body instanceof FormData
                    ? new Problem("The file did not get through. It may be too large, or the connection was lost.")
                    : unreachable(),
            );
        request.onabort = () => reject(new DOMException("", "AbortError"));
        signal?.addEventListener("abort", () => request.abort());
        heard();
        request.send(body);
    }).finally(() => clearTimeout(silence));
    await Promise.race([head, content]);
    return { content };
}

/** Takes turns with other tabs of the session where the browser offers locks (HTTPS). */
async function alone<T>(name: string, work: () => Promise<T>): Promise<T> {
    let result: Promise<T> | undefined;
    const begin = () => (result ??= work());
    try {
        await navigator.locks?.request(name, begin);
    } catch {
        // Of the work itself, or the browser denies locks as it does storage.
    }
    return begin();
}

export function encodeFields(fields: Fields): string {
    return Object.entries(fields)
        .filter(([, value]) => value !== undefined)
        .map(([key, value]) => new URLSearchParams({ [key]: String(value) }).toString().replaceAll("+", "%20"))
        .join("&");
}

export function withQuery(path: string, query: Fields = {}): string {
    const text = encodeFields(query);
    return text ? `${path}?${text}` : path;
}

/** Requests in one session, or in none. Each throws a `Problem` when it is refused. */
export class Calls {
    constructor(
        private readonly api: Api,
        readonly sessionId?: string,
    ) {}

    async get<T>(name: string, query?: Fields, options?: Watching): Promise<T> {
        const data = await this.ask(name, query, undefined, options);
        if (data === null) throw new Problem("The server did not send what was asked for.");
        return data as T;
    }

    async post<T = null>(name: string, fields: Fields = {}, query?: Fields): Promise<T> {
        return (await this.ask(name, query, encodeFields(fields))) as T;
    }

    /** `files` are the parts of the form by name. */
    async upload<T = null>(name: string, files: Record<string, File>, options: UploadOptions = {}): Promise<T> {
        options.signal?.throwIfAborted();
        const form = new FormData();
        for (const [part, file] of Object.entries(files)) form.append(part, file);
        const send = () => this.ask(name, options.query, form, options) as Promise<T>;
        const isSmall = Object.values(files).every(({ size }) => size < smallUpload);
        return isSmall ? send() : this.api.afterLargeUploads(this, send, options.signal);
    }

    /** The content of a download. */
    async file(name: string, query?: Fields): Promise<Blob> {
        return (await this.download(name, query)).content;
    }

    /** Ends as soon as the content begins to arrive, so that a large file holds up no other work. */
    async download(name: string, query?: Fields): Promise<Download> {
        const request = this.open(name, query);
        request.responseType = "blob";
        const { content } = (await this.send(request, name, query)) as { content: Promise<Blob> };
        if (!isEnvelope(request)) return { content };
        this.unwrap(await (await content).text());
        throw new Problem("The file is no longer there.");
    }

    private async ask(name: string, query?: Fields, body?: string | FormData, options?: Watching): Promise<unknown> {
        const request = this.open(name, query, body);
        return this.unwrap((await (await this.send(request, name, query, body, options)).content) as string);
    }

    private open(name: string, query?: Fields, body?: string | FormData): XMLHttpRequest {
        const request = new XMLHttpRequest(); // fetch does not tell how far a form has got
        request.open(body === undefined ? "GET" : "POST", this.api.address(name, query));
        if (this.sessionId) request.setRequestHeader("Authorization", this.sessionId);
        if (typeof body === "string") request.setRequestHeader("Content-Type", "application/x-www-form-urlencoded");
        return request;
    }

    private async send(
        request: XMLHttpRequest,
        name: string,
        query: Fields = {},
        body?: string | FormData,
        options?: Watching,
    ) {
        const limit = this.api.isLongWork(name, body !== undefined, query) ? longPatience : patience;
        const reply = await exchange(request, limit, body, options);
        if (request.status >= 200 && request.status < 300) return reply;
        throw new Problem(
            request.status === 413
                ? "A proxy in front of the server lets nothing through that is so large. Ask your administrator to raise its limit."
                : "The server refused the request.",
        );
    }

    private unwrap(text: string): unknown {
        let envelope: Envelope;
        try {
            envelope = JSON.parse(text);
        } catch {
            throw unreachable();
        }
        if (envelope.invalidSessionId) throw new SessionEnded();
        const key = envelope.errors?.[0];
        if (key !== undefined) throw this.api.problemOf(key, envelope.data);
        return envelope.data ?? null;
    }
}

/**
 * The server's API and this tab's session in it.
 *
 * Work takes turns, so that it happens in the order in which somebody asks for it. Other tabs work in the same session
 * meanwhile, so each request says what it is about. When the session has ended, work waits for the next login and then
 * starts over.
 */
export class Api {
    /** Empty for the page's own. */
    origin = "";
    readonly session: Store<Session | undefined>;
    /** Nobody has been logged in here yet. */
    readonly isNewTab: boolean;
    /** How many pieces of work somebody waits for. */
    readonly waits = new Store(0);
    /** Requests without a session. */
    readonly visitor = new Calls(this);
    onLogOut?: (session: Session) => void;
    private lastTurn: Promise<unknown> = Promise.resolve();
    private lastUpload: Promise<unknown> = Promise.resolve();
    private lastLargeUpload: Promise<unknown> = Promise.resolve();

    constructor(
        private readonly storageKey: string,
        private readonly errors: ErrorTable,
        /** Whether the server may work on it for minutes before it answers. */
        readonly isLongWork: (name: string, isPost: boolean, query: Fields) => boolean,
    ) {
        this.isNewTab = tabStorage.getItem(storageKey) === null;
        const stored = (): Session | undefined => JSON.parse(tabStorage.getItem(storageKey) ?? "null") ?? undefined;
        this.session = new Store(stored());
        // The back button may bring a page back as it was, with the mail of somebody who has logged out since.
        addEventListener("pageshow", () => stored()?.id !== this.session.value?.id && location.reload());
    }

    /** Makes the session that a login answered the current one. */
    begin(session: Session) {
        tabStorage.setItem(this.storageKey, JSON.stringify(session));
        this.session.value = session;
    }

    /** What the page does goes on after the next login. */
    end() {
        tabStorage.setItem(this.storageKey, "null");
        this.session.value = undefined;
    }

    /** Ends the session and starts the page anew, so that nothing of it stays in memory. */
    async logOut() {
        const session = this.session.value;
        tabStorage.setItem(this.storageKey, "null");
        document.body.hidden = true; // however long the server takes
        if (session) {
            this.onLogOut?.(session);
            await this.endOnServer(session);
        }
        location.assign("/");
    }

    async endOnServer({ id }: Session) {
        await new Calls(this, id).post("logout").catch(() => {});
    }

    get<T>(name: string, query?: Fields, options?: TurnOptions): Promise<T> {
        return this.inTurn((calls) => calls.get<T>(name, query), options);
    }

    post<T = null>(name: string, fields?: Fields, query?: Fields): Promise<T> {
        return this.inTurn((calls) => calls.post<T>(name, fields, query));
    }

    /** Waits for other uploads alone, so that the page stays usable meanwhile. */
    upload<T = null>(name: string, files: Record<string, File>, options?: UploadOptions): Promise<T> {
        const upload = this.lastUpload.then(() => this.inSession((calls) => calls.upload<T>(name, files, options)));
        this.lastUpload = upload.catch(() => {});
        return upload;
    }

    /** Those that belong to a turn do not wait for the ones above, but the server takes no two large files at once. */
    afterLargeUploads<T>({ sessionId }: Calls, send: () => Promise<T>, signal?: AbortSignal): Promise<T> {
        const upload = this.lastLargeUpload.then(() =>
            alone(`${sessionId} uploads`, async () => {
                signal?.throwIfAborted();
                return send();
            }),
        );
        this.lastLargeUpload = upload.catch(() => {});
        return upload;
    }

    /** Runs requests that belong together with no other of this page between them. `work` uses only the calls that it is given. */
    inTurn<T>(work: (calls: Calls) => Promise<T>, { signal, quiet }: TurnOptions = {}): Promise<T> {
        const weight = quiet ? 0 : 1;
        this.waits.value += weight;
        const turn = this.lastTurn
            .then(() => {
                signal?.throwIfAborted();
                return this.inSession(work);
            })
            .finally(() => (this.waits.value -= weight));
        this.lastTurn = turn.catch(() => {});
        return turn;
    }

    address(name: string, query?: Fields): string {
        return withQuery(`${this.origin}/api/${name}`, query);
    }

    /** Whether the server makes such links. A stranger's mail can hold any others. */
    isLink(address: string): boolean {
        const { origin } = new URL(this.origin, location.href);
        return address.startsWith(origin) && /^\/\w+\?key=/.test(address.slice(origin.length));
    }

    /** The content behind a link that the server has made; nothing when that has ended. */
    async follow(link: string): Promise<Blob | undefined> {
        // Any other would learn the session, or fetch what is not for whoever wrote it.
        if (!this.isLink(link)) return undefined;
        const request = new XMLHttpRequest();
        request.open("GET", link);
        request.responseType = "blob";
        if (this.session.value) request.setRequestHeader("Authorization", this.session.value.id);
        const content = (await (await exchange(request, patience)).content) as Blob;
        return request.status === 200 && !isEnvelope(request) ? content : undefined;
    }

    /** What a sentence has in braces is a member of the reply's data, which can name the field too. */
    problemOf(key: string, data?: unknown): Problem {
        const entry = this.errors[key] ?? "The server could not do that. Try again later.";
        const [sentence, ...fields] = typeof entry === "string" ? [entry] : entry;
        const values = (data ?? {}) as Record<string, unknown>;
        return new Problem(
            sentence.replace(/{(\w+)}/g, (_, name: string) => String(values[name] ?? "")),
            typeof values.field === "string" ? [values.field, ...fields] : fields,
            key,
            values,
        );
    }

    private async inSession<T>(work: (calls: Calls) => Promise<T>): Promise<T> {
        for (;;) {
            const session = this.session.value ?? (await this.nextLogin());
            try {
                return await work(new Calls(this, session.id));
            } catch (error) {
                if (!(error instanceof SessionEnded)) throw error;
                if (this.session.value !== session) continue;
                this.end();
            }
        }
    }

    private nextLogin(): Promise<Session> {
        return new Promise((resolve) => {
            const stop = this.session.listen(() => {
                if (!this.session.value) return;
                stop();
                resolve(this.session.value);
            });
        });
    }
}
