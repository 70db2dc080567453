import { api } from "./api";

// The server lends the pictures of mail to this page: their addresses open nothing else, and end with the session or
// with the mail. So whatever is pasted gets a copy of its own.

export const isLent = (address: string) =>
    isShownFile(address) || (api.isLink(address) && /\/(Email|Compose)Attachment\?/.test(address));

/** Pictures of this computer stand in a text before they are stored. The addresses that they have there end with it. */
const shownFiles = new Map<string, File>();

export const isShownFile = (address: string) => address.startsWith("blob:");

export function showFile(file: File): string {
    const address = URL.createObjectURL(file);
    shownFiles.set(address, file);
    return address;
}

export function endShownFiles() {
    for (const address of shownFiles.keys()) URL.revokeObjectURL(address);
    shownFiles.clear();
}

/** Whether a picture stands in the address itself, which many mail programs don't show. */
export const isEmbedded = (address: string) => /^data:image\/[\w.+-]+;base64,/i.test(address);

function decode(address: string): Blob | undefined {
    const [head, content] = address.split(",") as [string, string];
    try {
        const bytes = Uint8Array.from(atob(decodeURIComponent(content)), (sign) => sign.charCodeAt(0));
        return new Blob([bytes], { type: head.slice("data:".length, head.indexOf(";")) });
    } catch {
        return undefined;
    }
}

/** The pictures that were copied last, since their mail may be gone when they are pasted. */
const copied = new Map<string, Promise<Blob | undefined>>();

export function noteCopied(selection: Selection | null) {
    copied.clear();
    for (let i = 0; i < (selection?.rangeCount ?? 0); ++i) {
        for (const { src } of selection!.getRangeAt(i).cloneContents().querySelectorAll("img")) {
            if (!isLent(src)) continue;
            const content = fetchPicture(src);
            content.catch(() => copied.delete(src));
            copied.set(src, content);
        }
    }
}

/** Answers nothing when it is gone. */
export async function fetchPicture(address: string): Promise<File | undefined> {
    const content = isEmbedded(address)
        ? decode(address)
        : await (shownFiles.get(address) ?? copied.get(address) ?? api.follow(address));
    if (!content || content instanceof File) return content;
    const [type, kind] = /^image\/(\w+)[^;]*/.exec(content.type) ?? ["image/png", "png"];
    return new File([content], `picture.${kind === "jpeg" ? "jpg" : kind}`, { type });
}

/** Keeps a picture within the text itself. */
export const asDataAddress = (file: File) =>
    new Promise<string>((resolve, reject) => {
        const reader = new FileReader();
        reader.onload = () => resolve(String(reader.result));
        reader.onerror = () => reject(reader.error);
        reader.readAsDataURL(file);
    });
