import { Button } from "./controls";
import { confirm, rescueFocus } from "./dialog";
import { counted } from "./format";
import { tell } from "./messages";

interface Props {
    /** What is deleted, in the singular and, where an "s" does not make it, the plural. */
    noun: string;
    plural?: string;
    names: string[];
    warning?: string;
    remove: () => Promise<unknown>;
    reload: () => Promise<void>;
}

/** Asks, deletes the selected rows of a list, and shows what is left, also after a failure. */
export function DeleteButton({ noun, plural, names, warning = "This cannot be undone.", remove, reload }: Props) {
    async function ask() {
        const what = names.length === 1 ? `the ${noun} “${names[0]}”` : counted(names.length, noun, plural);
        if (!(await confirm({ title: `Delete ${what}?`, text: warning, action: "Delete", danger: true }))) return;
        await remove().finally(reload);
        requestAnimationFrame(rescueFocus); // this button goes with the selection
        tell(`${counted(names.length, noun, plural)} deleted.`);
    }
    return <Button label="Delete" icon="trash" onClick={ask} />;
}
