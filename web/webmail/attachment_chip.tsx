import type { ComponentChildren } from "preact";
import { useState } from "preact/hooks";
import { formatSize } from "../common/format";
import { Icon, type IconName } from "../common/icons";
import { attempt } from "../common/messages";

export function iconOfFile(name: string): IconName {
    if (/\.(png|jpe?g|gif|webp|svg|heic|bmp)$/i.test(name)) return "image";
    if (/\.(zip|gz|7z|tar|rar)$/i.test(name)) return "archive";
    return /\.(pdf|txt|docx?|odt|md|csv|xlsx?)$/i.test(name) ? "fileText" : "file";
}

/** What tells similar names apart often stands at their end, so a long one is cut before that. */
function FileName({ name }: { name: string }) {
    const letters = Array.from(name);
    const end = letters.length > 20 ? letters.splice(-8) : [];
    return (
        <span class="file-name" dir="auto">
            <span class="cut">{letters.join("")}</span>
            {end.join("")}
        </span>
    );
}

interface Props {
    name: string;
    sizeBytes: number;
    isAttachedMail?: boolean;
    /** While it is being uploaded. */
    progress?: number;
    onOpen?: () => Promise<unknown>;
    children?: ComponentChildren;
}

export function AttachmentChip({ name, sizeBytes, isAttachedMail, progress, onOpen, children }: Props) {
    const [busy, setBusy] = useState(false);
    async function open() {
        setBusy(true);
        await attempt(onOpen!);
        setBusy(false);
    }
    return (
        <li class="attachment">
            <button type="button" title={name} disabled={!onOpen} onClick={() => busy || open()}>
                <Icon name={isAttachedMail ? "mail" : iconOfFile(name)} />
                <FileName name={name || "(No subject)"} />
                {progress === undefined ? (
                    <span class="hint">{busy ? "Fetching…" : formatSize(sizeBytes)}</span>
                ) : (
                    <progress value={progress} aria-label="Uploaded" />
                )}
            </button>
            {children}
        </li>
    );
}
