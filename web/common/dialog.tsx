import { type ComponentChildren, render } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { Button } from "./controls";
import { classes } from "./format";

const closers = new Set<() => void>();

/** Where the focused control has gone, the keyboard goes on in the page and not at its very beginning. */
export function rescueFocus() {
    if (document.activeElement === document.body) document.querySelector("main")?.focus({ preventScroll: true });
}

/** Shows what `draw` makes above the page, until it calls `close`. Answers what that was given. */
export function openDialog<T = void>(draw: (close: (result?: T) => void) => ComponentChildren): Promise<T | undefined> {
    return new Promise((resolve) => {
        const host = document.body.appendChild(document.createElement("div"));
        function close(result?: T) {
            closers.delete(close);
            render(null, host);
            host.remove();
            rescueFocus();
            resolve(result);
        }
        closers.add(close);
        render(draw(close), host);
    });
}

/** Dialogs belong to the page that opened them, and go with it. */
export function closeDialogs() {
    for (const close of [...closers]) close();
}

interface ModalProps {
    label: string;
    class: string;
    /** Escape was pressed. */
    onCancel?: () => void;
    /** A click beside it cancels too. */
    light?: boolean;
    onOpen?: (element: HTMLDialogElement) => void;
    children: ComponentChildren;
}

/** The browser's modal dialog, open for as long as it is drawn. */
export function Modal({ label, onCancel, light, onOpen, children, ...props }: ModalProps) {
    const element = useRef<HTMLDialogElement>(null);
    useLayoutEffect(() => {
        const dialog = element.current!;
        dialog.showModal();
        onOpen?.(dialog);
        return () => dialog.close(); // gives the focus back
    }, []);
    function cancel(event: Event) {
        if (event.target !== element.current) return; // a file picker's
        event.preventDefault();
        onCancel?.();
    }
    return (
        <dialog
            ref={element}
            class={props.class}
            aria-label={label}
            onCancel={cancel}
            // Browsers close it on a second Escape without asking.
            onClose={() => element.current?.isConnected && !element.current.open && element.current.showModal()}
            onClick={(event) => light && cancel(event)}
        >
            {children}
        </dialog>
    );
}

interface DialogProps {
    title: string;
    wide?: boolean;
    onCancel: () => void;
    /** Called by a button with `submit`, and by Enter in a field. */
    onSubmit?: () => void;
    buttons: ComponentChildren;
    children: ComponentChildren;
}

/** Browsers begin at the body itself where it scrolls. */
function focusFirstField(dialog: HTMLDialogElement) {
    if (document.activeElement?.matches(".dialog-body"))
        dialog.querySelector<HTMLElement>(":is(input, select, textarea):enabled")?.focus();
}

export function Dialog({ title, wide, onCancel, onSubmit, buttons, children }: DialogProps) {
    return (
        <Modal label={title} class={classes("dialog", wide && "wide")} onCancel={onCancel} onOpen={focusFirstField}>
            <form
                noValidate
                onSubmit={(event) => {
                    event.preventDefault();
                    onSubmit?.();
                }}
            >
                <h2>{title}</h2>
                <div class="dialog-body">{children}</div>
                <div class="dialog-buttons">{buttons}</div>
            </form>
        </Modal>
    );
}

export interface Question {
    title: string;
    text: string;
    /** The label of the button that says yes. */
    action: string;
    cancel?: string;
    danger?: boolean;
}

export async function confirm({ title, text, action, cancel = "Cancel", danger }: Question): Promise<boolean> {
    const answer = await openDialog<boolean>((close) => (
        <Dialog
            title={title}
            onCancel={close}
            onSubmit={() => close(true)}
            buttons={
                <>
                    <Button label={cancel} autofocus={danger} onClick={() => close()} />
                    <Button label={action} look={danger ? "danger" : "primary"} submit autofocus={!danger} />
                </>
            }
        >
            <p>{text}</p>
        </Dialog>
    ));
    return answer === true;
}

export const confirmDiscard = () =>
    confirm({
        title: "Discard your changes?",
        text: "What you entered here has not been saved.",
        action: "Discard",
        cancel: "Keep editing",
        danger: true,
    });
