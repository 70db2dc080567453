import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { Empty } from "../../common/controls";
import { classes, counted } from "../../common/format";
import { Loaded, useLoad } from "../../common/load";
import { navigate } from "../../common/router";
import { useMedia, useTitle } from "../../common/shell";
import { api } from "../api";
import { titleOf } from "./folder_names";
import { mailChanges, refreshMail } from "./folders";
import { useMailKeys } from "./keys";
import { ListHead, ListNotices, Pager } from "./list_head";
import { MessageActions } from "./message_actions";
import { MessageList } from "./message_list";
import { Reader, ReaderTools } from "./reader";
import { useSelection } from "./selection";
import { type Row, type View, fetchListing, fetchMessage, lastView, mailAddress, viewOf, withMessage } from "./view";

/** A folder's list beside the open message. */
export function Mailbox({ query }: { query: URLSearchParams }) {
    const view = viewOf(query);
    const onePane = useMedia("(max-width: 799px)"); // as in list.css
    const listed = [view.folder, view.page, view.sort, view.order, view.search, view.scope];
    // A search can take minutes. It ends when its reader goes elsewhere; a reload gets what it has found.
    const left = useRef(new AbortController());
    useLayoutEffect(
        () => () => {
            left.current.abort();
            left.current = new AbortController();
        },
        listed,
    );
    const list = useLoad(
        (signal) => api.inTurn((calls) => fetchListing(calls, view, left.current.signal), { signal, quiet: true }),
        listed,
    );
    const loaded = useLoad(
        async (signal) => (view.uid ? fetchMessage(view, signal) : undefined),
        [view.folder, view.uid, view.part, view.as, view.webPictures],
    );
    const message = { ...loaded, data: loaded.failure ? undefined : loaded.data };
    const rows = (!list.stale && list.data?.emails) || [];
    const selection = useSelection(rows, view.uid, listed);
    /** Which end of the page to go on at, after a step over its edge. */
    const [arrival, setArrival] = useState<{ at: 0 | -1; open: boolean }>();

    useTitle(titleOf(view.folder));
    useLayoutEffect(() => void (lastView.value = view), [query]);
    useLayoutEffect(() => mailChanges.listen(list.reload), []);

    const show = (next: View, replace = false) => navigate(mailAddress(next), { replace });
    // One step back leaves the message, however many were read in a row.
    const open = (uid: number) => show(withMessage(view, uid), view.uid !== 0);
    const changeRows = (change: (rows: Row[]) => Row[]) =>
        list.change((old) => ({ ...old, emails: change(old.emails ?? []) }));
    const markRows = (uids: number[], read: boolean) =>
        changeRows((all) => all.map((row) => (uids.includes(row.uid) ? { ...row, read } : row)));

    useLayoutEffect(() => {
        const { uid, isDraft } = message.data ?? {};
        const row = rows.find((one) => one.uid === uid);
        if (!uid || (row ? row.read : isDraft)) return; // what changes the list has an open draft asked for again
        markRows([uid], true);
        refreshMail();
    }, [message.data]);

    // Somebody may have sent the draft that is open here.
    useLayoutEffect(() => {
        const draft = !list.stale && message.data?.isDraft && message.data.uid;
        if (draft && !rows.some((row) => row.uid === draft && row.draft)) message.reload();
    }, [list.data]);

    const actions =
        list.data && !list.stale
            ? new MessageActions(list.data, (uids, change) => {
                  const now = lastView.value; // the person may have gone on meanwhile
                  if (now.folder !== view.folder) return;
                  const next = successor(rows, selection.cursor, uids);
                  const isGone = change === "deleted" || change === "moved";
                  if (isGone) changeRows((all) => all.filter((row) => !uids.includes(row.uid)));
                  else markRows(uids, change === "read");
                  selection.reset(isGone ? next : selection.cursor);
                  if (change === "read" || !uids.includes(now.uid) || location.pathname !== "/mail") return;
                  // Opening marks as read, so it takes the setting.
                  show(withMessage(now, change === "deleted" && message.data?.openNextAfterDelete ? next : 0), true);
              })
            : undefined;

    function goTo(row: Row | undefined, opening: boolean) {
        if (!row) return;
        selection.reset(row.uid);
        if (opening) open(row.uid);
    }

    /** What goes to the message before (-1) or after (1) the cursor, where there is one. */
    function stepper(step: -1 | 1): (() => void) | undefined {
        if (!list.data || rows.length === 0) return undefined;
        const opening = !onePane || view.uid !== 0;
        const at = rows.findIndex((row) => row.uid === selection.cursor);
        const row = rows[at < 0 ? 0 : at + step];
        if (row) return () => goTo(row, opening);
        const page = list.data.params.page + step;
        if (page < 1 || page > list.data.pageCount) return undefined;
        return () => {
            setArrival({ at: step > 0 ? 0 : -1, open: opening });
            show({ ...view, page }, true);
        };
    }
    useLayoutEffect(() => {
        if (!arrival || list.stale) return;
        setArrival(undefined);
        goTo(rows.at(arrival.at), arrival.open);
    }, [list.data]);

    useMailKeys({ view, rows, selection, actions, stepper, open, close: () => show(withMessage(view, 0)) });

    const several = selection.checked.length > 0 && !onePane;
    return (
        <div class={classes("mailbox", view.uid && "reading")}>
            <section class="list-pane" aria-label="Message list">
                <ListHead
                    view={view}
                    listing={list.stale ? undefined : list.data}
                    selection={selection}
                    actions={actions}
                    show={show}
                />
                {list.data && <ListNotices listing={list.data} failure={list.failure} />}
                <Loaded load={list}>
                    {(listing) => (
                        <>
                            <MessageList
                                listing={listing}
                                view={view}
                                stale={list.stale}
                                selection={selection}
                                actions={actions}
                                open={open}
                            />
                            <Pager listing={listing} turnTo={(page) => show({ ...withMessage(view, 0), page })} />
                        </>
                    )}
                </Loaded>
            </section>
            <section class="reader-pane" aria-label="Message">
                {several && (
                    <Empty
                        icon="check"
                        title={`${counted(selection.checked.length, "message")} selected`}
                        text="Use the buttons above the list, or drag them to a folder."
                    />
                )}
                {!several && !view.uid && (
                    <Empty
                        icon="mailOpen"
                        title="No message is open"
                        text={rows.length > 0 ? "Choose one from the list to read it here." : undefined}
                    />
                )}
                <div class="reader" hidden={several || !view.uid}>
                    {view.uid !== 0 && (
                        <ReaderTools
                            view={view}
                            message={message.data}
                            actions={actions}
                            stepper={stepper}
                            show={show}
                        />
                    )}
                    {view.uid !== 0 && <Loaded load={message}>{() => null}</Loaded>}
                    <Reader view={view} message={message.data} stale={message.stale} />
                </div>
            </section>
        </div>
    );
}

/** The message that takes the place of `uid` when `gone` have left, or 0. */
function successor(rows: Row[], uid: number, gone: number[]): number {
    const at = Math.max(
        0,
        rows.findIndex((row) => row.uid === uid),
    );
    return [...rows.slice(at), ...rows.slice(0, at).reverse()].find((row) => !gone.includes(row.uid))?.uid ?? 0;
}
