import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { Problem } from "../../common/api";
import { Badge, Button, DropZone, Notice } from "../../common/controls";
import { confirm } from "../../common/dialog";
import { pickFiles, saveFile } from "../../common/files";
import { FormFields, useForm } from "../../common/form";
import { Loaded, useLoad } from "../../common/load";
import { MenuButton } from "../../common/menu";
import { attempt, complain, tell } from "../../common/messages";
import { navigate, renamePlace, useLeaveGuard } from "../../common/router";
import { DrawerButton, Page, useTitle } from "../../common/shell";
import { useStore } from "../../common/store";
import { type AddressBook, api } from "../api";
import { AttachmentChip } from "../attachment_chip";
import { refreshMail } from "../mail/folders";
import { composeAddress, lastView, mailAddress, withMessage } from "../mail/view";
import { useUploads } from "../uploads";
import { navbar } from "../user";
import { type ComposeForm, Composition, type Opening, type SendReply } from "./composition";
import { Editor } from "./editor";
import { type Letter, fieldsOf, headTable, letterOf } from "./letter";
import { editOptions, switchFormat } from "./options";
import { pickStoredFiles } from "./stored_files";

const titles: Record<string, string> = {
    reply: "Reply",
    replyAll: "Reply",
    forward: "Forward",
    forwardAsAttachment: "Forward",
    edit: "Draft",
};

function openingOf(query: URLSearchParams): Opening {
    // A link in a stranger's mail says whom to write to, and must not get one of the reader's messages attached.
    if (query.has("mailto")) return { mailto: query.get("mailto")!, subject: query.get("subject") ?? "" };
    const [mode, folder, uid] = [query.get("mode") ?? "", query.get("folder"), Number(query.get("uid"))];
    const webPictures = query.get("webPictures") ?? undefined;
    return Object.hasOwn(titles, mode) && folder && uid ? { mode, folder, uid, webPictures } : {};
}

export function Compose({ query }: { query: URLSearchParams }) {
    const [composition] = useState(() => new Composition(openingOf(query)));
    const [title] = useState(titles[composition.opening.mode ?? ""] ?? "New message");
    const load = useLoad((signal) =>
        api.inTurn(
            async (calls) => {
                const book = await calls.get<AddressBook>("addressbook").catch((error) => {
                    if (!(error instanceof Problem)) throw error;
                    return undefined; // one can write without it
                });
                const opened = await composition.open(calls);
                return { book, opened: { ...opened, body: composition.parts.withPictures(opened.body) } };
            },
            { signal },
        ),
    );
    if (load.data) return <Writing title={title} composition={composition} {...load.data} />;
    return (
        <Page title={title}>
            <Loaded load={load}>{() => null}</Loaded>
        </Page>
    );
}

function Writing({
    title,
    composition,
    opened,
    book,
}: {
    title: string;
    composition: Composition;
    opened: ComposeForm;
    book?: AddressBook;
}) {
    const element = useRef<HTMLFormElement>(null);
    const { parts } = composition;
    const [withCopies, setWithCopies] = useState(!!(opened.ccs || opened.bccs));
    const [table] = useState(() => headTable(opened, book));
    const form = useForm(
        table.filter(({ key }) => withCopies || (key !== "cc" && key !== "bcc")),
        letterOf(opened),
    );
    const { html, body, importance } = form.values;
    const attachments = useStore(parts).filter(({ isPicture }) => !isPicture);
    const uploads = useUploads();
    const uploading = useRef(false);
    uploading.current = uploads.running;
    const [savedAttachments, setSavedAttachments] = useState(attachments);
    const [saving, setSaving] = useState(false);
    const [early, setEarly] = useState(false);
    useLayoutEffect(() => setEarly(false), [uploads.running]);
    const names = (list: typeof attachments) => list.map(({ name }) => name).join("/");
    useLeaveGuard(form.changed || uploads.running || names(attachments) !== names(savedAttachments));
    useTitle(title);
    const latest = useRef(form);
    latest.current = form;

    useLayoutEffect(() => {
        const first = element.current!.querySelector<HTMLElement>(
            form.values.to.length === 0 ? "[name=to]" : "[aria-label='Message text']",
        )!;
        first.focus();
        if (first instanceof HTMLTextAreaElement) {
            first.setSelectionRange(0, 0);
            first.scrollTop = 0;
        }
        return api.session.listen(() => {
            if (api.session.value)
                attempt(() =>
                    composition
                        .revive()
                        .then(() => latest.current.set({ body: parts.withPictures(latest.current.values.body) })),
                );
        });
    }, []);

    useLayoutEffect(() => {
        if (withCopies && !opened.ccs && !opened.bccs)
            element.current!.querySelector<HTMLElement>("[name=cc]")!.focus();
    }, [withCopies]);

    function leave(force: boolean) {
        // A draft has another UID after each saving, and none after sending.
        const back = title === titles.edit ? withMessage(lastView.value, 0) : lastView.value;
        navigate(mailAddress(back), { force, replace: true });
    }

    /** A picture that cannot go with the text is seen to be missing before it goes. */
    const withoutGone = <T,>({ body }: Letter, finishing: Promise<T>) =>
        finishing.catch((error) => {
            const isGone = error instanceof Problem && error.key === "errorPictureGone";
            if (isGone && latest.current.values.body === body)
                form.set({ body: parts.withPictures(String(error.data.body)) });
            throw error;
        });

    async function send(letter: Letter) {
        if (letter.to.length + letter.cc.length + letter.bcc.length === 0)
            throw new Problem("Whom is this message for?", ["to"]);
        if (uploads.running) return setEarly(true);
        const question = {
            title: "Send without a subject?",
            text: "A subject helps the recipient to find your message.",
            action: "Send",
        };
        if (!letter.subject.trim() && !(await confirm(question))) return;
        endAsSent(await withoutGone(letter, composition.send(fieldsOf(letter))));
    }

    function endAsSent(reply: SendReply | null) {
        if (reply?.copyMissing)
            complain(
                new Problem(
                    reply.mailboxFull
                        ? "The message is sent, but your mailbox is full: no copy was kept."
                        : "The message is sent, but no copy could be kept.",
                ),
            );
        else tell("The message is sent.");
        refreshMail();
        if (element.current) leave(true);
    }

    async function saveDraft(letter: Letter) {
        setSaving(true);
        // Then the pictures that are on their way have addresses that last, also one that is pasted meanwhile.
        while (uploading.current && element.current) {
            await api.inTurn(() => new Promise((resolve) => setTimeout(resolve)));
            letter = latest.current.values;
        }
        const saving = withoutGone(letter, composition.saveDraft(fieldsOf(letter)));
        const sent = await saving.finally(() => setSaving(false));
        if (sent !== false) return endAsSent(sent);
        tell("The draft is saved.");
        refreshMail();
        if (!element.current) return;
        const typedMeanwhile = latest.current.values;
        form.reset(letter);
        form.set(typedMeanwhile);
        setSavedAttachments(parts.value.filter(({ isPicture }) => !isPicture));
        renamePlace(composeAddress("edit", composition.opening.folder!, composition.opening.uid!));
    }

    function press(event: KeyboardEvent) {
        const target = event.target as HTMLElement;
        const command = event.ctrlKey || event.metaKey;
        const work = command && (event.key === "Enter" ? send : event.key === "s" && opened.canSaveDraft && saveDraft);
        if (!work) return;
        event.preventDefault();
        event.stopPropagation();
        target.blur(); // makes a recipient of what is being typed
        target.focus();
        form.submit(work);
    }

    const attach = (files: File[]) =>
        files.forEach((file) => attempt(() => uploads.start(file, (options) => composition.attach(file, options))));
    const attachPicked = async () => attach(await pickFiles({ multiple: true }));
    const attachStored = async () =>
        Promise.all((await pickStoredFiles()).map((name) => composition.attachStored(name)));
    const storePicture = async (file: File) =>
        parts.pictureAddress(await uploads.start(file, (options) => composition.attach(file, options, true)));

    return (
        <DropZone text="Drop files to attach them" onFiles={attach}>
            <form
                class="compose"
                ref={element}
                noValidate
                onSubmit={(event) => event.preventDefault()}
                onKeyDownCapture={press}
            >
                <header class="page-head">
                    <DrawerButton />
                    <h1>
                        {title}{" "}
                        {importance !== 1 && (
                            <Badge tone={importance ? "danger" : undefined}>
                                {importance ? "Important" : "Low importance"}
                            </Badge>
                        )}
                    </h1>
                    {!withCopies && <Button label="Cc / Bcc" look="quiet" onClick={() => setWithCopies(true)} />}
                    <Button label="Close" icon="close" iconOnly onClick={() => leave(false)} />
                </header>
                <div class="compose-body">
                    {early && <Notice tone="danger">Wait until all files are uploaded, then send.</Notice>}
                    <FormFields form={form} />
                    {html ? (
                        <Editor
                            label="Message text"
                            value={body}
                            onChange={(body) => form.set({ body })}
                            storePicture={storePicture}
                            isStored={parts.hasPicture}
                        />
                    ) : (
                        <textarea
                            aria-label="Message text"
                            value={body}
                            onInput={(event) => form.set({ body: event.currentTarget.value })}
                        />
                    )}
                </div>
                {(attachments.length > 0 || uploads.running) && (
                    <ul class="attachments" aria-label="Attachments">
                        {attachments.map((attachment) => (
                            <AttachmentChip
                                key={attachment.name}
                                {...attachment}
                                onOpen={async () => saveFile(await composition.fetch(attachment.name), attachment.name)}
                            >
                                <Button
                                    label={`Remove ${attachment.name}`}
                                    icon="close"
                                    iconOnly
                                    onClick={() => composition.remove(attachment.name)}
                                />
                            </AttachmentChip>
                        ))}
                        {uploads.chips}
                    </ul>
                )}
                <footer class="compose-buttons">
                    <Button
                        label="Send"
                        icon="send"
                        look="primary"
                        busy={form.busy && !saving}
                        onClick={() => void form.submit(send)}
                    />
                    {opened.canSaveDraft && (
                        <Button label="Save draft" busy={saving} onClick={() => void form.submit(saveDraft)} />
                    )}
                    <Button label="Attach files" icon="attachment" iconOnly onClick={() => void attachPicked()} />
                    <MenuButton
                        label="More"
                        icon="more"
                        iconOnly
                        items={() => [
                            navbar.value.canEditFileStore && {
                                label: "Attach from your files…",
                                icon: "file",
                                run: attachStored,
                            },
                            opened.canComposeHtml && {
                                label: html ? "Switch to plain text" : "Switch to formatted text",
                                icon: html ? "fileText" : "bold",
                                run: () => switchFormat(form),
                            },
                            { label: "Importance, receipt, copy…", icon: "settings", run: () => editOptions(form) },
                        ]}
                    />
                </footer>
            </form>
        </DropZone>
    );
}
