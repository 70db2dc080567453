import { useLayoutEffect, useState } from "preact/hooks";
import { Button, Notice, SearchBox } from "../../common/controls";
import { counted, formatNumber } from "../../common/format";
import { MenuButton, type MenuItems } from "../../common/menu";
import { tell } from "../../common/messages";
import { DrawerButton } from "../../common/shell";
import { api } from "../api";
import { folderMenu } from "./folder_actions";
import { titleOf } from "./folder_names";
import { findFolder, refreshMail } from "./folders";
import { ActionButtons, type MessageActions } from "./message_actions";
import type { Selection } from "./selection";
import { type Listing, type View, withMessage } from "./view";

// What stands around the rows of the message list.

interface Props {
    view: View;
    listing?: Listing;
    selection: Selection;
    actions?: MessageActions;
    show: (view: View) => void;
}

const sorts = { date: "Date", from: "Sender", to: "Recipient", subject: "Subject", size: "Size" };
const scopes = { searchSubject: "Subject", searchHeader: "Headers", searchEntireMail: "Whole message" };

export async function fetchFromOtherMailboxes() {
    await api.post("pop3retrievaltrigger");
    tell("Your other mailboxes are being checked.");
}

export function ListHead({ view, listing, selection, actions, show }: Props) {
    const folder = findFolder(view.folder);
    const rows = listing?.emails ?? [];
    const { checked } = selection;
    const all = checked.length > 0 && checked.length === rows.length;

    function sortMenu(): MenuItems {
        const by = (sort: string, order: string) => () => show({ ...view, sort, order, page: 1 });
        const [down, up] = { date: ["Newest first", "Oldest first"], size: ["Largest first", "Smallest first"] }[
            view.sort
        ] ?? ["Z to A", "A to Z"];
        return [
            ...Object.entries(sorts).map(([sort, label]) => ({
                label,
                checked: sort === view.sort,
                run: by(sort, sort === "date" || sort === "size" ? "down" : "up"),
            })),
            "-",
            { label: down!, checked: view.order === "down", run: by(view.sort, "down") },
            { label: up!, checked: view.order !== "down", run: by(view.sort, "up") },
        ];
    }
    const moreMenu = (): MenuItems => [
        listing?.canTriggerPop3Retrievals && {
            label: "Fetch from other mailboxes",
            icon: "download",
            run: fetchFromOtherMailboxes,
        },
        "-",
        ...(folder ? folderMenu(folder) : []),
    ];

    return (
        <header class="list-head">
            <div class="bar">
                <DrawerButton />
                <h1 class="grow cut">{titleOf(view.folder)}</h1>
                <Button label="Check for new mail" icon="refresh" iconOnly onClick={refreshMail} />
                <MenuButton label="Sort" icon="sort" iconOnly items={sortMenu} />
                <MenuButton label="Folder options" icon="more" iconOnly items={moreMenu} />
            </div>
            <Search view={view} show={show} />
            <div class="selection-bar">
                <input
                    type="checkbox"
                    aria-label="Select all on this page"
                    disabled={rows.length === 0}
                    checked={all}
                    indeterminate={checked.length > 0 && !all}
                    onClick={() => (checked.length > 0 ? selection.reset(view.uid) : selection.checkAll())}
                />
                <span class="hint grow cut" role="status">
                    {checked.length > 0 ? `${checked.length} selected` : listing && summaryOf(listing)}
                </span>
                {checked.length > 0 && actions && (
                    <ActionButtons
                        actions={actions}
                        uids={checked}
                        read={rows.every((row) => row.read || !checked.includes(row.uid))}
                    />
                )}
                {checked.length === 0 && view.search && (
                    <Button label="End search" look="quiet" onClick={() => show({ ...view, search: "", page: 1 })} />
                )}
            </div>
        </header>
    );
}

function summaryOf({ params, mailCount, unreadCount }: Listing): string {
    if (params.searchText) return `${counted(mailCount, "message")} found`;
    return counted(mailCount, "message") + (unreadCount > 0 ? `, ${formatNumber(unreadCount)} unread` : "");
}

function Search({ view, show }: Pick<Props, "view" | "show">) {
    const [text, setText] = useState(view.search);
    const [scope, setScope] = useState(view.scope);
    useLayoutEffect(() => setText(view.search), [view.search, view.folder]);
    useLayoutEffect(() => setScope(view.scope), [view.scope]);
    const find = (search: string, scope: string) =>
        show({ ...withMessage(view, 0), search: search.trim(), scope, page: 1 });
    function type(typed: string) {
        setText(typed);
        if (!typed && view.search) find("", scope);
    }
    function choose(chosen: string) {
        setScope(chosen);
        if (text.trim()) find(text, chosen);
    }
    return (
        <form
            class="mail-search"
            role="search"
            onSubmit={(event) => {
                event.preventDefault();
                find(text, scope);
            }}
        >
            <SearchBox label="Search" value={text} onInput={type} maxLength={40} />
            <select aria-label="Search in" value={scope} onChange={(event) => choose(event.currentTarget.value)}>
                {Object.entries(scopes).map(([value, label]) => (
                    <option value={value}>{label}</option>
                ))}
            </select>
        </form>
    );
}

export function ListNotices({ listing, failure }: { listing: Listing; failure?: string }) {
    if (failure) return <Notice tone="warning">{failure}</Notice>;
    if (listing.accountFull)
        return (
            <Notice tone="danger">Your mailbox is full and takes no new mail. Delete what you no longer need.</Notice>
        );
    return listing.accountNearlyFull ? <Notice tone="warning">Your mailbox is nearly full.</Notice> : null;
}

export function Pager({
    listing: {
        params: { page },
        pageCount,
    },
    turnTo,
}: {
    listing: Listing;
    turnTo: (page: number) => void;
}) {
    const [typed, setTyped] = useState<string>();
    if (pageCount <= 1) return null;
    function jump(event: Event) {
        event.preventDefault();
        if (typed) turnTo(Math.min(pageCount, Math.max(1, parseInt(typed) || page)));
        setTyped(undefined);
    }
    return (
        <form class="pager" onSubmit={jump}>
            <Button
                label="Previous page"
                icon="chevronLeft"
                iconOnly
                disabled={page <= 1}
                onClick={() => turnTo(page - 1)}
            />
            <label class="row hint">
                Page
                <input
                    inputMode="numeric"
                    value={typed ?? page}
                    style={{ width: `${String(pageCount).length + 3}ch` }}
                    onInput={(event) => setTyped(event.currentTarget.value)}
                    onBlur={jump}
                />
                of {formatNumber(pageCount)}
            </label>
            <Button
                label="Next page"
                icon="chevronRight"
                iconOnly
                disabled={page >= pageCount}
                onClick={() => turnTo(page + 1)}
            />
        </form>
    );
}
