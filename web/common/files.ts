/** Hands content to the browser's downloads. */
export function saveFile(content: Blob, name: string) {
    // Without its type: a stranger's file must never be opened as a page of this origin.
    const address = URL.createObjectURL(new Blob([content], { type: "application/octet-stream" }));
    saveFrom(address, name);
    setTimeout(() => URL.revokeObjectURL(address), 60_000);
}

/** Has the browser fetch a file by itself, however large it is. */
export const saveFrom = (address: string, name: string) =>
    Object.assign(document.createElement("a"), { href: address, download: name }).click();

/** Opens the system's file picker. Answers no files when it is cancelled. */
export function pickFiles({ accept = "", multiple = false } = {}): Promise<File[]> {
    return new Promise((resolve) => {
        const input = Object.assign(document.createElement("input"), { type: "file", accept, multiple });
        input.onchange = input.oncancel = () => resolve([...(input.files ?? [])]);
        input.click();
    });
}
