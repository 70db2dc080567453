/** Hands content to the browser's downloads. */
export function saveFile(content: Blob, name: string) {
    const link = document.createElement("a");
    // Without its type: a stranger's file must never be opened as a page of this origin.
    link.href = URL.createObjectURL(new Blob([content], { type: "application/octet-stream" }));
    link.download = name;
    link.click();
    setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}

/** Opens the system's file picker. Answers no files when it is cancelled. */
export function pickFiles({ accept = "", multiple = false } = {}): Promise<File[]> {
    return new Promise((resolve) => {
        const input = Object.assign(document.createElement("input"), { type: "file", accept, multiple });
        input.onchange = input.oncancel = () => resolve([...(input.files ?? [])]);
        input.click();
    });
}
