// A folder's name holds those above it, with dots between. The server keeps it as mail programs write it, in IMAP's
// modified UTF-7: "Entw&APw-rfe".

export const sameName = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();
export const isBelow = (name: string, parent: string) => name.toLowerCase().startsWith(`${parent.toLowerCase()}.`);
export const parentOf = (name: string) => name.split(".").slice(0, -1).join(".");
export const ownNameOf = (name: string) => name.split(".").at(-1)!;

/** For people: the own name, and the whole. */
export const titleOf = (name: string) => decode(ownNameOf(name));
export const pathOf = (name: string) => name.split(".").map(decode).join(" / ");

/** The own name that stands for a title. */
export function nameFor(title: string): string {
    return title
        .trim()
        .replaceAll("&", "&-")
        .replace(/[^ -~]+/g, (run) => {
            const bytes = run
                .split("")
                .map((unit) => String.fromCharCode(unit.charCodeAt(0) >> 8, unit.charCodeAt(0) & 255));
            return `&${btoa(bytes.join("")).replaceAll("=", "").replaceAll("/", ",")}-`;
        });
}

/** What is not written that way, such as "R&D-Team", stays as it is. */
function decode(name: string): string {
    return name.replace(/&([A-Za-z\d+,]*)-/g, (whole, letters: string) => {
        if (!letters) return "&";
        if (![0, 3, 6].includes(letters.length % 8)) return whole;
        const bytes = Uint8Array.from(atob(letters.replaceAll(",", "/")), (byte) => byte.charCodeAt(0));
        return new TextDecoder("utf-16be").decode(bytes);
    });
}
