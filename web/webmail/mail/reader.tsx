import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { Badge, Button, Notice } from "../../common/controls";
import { confirm } from "../../common/dialog";
import { saveFile } from "../../common/files";
import { formatDate } from "../../common/format";
import type { IconName } from "../../common/icons";
import { MenuButton, type MenuItems } from "../../common/menu";
import { tell } from "../../common/messages";
import { navigate } from "../../common/router";
import { Store, useStore } from "../../common/store";
import { type Address, type Attachment, api } from "../api";
import { AttachmentChip } from "../attachment_chip";
import { Avatar, navbar } from "../user";
import { BodyFrame } from "./body_frame";
import { ActionButtons, type MessageActions } from "./message_actions";
import {
    type ComposeMode,
    type Message,
    type View,
    composeAddress,
    mailAddress,
    withMessage,
    writeToAddress,
} from "./view";

/** It goes by the view, for the message that is shown may still be the one before. */
const write =
    (mode: ComposeMode, { folder, uid, webPictures }: View) =>
    () =>
        void navigate(composeAddress(mode, folder, uid, webPictures || undefined));

async function blockSender({ folder, uid, from }: Message) {
    const text =
        "Its mail is then treated as you have set under Junk mail. You can take this back under Blocked senders.";
    if (!(await confirm({ title: `Block ${from.address}?`, text, action: "Block" }))) return;
    await api.post("emailblocksender", { uid }, { folder });
    tell("The sender is blocked.");
}

interface ToolsProps {
    view: View;
    message?: Message;
    actions?: MessageActions;
    stepper: (step: -1 | 1) => (() => void) | undefined;
    show: (view: View, replace?: boolean) => void;
}

export function ReaderTools({ view, message, actions, stepper, show }: ToolsProps) {
    function menu(): MenuItems {
        if (!message) return [];
        const as = (as: string, label: string, icon: IconName) => ({
            label,
            icon,
            checked: message.view === as,
            run: () => show({ ...view, as }, true),
        });
        return [
            !view.part && {
                label: "Forward as attachment",
                icon: "attachment",
                run: write("forwardAsAttachment", view),
            },
            !view.part &&
                message.canEditFilters && { label: "Block sender…", icon: "block", run: () => blockSender(message) },
            "-",
            message.canViewHtml && as("html", "Formatted", "image"),
            (message.canViewText || !message.canViewHtml) && as("text", "Plain text", "fileText"),
            as("source", "Source", "code"),
        ];
    }
    const outer = { ...view, part: view.part.split(",").slice(0, -1).join(), as: "" };
    return (
        <div class="bar reader-tools">
            {view.part ? (
                <Button label="Back to the outer message" icon="arrowLeft" look="quiet" onClick={() => show(outer)} />
            ) : (
                <>
                    <Button
                        label="Back to the list"
                        icon="arrowLeft"
                        iconOnly
                        class="to-list"
                        onClick={() => show(withMessage(view, 0))}
                    />
                    {actions && <ActionButtons actions={actions} uids={[view.uid]} read />}
                </>
            )}
            <div class="grow" />
            <Button
                label="Previous message"
                icon="chevronUp"
                iconOnly
                class="step"
                disabled={!stepper(-1)}
                onClick={stepper(-1)}
            />
            <Button
                label="Next message"
                icon="chevronDown"
                iconOnly
                class="step"
                disabled={!stepper(1)}
                onClick={stepper(1)}
            />
            <MenuButton label="More" icon="more" iconOnly disabled={!message} items={menu} />
        </div>
    );
}

/** It is there without a message too, so that its frame is ready when one is opened. */
export function Reader({ view, message, stale }: { view: View; message?: Message; stale: boolean }) {
    const scroller = useRef<HTMLElement>(null);
    useLayoutEffect(() => {
        if (!message) return;
        scroller.current!.scrollTo(0, 0);
        // Where the message covers the list, the keyboard comes along.
        if (!document.querySelector<HTMLElement>(".list-pane")?.offsetWidth) scroller.current!.focus();
    }, [message?.folder, message?.uid, message?.part]);
    return (
        <article
            class="reader-scroll"
            ref={scroller}
            hidden={!message}
            tabIndex={0}
            aria-busy={stale}
            aria-labelledby="subject"
        >
            {message && <Head view={view} message={message} />}
            <BodyFrame key="frame" message={message} />
        </article>
    );
}

/** All that stands above the text. */
function Head({ view, message }: { view: View; message: Message }) {
    const { from, folder, uid, part } = message;
    const showPictures = () => void navigate(mailAddress({ ...view, webPictures: "true" }), { replace: true });

    async function openAttachment({ index, name, isAttachedMail }: Attachment) {
        if (isAttachedMail)
            return navigate(mailAddress({ ...view, part: part ? `${part},${index}` : String(index), as: "" }));
        const { content } = await api.inTurn((calls) =>
            calls.download("emailattachment", { folder, uid, index, attachmentIndex: part || undefined }),
        );
        saveFile(await content, name);
    }

    return (
        <>
            <h2 id="subject" dir="auto">
                {message.subject || "(No subject)"} {message.highPriority && <Badge tone="danger">Important</Badge>}
            </h2>
            <header class="envelope">
                <Avatar {...from} />
                <p class="sender">
                    <strong>
                        <bdi>{from.name || from.address || "Unknown sender"}</bdi>
                    </strong>{" "}
                    {from.name && (
                        <a class="hint" href={writeToAddress(from.address)}>
                            {from.address}
                        </a>
                    )}
                </p>
                <time class="hint" dateTime={new Date(1000 * message.unixTime).toISOString()}>
                    {formatDate(message.unixTime)}
                </time>
                <div class="recipients-read hint">
                    <Recipients label="To" people={message.tos} />
                    <Recipients label="Cc" people={message.ccs} />
                    <Recipients label="Bcc" people={message.bccs} />
                </div>
                {!part && !message.isDraft && <AnswerButtons view={view} message={message} />}
            </header>
            {message.isDraft && !part && (
                <Notice actions={<Button label="Continue writing" look="primary" onClick={write("edit", view)} />}>
                    This is a draft.
                </Notice>
            )}
            {message.lacksWebPictures && (
                <Notice actions={<Button label="Show pictures" onClick={showPictures} />}>
                    Pictures from the web are left out. Showing them tells the sender that you have read this.
                </Notice>
            )}
            <ReceiptQuestion message={message} />
            {message.attachments && (
                <ul class="attachments" aria-label="Attachments">
                    {message.attachments.map((attachment) => (
                        <AttachmentChip
                            key={`${uid} ${attachment.index}`}
                            {...attachment}
                            onOpen={() => openAttachment(attachment)}
                        />
                    ))}
                </ul>
            )}
            {message.body === undefined && <Notice tone="warning">The text of this message could not be shown.</Notice>}
        </>
    );
}

function AnswerButtons({ view, message: { from, tos, ccs } }: { view: View; message: Message }) {
    const own = navbar.value.address.toLowerCase();
    const others = new Set([from, ...(tos ?? []), ...(ccs ?? [])].map(({ address }) => address.toLowerCase()));
    others.delete(own);
    // A reply to one's own message is meant for those who got it.
    const isOwn = from.address.toLowerCase() === own;
    const several = others.size > 1;
    return (
        <div class="answer-buttons">
            {!(isOwn && several) && (
                <Button label="Reply" icon="reply" onClick={write(isOwn ? "replyAll" : "reply", view)} />
            )}
            {several && <Button label="Reply to all" icon="replyAll" onClick={write("replyAll", view)} />}
            <Button label="Forward" icon="forward" onClick={write("forward", view)} />
        </div>
    );
}

function Recipients({ label, people }: { label: string; people: Address[] | null }) {
    const [allOf, setAllOf] = useState<Address[]>();
    if (!people) return null;
    const shown = allOf === people || people.length <= 6 ? people : people.slice(0, 4);
    return (
        <p>
            {label}:{" "}
            {shown.map(({ name, address }, at) => (
                <>
                    {at > 0 && ", "}
                    <a href={writeToAddress(address)} title={address}>
                        <bdi>{name || address}</bdi>
                    </a>
                </>
            ))}
            {shown !== people && (
                <>
                    {" "}
                    and{" "}
                    <button type="button" onClick={() => setAllOf(people)}>
                        {people.length - shown.length} more
                    </button>
                </>
            )}
        </p>
    );
}

/** The server tells only once that a receipt is asked for, so the open questions are remembered. */
const unanswered = new Store<string[]>([]);

function ReceiptQuestion({ message }: { message: Message }) {
    const { folder, uid } = message;
    const name = `${uid} ${folder}`;
    const [dontAskAgain, setDontAskAgain] = useState(false);
    useLayoutEffect(() => {
        if (message.readReceiptRequested) unanswered.value = [...unanswered.value, name];
    }, [message]);
    if (!useStore(unanswered).includes(name)) return null;

    const answer = (sendReceipt: boolean) => async () => {
        await api.post("emailreadreceipt", { uid, sendReceipt, dontAskAgain }, { folder });
        unanswered.value = unanswered.value.filter((other) => other !== name);
        if (sendReceipt) tell("The receipt is sent.");
    };
    return (
        <Notice
            actions={
                <>
                    <label class="row">
                        <input type="checkbox" checked={dontAskAgain} onChange={() => setDontAskAgain(!dontAskAgain)} />
                        Always do this
                    </label>
                    <Button label="Don’t send" onClick={answer(false)} />
                    <Button label="Send receipt" look="primary" onClick={answer(true)} />
                </>
            }
        >
            The sender asks for a read receipt.
        </Notice>
    );
}
