import { isAbort, sentenceOf } from "./api";
import { Icon } from "./icons";
import { Store, useStore } from "./store";

interface Message {
    text: string;
    failed: boolean;
}

const shown = new Store<Message[]>([]);

function dismiss(message: Message) {
    shown.value = shown.value.filter((other) => other !== message);
}

function show(message: Message, milliseconds: number) {
    shown.value = [...shown.value.filter((other) => other.failed && other.text !== message.text).slice(-2), message];
    setTimeout(() => dismiss(message), milliseconds);
}

/** Says in passing that something is done. */
export function tell(text: string) {
    show({ text, failed: false }, 4000);
}

export function complain(error: unknown) {
    if (!isAbort(error)) show({ text: sentenceOf(error), failed: true }, 12_000);
}

/** Runs what has no form to show its failure in. Answers whether it worked. */
export async function attempt(work: () => unknown): Promise<boolean> {
    try {
        await work();
        return true;
    } catch (error) {
        complain(error);
        return false;
    }
}

export function Messages() {
    return (
        <div class="toasts" aria-live="polite">
            {useStore(shown).map((message) => (
                <div class={message.failed ? "toast failed" : "toast"} key={message}>
                    <Icon name={message.failed ? "warning" : "success"} />
                    <span>{message.text}</span>
                    <button type="button" aria-label="Dismiss" onClick={() => dismiss(message)}>
                        <Icon name="close" />
                    </button>
                </div>
            ))}
        </div>
    );
}
