/**
 * Ends every line of formatted text with a break, which changes nothing in its look. The editor writes a line as a
 * division, and the server, when it makes plain text of it, would join those without one.
 */
export function withLineBreaks(html: string): string {
    const { body } = new DOMParser().parseFromString(`<body>${html}`, "text/html");
    for (const line of body.querySelectorAll("div, li")) {
        const isText = line.textContent.trim() && !line.querySelector("br, div, li, p, table");
        if (isText) line.append(line.ownerDocument.createElement("br"));
    }
    return body.innerHTML;
}
