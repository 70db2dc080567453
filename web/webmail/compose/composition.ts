import { type Calls, type Fields, Problem, type UploadOptions } from "../../common/api";
import { type Address, type Attachment, api, namesField } from "../api";
import { type Part, Parts, type Source } from "./parts";

/** How writing begins: from a message, from a link, or from nothing. */
export interface Opening {
    mode?: string;
    folder?: string;
    uid?: number;
    webPictures?: string;
    mailto?: string;
    subject?: string;
}

export interface ComposeForm {
    number: number;
    sentAs: string;
    mode: string;
    from: string;
    aliases: string[] | null;
    tos: Address[] | null;
    ccs: Address[] | null;
    bccs: Address[] | null;
    subject: string;
    body: string;
    view: string;
    attachments: Attachment[] | null;
    importance: number;
    useCopyTo: boolean;
    copyToFolder: string;
    canComposeHtml: boolean;
    canEditFrom: boolean;
    canSaveDraft: boolean;
}

export interface SendReply {
    copyMissing?: boolean;
    mailboxFull?: boolean;
    /** To the question whether it was sent. */
    notSent?: boolean;
}

type Form = Fields & { body: string };

/**
 * The message being written, as far as the server holds it: its files, and what it answers or replaces.
 *
 * What belongs to it is what the page shows. The server forgets it with the session, and where no answer came nobody
 * knows what it has. So before the next request `settle` makes it hold the same again, as far as that can still be
 * had. What cannot be had, the server names when the message is to be sent or saved.
 */
export class Composition {
    readonly parts = new Parts([]);
    /** A draft, once one is saved. */
    opening: Opening;
    /** What the server holds of this. Every request names it, for other tabs write in the same session. */
    private number?: number;
    /** The session in which the server holds just what the page shows; none while that is in doubt. */
    private heldIn?: string;
    /** Under this number it is sent once, from whichever window: a draft may be open in several. */
    private sentAs?: string;
    /** What was posted to finish it, unless it was refused. Without an answer it may have arrived all the same. */
    private posted?: { name: "composesend" | "composesavedraft"; form: Fields; parts: Part[] };

    constructor(private readonly original: Opening) {
        this.opening = original;
    }

    /** Shows what it begins with. Of the parts that a draft was `saved` with, those that were removed since stay away. */
    async open(calls: Calls, saved: Part[] = []): Promise<ComposeForm> {
        const form = await this.begin(calls);
        const removed = saved.filter(({ name }) => !this.parts.value.some((part) => part.name === name));
        this.parts.value = form.attachments ?? [];
        this.parts.notePictures(form.body);
        this.heldIn = calls.sessionId;
        for (const { name } of removed) this.remove(name);
        return form;
    }

    /** Lets the server hold what it begins with, and no more of what it held of this. */
    private async begin(calls: Calls): Promise<ComposeForm> {
        const query = this.opening;
        const form = await calls.get<ComposeForm>("compose", { ...query, number: this.number });
        // For a message that is gone the server offers a blank form, without even "Re:".
        if (query.mode && query.mode !== "edit" && !form.subject) throw api.problemOf("errorUid");
        this.number = form.number;
        this.sentAs ??= form.sentAs;
        return form;
    }

    /** Answers the name that it has got. */
    attach(file: File, options: UploadOptions, isPicture = false): Promise<string> {
        // A name that needs no escaping survives every way of writing it into a link.
        return this.add(file, file.name.replace(isPicture ? /[^\w.-]/g : /["\\]/g, "_"), isPicture, options);
    }

    attachStored = (stored: string) => this.add({ stored }, stored);

    private add(source: Source, name: string, isPicture = false, options?: UploadOptions): Promise<string> {
        return this.withServer(async (calls) => {
            const added = (await this.hand(calls, source, name, options)).at(-1)!;
            this.parts.note({ ...added, source, isPicture });
            return added.name;
        });
    }

    /** The server hears of it with the next request. */
    remove(name: string) {
        this.parts.value = this.parts.value.filter((part) => part.name !== name);
        this.heldIn = undefined;
    }

    async fetch(name: string): Promise<Blob> {
        return (await this.withServer((calls) => calls.download("composeattachment", { name, number: this.number })))
            .content;
    }

    /** Makes the pictures in the text show again in a new session, unless the message may have gone already. */
    revive(): Promise<void> {
        return api.inTurn(async (calls) => void (this.mayBeSent() || (await this.settle(calls))));
    }

    /** Answers what the sender should know: that no copy could be kept. */
    send(letter: Form): Promise<SendReply | null> {
        const { folder, mode, uid } = this.original; // which is marked as answered
        return this.finish("composesend", { ...letter, mode, uid }, { folder });
    }

    /** Answers as `send` does when the message turns out to have gone already, and otherwise false. */
    async saveDraft(letter: Form): Promise<SendReply | null | false> {
        const reply = await this.finish("composesavedraft", letter);
        return isDraft(reply) ? false : reply;
    }

    private mayBeSent = () => this.posted?.name === "composesend";

    private async finish(name: "composesend" | "composesavedraft", letter: Form, query?: Fields): Promise<Reply> {
        if (this.mayBeSent()) {
            // Asked before anything is built up again: a draft that was sent is gone, with its attachments.
            const ask = (calls: Calls) =>
                calls.post<Reply>("composesend", { ...this.formOf(letter), onlyIfSent: true });
            const reply = await api.inTurn((calls) => ask(calls).catch(this.learn));
            if (!reply?.notSent) return reply;
            this.posted = undefined;
        }
        return this.withServer(async (calls) => {
            const form = this.formOf(letter);
            this.posted = { name, form, parts: this.parts.value };
            const reply = await calls.post<Reply>(name, form, query).catch(this.learn);
            if (isDraft(reply)) await this.goOnFrom(calls, reply);
            return reply;
        });
    }

    private formOf(letter: Form): Form {
        const body = this.parts.withPictures(letter.body, "").replace(/\r\n?|\n/g, "\r\n");
        const files = describe(this.parts.goingWith(letter.body));
        this.sentAs ??= String(this.number);
        return { ...letter, body, files, number: this.number, sentAs: this.sentAs };
    }

    /** From a failed try to finish it. */
    private readonly learn = (error: unknown): never => {
        if (isRefusal(error)) this.posted = undefined;
        // To the server this is another message from now on.
        if (isRefusal(error, "errorSentBefore")) this.sentAs = undefined;
        if (isRefusal(error, "errorPictureGone")) this.parts.notePictures(String(error.data.body));
        throw error;
    };

    private async goOnFrom(calls: Calls, { folder, uid }: StoredDraft) {
        this.opening = { mode: "edit", folder, uid };
        await this.open(calls, this.posted!.parts);
        this.posted = undefined;
    }

    private withServer<T>(work: (calls: Calls) => Promise<T>): Promise<T> {
        const tried = async (calls: Calls) => {
            await this.settle(calls);
            return work(calls).catch((error) => {
                this.heldIn = undefined; // it may have arrived all the same
                throw error;
            });
        };
        return api.inTurn((calls) =>
            tried(calls).catch((error) => {
                if (isRefusal(error, "errorAttachmentsLost")) return tried(calls); // another mail needed their room
                throw error;
            }),
        );
    }

    private async settle(calls: Calls) {
        if (this.heldIn === calls.sessionId) return;
        if (this.posted?.name === "composesavedraft") {
            // It may have arrived, and then the draft that this began from is gone. The server saves one form once, and
            // answers where it is.
            const reply = await calls.post<Reply>("composesavedraft", this.posted.form).catch(ifRefused(null));
            if (isDraft(reply)) await this.goOnFrom(calls, reply).catch(ifRefused(undefined));
            this.posted = undefined;
        }
        let held = await this.keep(calls, this.parts.value).catch(ifRefused(undefined));
        if (!held) {
            if (!(await this.begin(calls).catch(ifRefused(undefined)))) {
                this.opening = {}; // what it began from is gone
                await this.begin(calls);
            }
            const brought = this.parts.value.filter(({ source }) => !source);
            held = await this.keep(calls, brought);
        }
        for (const { name, source } of this.parts.value) {
            if (source && !held.some((other) => other.name === name))
                held = await this.hand(calls, source, name).catch(ifRefused(held));
        }
        const links = new Map(held.map(({ name, link }) => [name, link]));
        this.parts.value = this.parts.value.map((part) => ({ ...part, link: links.get(part.name) }));
        this.heldIn = calls.sessionId;
    }

    /** Leaves the server only these, and answers which of them it has. */
    private async keep(calls: Calls, files: Part[]): Promise<Attachment[]> {
        const form = { number: this.number, files: describe(files) };
        return (await calls.post<Attachments>("composeattachmentupload", form)).attachments ?? [];
    }

    /** Answers all that the server has then, the new one last. */
    private async hand(calls: Calls, source: Source, name: string, options?: UploadOptions): Promise<Attachment[]> {
        const { number } = this;
        if (!(source instanceof File)) {
            const form = { number, names: namesField([source.stored]) };
            return (await calls.post<Attachments>("composeattachmentfilestore", form)).attachments!;
        }
        // A browser lends a file only as long as it stays as it was when it was chosen.
        await source
            .slice(0, 1)
            .arrayBuffer()
            .catch(() => Promise.reject(api.problemOf("errorAttachmentChanged")));
        const file = new File([source], name);
        return (await calls.upload<Attachments>("composeattachmentupload", { file }, { ...options, query: { number } }))
            .attachments!;
    }
}

interface StoredDraft {
    folder: string;
    uid: number;
}

/** To whatever finishes it: a draft may have been sent meanwhile. */
type Reply = (SendReply & Partial<StoredDraft>) | null;

const isDraft = (reply: Reply): reply is StoredDraft => reply?.uid !== undefined;

interface Attachments {
    attachments: Attachment[] | null;
}

/** The server itself has said no, and so has changed nothing. */
const isRefusal = (error: unknown, key?: string): error is Problem =>
    error instanceof Problem && error.key !== undefined && (!key || error.key === key);

/** For `catch`: goes on with a substitute after a refusal. */
const ifRefused =
    <T>(substitute: T) =>
    (error: unknown) => {
        if (isRefusal(error)) return substitute;
        throw error;
    };

/** With what tells a file from another that had its name. */
const describe = (files: Part[]) =>
    JSON.stringify(
        files.map(({ name, source }) => (source instanceof File ? [name, source.size, source.lastModified] : [name])),
    );
