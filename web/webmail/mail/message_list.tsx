import { useLayoutEffect, useRef } from "preact/hooks";
import { Badge, Empty } from "../../common/controls";
import { classes, counted, formatDate, formatShortDate, formatSize } from "../../common/format";
import { Icon } from "../../common/icons";
import { Avatar, parseAddress } from "../user";
import { dragged } from "./folder_tree";
import { findFolder, iconOf } from "./folders";
import type { MessageActions } from "./message_actions";
import type { Selection } from "./selection";
import type { Listing, Row, View } from "./view";

interface Props {
    listing: Listing;
    view: View;
    /** The listing is that of the view before. */
    stale: boolean;
    selection: Selection;
    actions?: MessageActions;
    open: (uid: number) => void;
}

const byTouch = () => matchMedia("(pointer: coarse)").matches;

export function MessageList({ listing, view, stale, selection, actions, open }: Props) {
    const element = useRef<HTMLDivElement>(null);
    const { folder, page, searchText } = listing.params;
    const rows = listing.emails ?? [];
    const { cursor, checked } = selection;
    useLayoutEffect(() => element.current?.scrollTo(0, 0), [folder, page, searchText, view.sort, view.order]);
    useLayoutEffect(
        () => element.current?.querySelector(".cursor")?.scrollIntoView({ block: "nearest" }),
        [cursor, view.uid],
    );
    // The keyboard comes back to it from a message that is closed, and from buttons that go with the selection.
    const shown = useRef(false);
    useLayoutEffect(() => {
        const isLost = shown.current && document.activeElement?.matches("body, [hidden] *");
        if (isLost && cursor) element.current?.focus();
        shown.current = true;
    }, [view.uid, checked.length]);

    function click(event: MouseEvent, uid: number) {
        if (stale) return;
        if (event.shiftKey) selection.extend(uid);
        else if (event.ctrlKey || event.metaKey) selection.toggle(uid, true);
        else if ((event.target as Element).closest(".row-check") || (checked.length > 0 && byTouch()))
            selection.toggle(uid);
        else {
            selection.reset(uid);
            open(uid);
        }
    }

    function drag(event: DragEvent, uid: number) {
        const uids = checked.includes(uid) ? checked : [uid];
        dragged.value = actions && ((target) => actions.move(uids, target));
        const label = Object.assign(document.createElement("div"), {
            className: "drag-label",
            textContent: `Move ${counted(uids.length, "message")}`,
        });
        event.dataTransfer!.effectAllowed = "move";
        event.dataTransfer!.setData("application/x-messages", uids.join());
        event.dataTransfer!.setDragImage(document.body.appendChild(label), -8, -8);
        setTimeout(() => label.remove());
    }

    return (
        <div class="list-room" aria-busy={stale}>
            {rows.length === 0 ? (
                <Nothing listing={listing} />
            ) : (
                <div
                    ref={element}
                    class={classes("message-list", checked.length > 0 && "checking")}
                    role="listbox"
                    aria-label="Messages"
                    aria-multiselectable
                    tabIndex={0}
                    aria-activedescendant={rows.some((row) => row.uid === cursor) ? `message-${cursor}` : undefined}
                >
                    {rows.map((row) => (
                        <div
                            key={row.uid}
                            id={`message-${row.uid}`}
                            role="option"
                            draggable
                            class={classes(
                                "message-row",
                                !row.read && "unread",
                                row.uid === cursor && "cursor",
                                checked.includes(row.uid) && "checked",
                            )}
                            aria-selected={
                                checked.length > 0 ? checked.includes(row.uid) : row.uid === view.uid && !stale
                            }
                            onClick={(event) => click(event, row.uid)}
                            onDragStart={(event) => drag(event, row.uid)}
                            onDragEnd={() => (dragged.value = undefined)}
                        >
                            <RowContent row={row} sent={listing.isSentFolder} withSize={view.sort === "size"} />
                        </div>
                    ))}
                </div>
            )}
            <a class="button primary floating-write" href="/compose">
                <Icon name="edit" />
                New message
            </a>
        </div>
    );
}

function RowContent({ row, sent, withSize }: { row: Row; sent: boolean; withSize: boolean }) {
    const person = parseAddress(row.fromOrTo);
    return (
        <>
            <span class="row-check">
                <Avatar {...person} />
                <Icon name="check" />
            </span>
            {!row.read && <span class="unseen">Unread, </span>}
            <span class="row-line">
                <span class="row-person cut" title={person.address}>
                    {sent && "To: "}
                    <bdi>{person.name || person.address}</bdi>
                </span>
                <span class="row-date" title={formatDate(row.unixTime)}>
                    {withSize ? formatSize(row.sizeKB * 1024) : formatShortDate(row.unixTime)}
                </span>
            </span>
            <span class="row-line">
                <span class="row-subject cut">{row.subject || "(No subject)"}</span>
                <span class="row-marks">
                    {row.draft && <Badge tone="warning">Draft</Badge>}
                    {row.highPriority && (
                        <span class="danger">
                            <Icon name="important" label="Important" />
                        </span>
                    )}
                    {row.replied && <Icon name="reply" label="Replied" />}
                    {row.forwarded && <Icon name="forward" label="Forwarded" />}
                    {row.mailReceiptRead && <Icon name="success" label="Read receipt" />}
                    {/* Every draft carries its own state as an attachment. */}
                    {row.hasAttachments && !row.draft && <Icon name="attachment" label="With attachments" />}
                </span>
            </span>
        </>
    );
}

function Nothing({ listing: { params } }: { listing: Listing }) {
    if (params.searchText) {
        const advice =
            (params.searchText.includes(" ") && "Only these words side by side are looked for. Try one of them.") ||
            (params.searchMode === "searchEntireMail"
                ? "Try other words, or another folder."
                : "Try other words, or search the whole message.");
        return <Empty icon="search" title={`Nothing found for “${params.searchText}”`} text={advice} />;
    }
    const folder = findFolder(params.folder);
    const text =
        (folder?.isInbox && "New mail shows up here by itself.") ||
        (folder?.isDrafts && "Save a message while you write it, and finish it later from here.") ||
        (folder?.isSent && "Copies of the messages that you send are kept here.") ||
        (folder?.isDeleted && "Deleted messages wait here until you empty the folder.") ||
        "Drag messages to this folder, or choose “Move to” above a message.";
    return <Empty icon={iconOf(folder)} title="No messages" text={text} />;
}
