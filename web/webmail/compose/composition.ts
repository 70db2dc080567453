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

/**
 * The message being written, as far as the server holds it: its attachments, and what it answers or replaces.
 *
 * The server forgets all that when the session ends and when a draft is saved. This class remembers how it came
 * about, and builds it up again before the next request that needs it.
 */
export class Composition {
    /** Without the pictures that stand in the text. */
    readonly attachments = new Store<Attachment[]>([]);
    /** The session that holds it. */
    private heldIn?: string;
    private sent = false;
    /** It was posted to be sent, and no answer came. */
    private inDoubt = false;
    /** The form of a draft that was posted to be saved, and no answer came. */
    private draftInDoubt?: Fields;
    private held: Attachment[] = [];
    private readonly added = new Map<string, File | { stored: string }>();
    private readonly removed = new Set<string>();
    /** Those in the text, by their names, with the links that show them in this session. */
    private readonly pictures = new Map<string, string>();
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
        const form = await this.begin(calls);
        this.show();
        return form;
    }

    private async begin(calls: Calls): Promise<ComposeForm> {
        const query = this.opening;
        const form = await calls.get<ComposeForm>("compose", { ...query, number: this.number });
        // For a message that is gone the server offers a blank form, without even "Re:".
        if (query.mode && query.mode !== "edit" && !form.subject) throw api.problemOf("errorUid");
        this.heldIn = calls.sessionId;
        this.number = form.number;
        this.firstNumber ??= form.firstNumber;
        for (const link of linksIn(form.body)) this.pictures.set(pictureAt(link).name, link);
        this.hold(form.attachments);
        return form;
    }

    /** Answers the name that it has got. */
    attach(file: File, options: UploadOptions, inline = false): Promise<string> {
        return this.withServer(async (calls) => {
            // A name that needs no escaping survives every way of writing it into a link.
            const name = file.name.replace(inline ? /[^\w.-]/g : /["\\]/g, "_");
            const sent = new File([file], name, { lastModified: file.lastModified });
            return this.note(sent, await this.upload(calls, sent, options), inline);
        });
    }

    attachStored(stored: string): Promise<string> {
        return this.withServer(async (calls) =>
            this.note(
                { stored },
                await this.post(calls, "composeattachmentfilestore", { names: namesField([stored]) }),
            ),
        );
    }

    remove(name: string): Promise<void> {
        return this.withServer((calls) => this.drop(calls, name));
    }

    async fetch(name: string): Promise<Blob> {
        return (await this.withServer((calls) => calls.download("composeattachment", { name, number: this.number })))
            .content;
    }

    /** The address of a picture that was attached for the text. */
    pictureAddress = (name: string) => api.origin + this.pictures.get(name)!;

    /** Whether it is one of them, in whatever session: another mail may have had one of that name. */
    hasPicture = (address: string) => this.linkOf(address) !== undefined;

    private linkOf(address: string): string | undefined {
        const { name, file } = pictureAt(address);
        const link = this.pictures.get(name);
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
        return api.inTurn(async (calls) => void (this.sent || this.inDoubt || (await this.ensureHeld(calls))));
    }

    /** Answers what the sender should know: that no copy could be kept. */
    async send(letter: Letter): Promise<SendReply | null> {
        const earlier = this.inDoubt && (await this.findAnswer(letter));
        if (earlier !== false) return earlier;
        return this.withServer(async (calls) => {
            const { folder, mode, uid } = this.original; // which is marked as answered
            this.inDoubt = true;
            const reply = await this.finish<SendReply | null>(
                calls,
                "composesend",
                { ...letter, mode, uid },
                { folder },
            ).catch(this.learn);
            this.sent = true;
            return reply;
        });
    }

    /**
     * What the last try was answered, or false when it did not arrive. Asked before anything is built up again: a draft
     * that was sent is gone, with its attachments.
     */
    private findAnswer(letter: Letter): Promise<SendReply | null | false> {
        return api.inTurn(async (calls) => {
            const form = { ...this.formOf(letter), firstNumber: this.firstNumber, onlyIfSent: true };
            const reply = await calls.post<SendReply | null>("composesend", form).catch(this.learn);
            this.sent = !reply?.notSent;
            return this.sent && reply;
        });
    }

    /** From a failed try to send. */
    private readonly learn = (error: unknown): never => {
        if (isRefusal(error)) this.inDoubt = false;
        if (error instanceof Problem && error.key === "errorSentBefore") {
            // To the server this is another message from now on.
            this.firstNumber = this.heldIn ? String(this.number) : undefined;
        }
        throw error;
    };

    /** Answers as `send` does when the message turns out to have gone already, and otherwise false. */
    async saveDraft(letter: Letter): Promise<SendReply | null | false> {
        const earlier = this.inDoubt && (await this.findAnswer(letter));
        if (earlier !== false) return earlier;
        await this.withServer(async (calls) => {
            this.goOnFrom(await this.finish<StoredDraft>(calls, "composesavedraft", letter));
            await this.open(calls);
        });
        return false;
    }

    private goOnFrom({ folder, uid }: StoredDraft) {
        this.opening = { mode: "edit", folder, uid };
        this.added.clear();
        this.removed.clear();
    }

    /**
     * It may have arrived, and then the draft that this began from is gone. The server saves one form once, and answers
     * where it is.
     */
    private async findDraft(calls: Calls) {
        const draft = await calls.post<StoredDraft>("composesavedraft", this.draftInDoubt).catch(ifRefused(undefined));
        this.draftInDoubt = undefined;
        if (draft) this.goOnFrom(draft);
    }

    private post<T = null>(calls: Calls, name: string, fields: Fields, query?: Fields): Promise<T> {
        return calls.post<T>(name, { ...fields, number: this.number }, query);
    }

    private upload(calls: Calls, file: File, options?: UploadOptions): Promise<Attachments> {
        return calls.upload("composeattachmentupload", { file }, { ...options, query: { number: this.number } });
    }

    private async finish<T>(calls: Calls, name: string, letter: Letter, query?: Fields): Promise<T> {
        const shown = picturesIn(letter.body);
        for (const picture of [...this.pictures.keys()]) {
            if (!shown.includes(picture)) await this.drop(calls, picture);
        }
        const form = { ...this.formOf(letter), number: this.number, firstNumber: this.firstNumber };
        try {
            const reply = await calls.post<T>(name, form, query);
            this.heldIn = undefined;
            return reply;
        } catch (error) {
            if (!isRefusal(error) && name === "composesavedraft") this.draftInDoubt = form;
            throw error;
        }
    }

    private formOf(letter: Letter): Letter {
        const names = [...this.attachments.value.map(({ name }) => name), ...picturesIn(letter.body)];
        const describe = (name: string) => {
            const source = this.added.get(name);
            return source instanceof File ? `${name} ${source.size} ${source.lastModified}` : name;
        };
        const body = this.withPictures(letter.body, "").replace(/\r\n?|\n/g, "\r\n");
        return { ...letter, body, files: names.map(describe).join("\n") };
    }

    private withServer<T>(work: (calls: Calls) => Promise<T>): Promise<T> {
        return api.inTurn(async (calls) => {
            await this.ensureHeld(calls);
            const tried = () =>
                work(calls).catch((error) => {
                    if (!isRefusal(error)) this.heldIn = undefined; // it may have arrived all the same
                    throw error;
                });
            return tried().catch(async (error) => {
                if (!(error instanceof Problem && error.key === "errorAttachmentsLost")) throw error;
                this.heldIn = undefined; // another mail has taken the room of the files, and left it
                await this.ensureHeld(calls);
                return tried();
            });
        });
    }

    private async ensureHeld(calls: Calls) {
        if (this.heldIn === calls.sessionId) return;
        try {
            if (this.draftInDoubt) await this.findDraft(calls);
            await this.begin(calls).catch((error) => {
                if (!isRefusal(error)) throw error;
                this.opening = {}; // what it began from is gone
                return this.begin(calls);
            });
            for (const name of this.removed) await this.delete(calls, name);
            for (const [name, source] of this.added) {
                const reply: Attachments = await (
                    source instanceof File
                        ? this.upload(calls, new File([source], name))
                        : this.post<Attachments>(calls, "composeattachmentfilestore", {
                              names: namesField([source.stored]),
                          })
                ).catch(ifRefused({ attachments: this.held }));
                this.hold(reply.attachments);
            }
        } catch (error) {
            this.heldIn = undefined;
            throw error;
        }
        const expected = this.attachments.value.length;
        this.show();
        if (this.attachments.value.length < expected)
            throw new Problem("An attachment is no longer there. Check the attachments and try again.");
    }

    private note(source: File | { stored: string }, { attachments }: Attachments, inline = false): string {
        const name = attachments?.at(-1)?.name;
        if (name === undefined || this.held.some((other) => other.name === name))
            throw new Problem("The file could not be attached. The message may be too large with it.");
        this.added.set(name, source);
        if (inline) this.pictures.set(name, "");
        this.hold(attachments);
        this.show();
        return name;
    }

    private async drop(calls: Calls, name: string) {
        await this.delete(calls, name);
        if (!this.added.delete(name)) this.removed.add(name);
        this.pictures.delete(name);
        this.show();
    }

    private async delete(calls: Calls, name: string) {
        await this.post(calls, "composeattachmentdelete", { name });
        this.hold(this.held.filter((other) => other.name !== name));
    }

    private hold(attachments: Attachment[] | null) {
        this.held = attachments ?? [];
        for (const { name, link } of this.held) if (link && this.pictures.has(name)) this.pictures.set(name, link);
    }

    /** Only once the server has all: what it still lacks while this is built up again is not gone. */
    private show() {
        this.attachments.value = this.held.filter(({ name }) => !this.pictures.has(name));
    }
}

interface StoredDraft {
    folder: string;
    uid: number;
}

interface Attachments {
    attachments: Attachment[] | null;
}

/** The server itself has said no, and so has changed nothing. */
const isRefusal = (error: unknown) => error instanceof Problem && error.key !== undefined;

/** For `catch`: goes on with a substitute after a refusal. */
const ifRefused =
    <T>(substitute: T) =>
    (error: unknown) => {
        if (isRefusal(error)) return substitute;
        throw error;
    };

// A picture in the text is a link to an attachment, with its name and a fingerprint of what it shows.

const pictureLinks = /(src|background)="([^"?]*\/ComposeAttachment\?[^"]*)"/g;

const linksIn = (html: string) => [...html.matchAll(pictureLinks)].map(([, , link]) => link!.replaceAll("&amp;", "&"));

const picturesIn = (html: string) => linksIn(html).map((link) => pictureAt(link).name);

function pictureAt(link: string) {
    const query = link.slice(link.indexOf("?")).replaceAll("&amp;", "&").replaceAll("+", "%2B");
    const values = new URLSearchParams(query);
    return { name: values.get("view") ?? "", file: values.get("file") };
}
