import { type Calls, type Fields, Problem, type UploadOptions } from "../../common/api";
import { Store } from "../../common/store";
import { type Address, type Attachment, api, namesField } from "../api";

/** How writing begins: from a message, from a link, or from nothing. */
export interface Opening {
    mode?: string;
    folder?: string;
    uid?: number;
    mailto?: string;
    subject?: string;
}

export interface ComposeForm {
    number: number;
    firstNumber: string;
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

type Letter = Fields & { body: string };

/** One of the person's computer, or one that is stored under Files. */
type Source = File | { stored: string };

/** A file that the page shows, beside the text or in it. */
interface Part extends Attachment {
    isPicture?: boolean;
    /** What to make it of again. One without came with what the message began from. */
    source?: Source;
}

/**
 * The message being written, as far as the server holds it: its files, and what it answers or replaces.
 *
 * What belongs to it is what the page shows. The server forgets it with the session, and where no answer came nobody
 * knows what it has. So before the next request it is made to hold the same again, as far as that can still be had.
 * What cannot, it names when the message is to be sent or saved.
 */
export class Composition {
    readonly files = new Store<Part[]>([]);
    /** The session in which the server holds just these. */
    private heldIn?: string;
    /** Whether those are among them that came with `opening`. */
    private isOpened = false;
    /** What was posted to finish it, unless it was refused. Without an answer it may have arrived all the same. */
    private posted?: { name: "composesend" | "composesavedraft"; form: Fields };
    /** What the server holds of this. Every request names it, for other tabs write in the same session. */
    private number?: number;
    /** Under this it is sent once, from whichever window: a draft may be open in several. */
    private firstNumber?: string;
    /** A draft, once one is saved. */
    opening: Opening;

    constructor(private readonly original: Opening) {
        this.opening = original;
    }

    async open(calls: Calls): Promise<ComposeForm> {
        const query = this.opening;
        const form = await calls.get<ComposeForm>("compose", { ...query, number: this.number });
        // For a message that is gone the server offers a blank form, without even "Re:".
        if (query.mode && query.mode !== "edit" && !form.subject) throw api.problemOf("errorUid");
        this.number = form.number;
        this.firstNumber ??= form.firstNumber;
        if (!this.isOpened) {
            this.files.value = form.attachments ?? [];
            this.notePictures(form.body);
            this.isOpened = true;
            this.heldIn = calls.sessionId;
        }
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
            this.note({ ...added, source, isPicture });
            return added.name;
        });
    }

    /** The server hears of it with the next request. */
    remove(name: string) {
        this.files.value = this.files.value.filter((file) => file.name !== name);
        this.heldIn = undefined;
    }

    async fetch(name: string): Promise<Blob> {
        return (await this.withServer((calls) => calls.download("composeattachment", { name, number: this.number })))
            .content;
    }

    /** The address of a picture that was attached for the text. */
    pictureAddress = (name: string) => api.origin + this.files.value.find((file) => file.name === name)!.link!;

    /** Whether it is one of them, in whatever session: another mail may have had one of that name. */
    hasPicture = (address: string) => this.linkOf(address) !== undefined;

    private linkOf(address: string): string | undefined {
        const { name, file } = pictureAt(address);
        const link = this.files.value.find((one) => one.isPicture && one.name === name)?.link;
        return link !== undefined && pictureAt(link).file === file ? link : undefined;
    }

    /** The text with its pictures as this session shows them. */
    withPictures(html: string, origin = api.origin): string {
        return html.replace(pictureLinks, (whole, attribute, address) => {
            const link = this.linkOf(address);
            return link === undefined ? whole : `${attribute}="${(origin + link).replaceAll("&", "&amp;")}"`;
        });
    }

    /** Makes the pictures in the text show again in a new session. */
    revive(): Promise<void> {
        return api.inTurn(async (calls) => void (this.mayBeSent() || (await this.settle(calls))));
    }

    /** Answers what the sender should know: that no copy could be kept. */
    async send(letter: Letter): Promise<SendReply | null> {
        const earlier = this.mayBeSent() && (await this.findAnswer(letter));
        if (earlier !== false) return earlier;
        const { folder, mode, uid } = this.original; // which is marked as answered
        return this.withServer((calls) => this.finish(calls, "composesend", { ...letter, mode, uid }, { folder }));
    }

    /** Answers as `send` does when the message turns out to have gone already, and otherwise false. */
    async saveDraft(letter: Letter): Promise<SendReply | null | false> {
        const earlier = this.mayBeSent() && (await this.findAnswer(letter));
        if (earlier !== false) return earlier;
        return this.withServer(async (calls) => {
            const reply = await this.finish<StoredDraft | SendReply | null>(calls, "composesavedraft", letter);
            if (!isDraft(reply)) return reply;
            this.goOnFrom(reply);
            await this.open(calls);
            return false;
        });
    }

    private mayBeSent = () => this.posted?.name === "composesend";

    /**
     * What the last try was answered, or false when it did not arrive. Asked before anything is built up again: a draft
     * that was sent is gone, with its attachments.
     */
    private findAnswer(letter: Letter): Promise<SendReply | null | false> {
        return api.inTurn(async (calls) => {
            const form = { ...this.formOf(letter), firstNumber: this.firstNumber, onlyIfSent: true };
            const reply = await calls.post<SendReply | null>("composesend", form).catch(this.learn);
            if (!reply?.notSent) return reply;
            this.posted = undefined;
            return false;
        });
    }

    private async finish<T>(
        calls: Calls,
        name: "composesend" | "composesavedraft",
        letter: Letter,
        query?: Fields,
    ): Promise<T> {
        this.firstNumber ??= String(this.number);
        const form = { ...this.formOf(letter), number: this.number, firstNumber: this.firstNumber };
        this.posted = { name, form };
        const reply = await calls.post<T>(name, form, query).catch(this.learn);
        this.heldIn = undefined;
        return reply;
    }

    /** From a failed try to finish it. */
    private readonly learn = (error: unknown): never => {
        if (isRefusal(error)) this.posted = undefined;
        // To the server this is another message from now on.
        if (isRefusal(error, "errorSentBefore")) this.firstNumber = undefined;
        if (isRefusal(error, "errorPictureGone")) this.notePictures(String(error.data.body));
        throw error;
    };

    private goOnFrom({ folder, uid }: StoredDraft) {
        this.opening = { mode: "edit", folder, uid };
        this.isOpened = false;
        this.posted = undefined;
    }

    private formOf(letter: Letter): Letter {
        const shown = picturesIn(letter.body);
        const files = this.files.value.filter(({ name, isPicture }) => !isPicture || shown.includes(name));
        const body = this.withPictures(letter.body, "").replace(/\r\n?|\n/g, "\r\n");
        return { ...letter, body, files: describe(files) };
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
        if (this.posted?.name === "composesavedraft") await this.findDraft(calls, this.posted.form);
        let held = await this.keep(calls, this.files.value).catch(ifRefused(undefined));
        if (!held) {
            await this.open(calls).catch((error) => {
                if (!isRefusal(error)) throw error;
                this.opening = {}; // what it began from is gone
                this.isOpened = true;
                return this.open(calls);
            });
            const brought = this.files.value.filter(({ source }) => !source);
            held = await this.keep(calls, brought);
        }
        for (const { name, source } of this.files.value) {
            if (source && !held.some((other) => other.name === name))
                held = await this.hand(calls, source, name).catch(ifRefused(held));
        }
        const links = new Map(held.map(({ name, link }) => [name, link]));
        this.files.value = this.files.value.map((file) => ({ ...file, link: links.get(file.name) }));
        this.heldIn = calls.sessionId;
    }

    /**
     * It may have arrived, and then the draft that this began from is gone. The server saves one form once, and answers
     * where it is.
     */
    private async findDraft(calls: Calls, form: Fields) {
        const reply = await calls.post<StoredDraft | null>("composesavedraft", form).catch(ifRefused(null));
        this.posted = undefined;
        if (isDraft(reply)) this.goOnFrom(reply);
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

    /** One takes the place of another of its name, which the server had no more. */
    private note(part: Part) {
        const isSame = ({ name }: Part) => name.toLowerCase() === part.name.toLowerCase();
        const files = this.files.value;
        this.files.value = [...files.filter((file) => !isSame(file)), { ...files.find(isSame), ...part }];
    }

    private notePictures(html: string) {
        for (const link of linksIn(html)) {
            const { name } = pictureAt(link);
            this.note({ name, index: 0, sizeBytes: 0, isAttachedMail: false, link, isPicture: true });
        }
    }
}

interface StoredDraft {
    folder: string;
    uid: number;
}

const isDraft = (reply: StoredDraft | SendReply | null): reply is StoredDraft => !!reply && "uid" in reply;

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

// A picture in the text is a link to an attachment, with its name and a fingerprint of what it shows.

const pictureLinks = /(src|background)="([^"?]*\/ComposeAttachment\?[^"]*)"/g;

const linksIn = (html: string) => [...html.matchAll(pictureLinks)].map(([, , link]) => link!.replaceAll("&amp;", "&"));

const picturesIn = (html: string) => linksIn(html).map((link) => pictureAt(link).name);

function pictureAt(link: string) {
    const query = link.slice(link.indexOf("?")).replaceAll("&amp;", "&").replaceAll("+", "%2B");
    const values = new URLSearchParams(query);
    return { name: values.get("view") ?? "", file: values.get("file") };
}
