import { useLayoutEffect } from "preact/hooks";
import { attempt } from "../../common/messages";
import { navigate } from "../../common/router";
import type { MessageActions } from "./message_actions";
import type { Selection } from "./selection";
import { type Row, type View, composeAddress } from "./view";

interface Mail {
    view: View;
    rows: Row[];
    selection: Selection;
    actions?: MessageActions;
    stepper: (step: -1 | 1) => (() => void) | undefined;
    open: (uid: number) => void;
    close: () => void;
}

/** The keys of a mail program. Within a message the arrows scroll it. */
export function useMailKeys(mail: Mail) {
    useLayoutEffect(() => {
        function press(event: KeyboardEvent) {
            const target = event.target as Element;
            if (event.altKey || target.closest("dialog, select, input:not([type=checkbox])")) return;
            const work = workFor(event, target, mail);
            if (!work) return;
            event.preventDefault();
            attempt(work);
        }
        document.addEventListener("keydown", press);
        return () => document.removeEventListener("keydown", press);
    });
}

function workFor(
    event: KeyboardEvent,
    target: Element,
    { view, rows, selection, actions, stepper, open, close }: Mail,
) {
    const at = rows.findIndex((row) => row.uid === selection.cursor);
    const row = rows[at];
    const inList = target.matches("body, main, .message-list");
    const focus = (selector: string) => document.querySelector<HTMLElement>(selector)?.focus();

    switch (event.key) {
        case "ArrowDown":
        case "ArrowUp": {
            if (target.closest(".reader-scroll")) return undefined;
            const step = event.key === "ArrowDown" ? 1 : -1;
            const next = rows[at + step];
            return () => {
                focus(".message-list");
                if (!event.shiftKey) stepper(step)?.();
                else if (next) selection.extend(next.uid);
            };
        }
        case "Enter":
            if (!inList || !row) return undefined;
            if (row.draft) return () => navigate(composeAddress("edit", view.folder, row.uid));
            return () => (row.uid === view.uid ? focus(".reader-scroll") : open(row.uid));
        case " ":
            return inList && row && (() => selection.toggle(row.uid));
        case "a":
            return inList && (event.ctrlKey || event.metaKey) && selection.checkAll;
        case "Delete": {
            const single = view.part ? 0 : view.uid || (target.matches(".message-list") && row?.uid);
            const uids = selection.checked.length > 0 ? selection.checked : single && [single];
            return uids && !event.repeat && (() => actions?.delete(uids));
        }
        case "Escape":
            if (selection.checked.length > 0) return () => selection.reset(selection.cursor);
            return view.uid && close;
    }
    return undefined;
}
