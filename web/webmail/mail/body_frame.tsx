import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { withQuery } from "../../common/api";
import { navigate } from "../../common/router";
import { api } from "../api";
import { hasOwnColours } from "../own_colours";
import { noteCopied } from "../pictures";
import { type Message, writeToAddress } from "./view";

// Nothing runs in the frame, for it lacks "allow-scripts". That is why it may share the page's origin, so that the
// page can measure it and follow its links to the form for writing.
const sandbox = "allow-same-origin allow-popups allow-popups-to-escape-sandbox allow-top-navigation-by-user-activation";

/** Where the sender has said in which direction it is read. Elsewhere each paragraph's own text does. */
const directed = "[dir=ltr i], [dir=rtl i], [style*='direction:' i]";

const emptyPage = `<!doctype html><html><meta name="referrer" content="no-referrer"><style>
html { color-scheme: light dark; overflow-y: hidden; font: 15px/1.55 system-ui, sans-serif; color: #1a1d27; --link: #3049c6; --quote: #5d6476 }
body { display: flow-root; margin: 0; overflow-wrap: break-word }
a { color: var(--link) }
img { max-width: 100%; object-fit: contain }
pre { white-space: pre-wrap }
hr { border: 0; border-top: 1px solid #8885 }
blockquote { margin: 0.6em 0; padding-left: 1em; border-left: 2px solid #8886 }
/* Browsers choose these marks by depth, and take a minute over thousands that are never closed. */
q::before { content: "“" }
q::after { content: "”" }
html:not(.text, .source) :is(body, p, div, section, article, center, h1, h2, h3, h4, h5, h6, blockquote, pre, dt, dd, th, td, li) { unicode-bidi: var(--directed, plaintext) }
li { text-align: -webkit-match-parent; text-align: match-parent }
:is(${directed}) { --directed: isolate }
[dir=auto i] { --directed: plaintext }
.text pre { margin: 0; font: inherit; overflow-wrap: anywhere; unicode-bidi: plaintext }
.text pre.columns { font: 13px/1.55 ui-monospace, monospace }
.quoted, .absent { color: var(--quote) }
.source pre { margin: 0; font: 12.5px/1.5 ui-monospace, monospace; overflow-wrap: anywhere }
@media print {
    html { overflow: visible }
}
@media (prefers-color-scheme: dark) {
    html:not(.paper) { color: #e9ebf1; --link: #a2b2ff; --quote: #9ba2b4 }
    .html :not(a) { color: inherit !important; background: none !important }
    .html a { color: var(--link) !important; background: none !important }
    .paper { color-scheme: light; background: #fff; padding: 14px }
    .paper:has(> [bgcolor]) { padding: 0 }
}</style><body></body></html>`;

/** A stranger's message, in a frame as high as its content. */
export function BodyFrame({ message }: { message?: Message }) {
    const frame = useRef<HTMLIFrameElement>(null);
    const [page, setPage] = useState<Document>();

    useLayoutEffect(() => {
        if (!page || message?.body === undefined) return page?.body.replaceChildren();
        const body = prepare(message);
        page.documentElement.className = message.view === "html" && hasOwnColours(body) ? "paper" : message.view;
        frame.current!.dataset.paper = String(page.documentElement.className === "paper");
        page.body.replaceWith(body);
        fit(frame.current!, page);
        const observer = new ResizeObserver(() =>
            requestAnimationFrame(() => frame.current && fit(frame.current, page)),
        );
        observer.observe(page.documentElement);
        return () => observer.disconnect();
    }, [page, message]);

    // A frame is not parted among sheets of paper, so its document is printed in its place.
    const paper = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => {
        if (!page) return;
        const root = paper.current!.shadowRoot ?? paper.current!.attachShadow({ mode: "open" });
        const begin = () => root.replaceChildren(document.importNode(page.documentElement, true));
        const end = () => root.replaceChildren();
        addEventListener("beforeprint", begin);
        addEventListener("afterprint", end);
        return () => {
            removeEventListener("beforeprint", begin);
            removeEventListener("afterprint", end);
        };
    }, [page]);

    function loaded() {
        const inner = frame.current!.contentDocument!;
        inner.addEventListener("click", (event) => {
            const link = (event.target as Element).closest("a");
            if (link?.target !== "_parent") return;
            event.preventDefault();
            navigate(link.getAttribute("href")!);
        });
        inner.addEventListener("copy", () => noteCopied(inner.getSelection()));
        inner.addEventListener("keydown", ({ key, repeat }) =>
            frame.current!.dispatchEvent(new KeyboardEvent("keydown", { key, repeat, bubbles: true })),
        );
        setPage(inner);
    }
    return (
        <>
            <iframe
                ref={frame}
                class="body-frame"
                title="Text of the message"
                sandbox={sandbox}
                srcdoc={emptyPage}
                referrerpolicy="no-referrer"
                onLoad={loaded}
            />
            <div ref={paper} class="body-on-paper" />
        </>
    );
}

/** Shrinks a layout that is wider than the frame, down to half, and gives the frame its height. */
function fit(frame: HTMLIFrameElement, { documentElement: root, body }: Document) {
    body.style.removeProperty("zoom");
    if (root.scrollWidth > root.clientWidth)
        body.style.setProperty("zoom", String(Math.max(0.5, body.clientWidth / body.scrollWidth)));
    const scrollBar = root.scrollWidth > root.clientWidth ? 16 : 0;
    frame.style.height = `${Math.ceil(root.getBoundingClientRect().height) + scrollBar}px`;
}

/** The body in a document that loads and runs nothing, made ready for the frame. */
function prepare({ body: html = "", view }: Message): HTMLElement {
    const { body } = new DOMParser().parseFromString(html, "text/html");
    if (!body.textContent.trim() && !body.querySelector("img, [background]"))
        body.innerHTML = '<span class="absent">This message has no text.</span>';
    if (view === "text") body.querySelectorAll("pre").forEach(markUpText);
    // The marks of a list stand where its text begins.
    for (const list of body.querySelectorAll<HTMLElement>("ul, ol")) if (!list.closest(directed)) list.dir = "auto";
    for (const link of body.querySelectorAll("a")) {
        const address = link.getAttribute("href") ?? "";
        const writes = address.startsWith("/Compose?");
        if (writes) link.setAttribute("href", composeAddressIn(address));
        else if (!/^https?:/i.test(address)) link.removeAttribute("href");
        Object.assign(link, { target: writes ? "_parent" : "_blank", rel: "noopener noreferrer" });
    }
    for (const picture of body.querySelectorAll("img[src^='/EmailAttachment?']"))
        picture.setAttribute("src", api.origin + picture.getAttribute("src"));
    // A length that follows the frame's height would make the frame grow without end.
    for (const styled of [body, ...body.querySelectorAll("[style]")]) {
        const style = styled.getAttribute("style");
        if (style) styled.setAttribute("style", style.replace(/(\d)(?:[dsl]?v|cq)(?:h|b|min|max)\b/gi, "$1px"));
    }
    return body;
}

/** All behind "mailto=" is the sender's text, of which only addresses and a subject are taken. */
function composeAddressIn(link: string): string {
    const query = new URLSearchParams(link.slice(link.indexOf("?")).replaceAll("+", "%2B"));
    return writeToAddress(query.get("mailto") ?? "", query.get("subject") ?? undefined);
}

const quotedLine = /^>.*$/;
const webAddress = /https?:\/\/[^\s<>"]{0,2000}[^\s<>".,;:!?)\]']/;
const mailAddress = /\b[\w.+-]{1,64}@(?:[a-z\d-]{1,63}\.){1,8}[a-z]{2,63}\b/;
const marked = new RegExp(`(${[quotedLine, webAddress, mailAddress].map(({ source }) => source).join("|")})`, "mi");

/** Makes links of addresses, sets quoted lines apart, and keeps columns that are made of blanks below each other. */
function markUpText(text: HTMLElement) {
    const make = (tag: string, properties: object) => Object.assign(text.ownerDocument.createElement(tag), properties);
    const content = text.textContent;
    text.classList.toggle("columns", (content.match(/[^\s>.] {3,}\S.*/g)?.length ?? 0) >= 3);
    text.replaceChildren();
    content.split(marked).forEach((textContent, at) => {
        if (at % 2 === 0) text.append(textContent);
        else if (textContent.startsWith(">")) text.append(make("span", { className: "quoted", textContent }));
        else if (textContent.includes("://")) text.append(make("a", { href: textContent, textContent }));
        else text.append(make("a", { href: withQuery("/Compose", { mailto: textContent }), textContent }));
    });
}
