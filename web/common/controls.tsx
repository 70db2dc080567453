import type { ComponentChildren, JSX } from "preact";
import { useRef, useState } from "preact/hooks";
import { Problem } from "./api";
import { classes } from "./format";
import { Icon, type IconName } from "./icons";
import { attempt, complain } from "./messages";

export interface ButtonProps {
    label: string;
    icon?: IconName;
    /** Shows the icon alone; the label is its name and tip. */
    iconOnly?: boolean;
    look?: "primary" | "danger" | "quiet";
    class?: string;
    submit?: boolean;
    disabled?: boolean;
    busy?: boolean;
    pressed?: boolean;
    opensMenu?: boolean;
    autofocus?: boolean;
    /** While a promise that it answers is open the button shows a wait; a failure is told to the person. */
    onClick?: (event: JSX.TargetedMouseEvent<HTMLButtonElement>) => unknown;
}

export function Button({ label, icon, iconOnly, look, submit, onClick, ...props }: ButtonProps) {
    const [working, setWorking] = useState(false);
    const busy = props.busy || working;
    async function click(event: JSX.TargetedMouseEvent<HTMLButtonElement>) {
        if (busy) return event.preventDefault();
        const result = onClick?.(event);
        if (!(result instanceof Promise)) return;
        setWorking(true);
        await attempt(() => result);
        setWorking(false);
    }
    return (
        <button
            type={submit ? "submit" : "button"}
            class={classes("button", look ?? (iconOnly && "quiet"), iconOnly && "icon-only", props.class)}
            title={iconOnly ? label : undefined}
            aria-label={iconOnly ? label : undefined}
            aria-busy={busy || undefined}
            aria-pressed={props.pressed}
            aria-haspopup={props.opensMenu ? "menu" : undefined}
            disabled={props.disabled}
            autofocus={props.autofocus}
            onClick={click}
        >
            {icon && <Icon name={icon} />}
            {!iconOnly && <span>{label}</span>}
            {props.opensMenu && !icon && <Icon name="chevronDown" />}
        </button>
    );
}

export type Tone = "info" | "success" | "warning" | "danger";

const toneIcons: Record<Tone, IconName> = { info: "info", success: "success", warning: "warning", danger: "warning" };

/** A banner in the page, with buttons for what can be done about it. */
export function Notice({
    tone = "info",
    children,
    actions,
}: {
    tone?: Tone;
    children: ComponentChildren;
    actions?: ComponentChildren;
}) {
    return (
        <div class={`notice ${tone}`} role={tone === "danger" ? "alert" : "status"}>
            <Icon name={toneIcons[tone]} />
            <div class="notice-text">{children}</div>
            {actions && <div class="row">{actions}</div>}
        </div>
    );
}

export function Badge({ tone, children }: { tone?: Tone; children: ComponentChildren }) {
    return <span class={classes("badge", tone)}>{children}</span>;
}

/** Stands where there is nothing yet, and says what to do. */
export function Empty({
    icon,
    title,
    text,
    children,
}: {
    icon: IconName;
    title: string;
    text?: string;
    children?: ComponentChildren;
}) {
    return (
        <div class="empty">
            <span class="empty-icon">
                <Icon name={icon} />
            </span>
            <strong>{title}</strong>
            {text && <p>{text}</p>}
            {children}
        </div>
    );
}

export function Waiting() {
    return <div class="waiting" role="status" aria-label="Loading" />;
}

export function SearchBox({
    label,
    value,
    onInput,
    maxLength,
}: {
    label: string;
    value: string;
    onInput: (text: string) => void;
    maxLength?: number;
}) {
    return (
        <label class="search-box">
            <Icon name="search" />
            <input
                type="search"
                aria-label={label}
                placeholder={label}
                value={value}
                maxLength={maxLength}
                onInput={(event) => onInput(event.currentTarget.value)}
            />
        </label>
    );
}

/** A browser makes of a folder a file that nobody can read. */
function filesOf({ items, files }: DataTransfer): File[] {
    const dropped = [...items].filter(({ kind }) => kind === "file");
    const isFolder = dropped.map((item) => item.webkitGetAsEntry()?.isDirectory);
    if (isFolder.includes(true)) complain(new Problem("A folder cannot be added. Drop the files that it holds."));
    return [...files].filter((_, at) => !isFolder[at]);
}

/** Takes the files that are dropped on its content. */
export function DropZone({
    text,
    onFiles,
    children,
}: {
    text: string;
    onFiles: (files: File[]) => void;
    children: ComponentChildren;
}) {
    const [over, setOver] = useState(false);
    const depth = useRef(0); // entering a child comes before leaving its parent
    const onDrag = (step: number) => (event: DragEvent) => {
        if (!event.dataTransfer?.types.includes("Files")) return;
        event.preventDefault();
        event.stopPropagation();
        depth.current = event.type === "drop" ? 0 : depth.current + step;
        setOver(depth.current > 0);
        if (event.type === "drop") onFiles(filesOf(event.dataTransfer));
    };
    return (
        <div
            class="drop-zone"
            onDragEnterCapture={onDrag(1)}
            onDragOverCapture={onDrag(0)}
            onDragLeaveCapture={onDrag(-1)}
            onDropCapture={onDrag(0)}
        >
            {children}
            {over && <div class="drop-hint">{text}</div>}
        </div>
    );
}

let lastId = 0;

/** An element id that no other has, also not in a dialog, which is a tree of its own. */
export const useUniqueId = () => useState(() => `element-${++lastId}`)[0];
