import DOMPurify from "dompurify";
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import Squire from "squire-rte";
import { Button } from "../../common/controls";
import { pickFiles } from "../../common/files";
import { type Kind, formDialog } from "../../common/form";
import type { IconName } from "../../common/icons";
import { isAddress, word } from "../../common/kinds";
import { attempt } from "../../common/messages";
import { hasOwnColours } from "../own_colours";
import {
    asDataAddress,
    endShownFiles,
    fetchPicture,
    isEmbedded,
    isLent,
    isShownFile,
    noteCopied,
    showFile,
} from "../pictures";

/** Text, links and quotations of a mail on a dark page. Browsers copy these colours without the page's own behind them. */
const paleOnPaper = ["rgb(233, 235, 241)", "rgb(162, 178, 255)", "rgb(155, 162, 180)"];

// Or a picture that is moved before it is stored would be lost.
DOMPurify.addHook("uponSanitizeAttribute", (_, attribute) => {
    if (attribute.attrName === "src" && isShownFile(attribute.attrValue)) attribute.forceKeepAttr = true;
});

/** What is quoted or pasted joins the page, so it may bring no script, form, style sheet or name of the page's own. */
function sanitize(html: string): DocumentFragment {
    const fragment = DOMPurify.sanitize(html, {
        USE_PROFILES: { html: true },
        FORBID_TAGS: ["style", "form", "input", "button", "select", "textarea", "dialog", "audio", "video", "label"],
        FORBID_ATTR: ["id", "class", "name", "role", "tabindex", "popover", "autofocus"],
        ALLOW_DATA_ATTR: false,
        ALLOW_ARIA_ATTR: false,
        RETURN_DOM_FRAGMENT: true,
    });
    for (const picture of fragment!.querySelectorAll("img:not([alt])")) picture.setAttribute("alt", "");
    // Or the editor puts line breaks into them, which stand above the table when it is read.
    for (const columns of fragment!.querySelectorAll("colgroup"))
        if (!columns.firstElementChild)
            columns.append(Object.assign(document.createElement("col"), { span: columns.span }));
    // The addresses in a mail that is read here lead to this page, which is no place for whoever gets the letter.
    for (const link of fragment!.querySelectorAll("a"))
        if (link.href.toLowerCase().startsWith(`${location.origin}/compose?mailto=`))
            link.href = link.href
                .replace(/.*?=/, "mailto:")
                .replace("&", "?")
                .replace(/%(40|2C)/g, decodeURIComponent);
    for (const styled of fragment!.querySelectorAll<HTMLElement>("[style]"))
        if (paleOnPaper.includes(styled.style.color) && !styled.closest("[style*='background-color: rgb(']"))
            styled.style.color = "";
    return document.importNode(fragment!, true);
}

/** What the editor lays over a selected picture. */
const resizeFrame = ".squire-image-resize-container";

type Style = [label: string, icon: IconName, tag: string, on: (editor: Squire) => void, off: (editor: Squire) => void];

const styles: Style[] = [
    ["Bold", "bold", "B", (editor) => editor.bold(), (editor) => editor.removeBold()],
    ["Italic", "italic", "I", (editor) => editor.italic(), (editor) => editor.removeItalic()],
    ["Underline", "underline", "U", (editor) => editor.underline(), (editor) => editor.removeUnderline()],
    ["Bulleted list", "bullets", "UL", (editor) => editor.makeUnorderedList(), (editor) => editor.removeList()],
    ["Numbered list", "numbers", "OL", (editor) => editor.makeOrderedList(), (editor) => editor.removeList()],
    ["Quote", "quote", "BLOCKQUOTE", (editor) => editor.increaseQuoteLevel(), (editor) => editor.decreaseQuoteLevel()],
];

async function askForLink(editor: Squire) {
    const answer = await formDialog({
        title: "Add a link",
        action: "Add",
        table: [{ key: "target", label: "Web or email address", kind: word, required: true }],
        values: { target: "" },
    });
    const target = answer?.target.trim();
    if (target) {
        editor.makeLink(
            /^(https?|mailto):/i.test(target) ? target : isAddress(target) ? `mailto:${target}` : `https://${target}`,
        );
        const range = editor.getSelection();
        range.collapse(false); // or what is typed next would replace the link
        editor.setSelection(range);
    }
    editor.focus();
}

interface Props {
    label: string;
    value: string;
    onChange: (html: string) => void;
    disabled?: boolean;
    /** Stores a picture and answers its address. Without it the text itself holds them. */
    storePicture?: (file: File) => Promise<string>;
    /** Whether this address is of that kind. */
    isStored?: (address: string) => boolean;
}

export function Editor({ label, value, onChange, disabled, storePicture, isStored }: Props) {
    const root = useRef<HTMLDivElement>(null);
    const [editor, setEditor] = useState<Squire>();
    const [path, setPath] = useState<string[]>([]);
    const shown = useRef<string>();
    /** What was last put in, and what the editor made of it: that is no change. */
    const given = useRef({ value: "", tidied: "" });
    const latest = useRef({ onChange, storePicture, isStored });
    latest.current = { onChange, storePicture, isStored };
    const store = (file: File) => (latest.current.storePicture ?? asDataAddress)(file);

    async function insertPictures(into: Squire, files: File[]) {
        for (const file of files.filter(({ type }) => type.startsWith("image/"))) {
            // At the end of its upload it would take the caret from whoever writes on.
            const address = latest.current.storePicture ? showFile(file) : await asDataAddress(file);
            into.focus().insertImage(address, { alt: file.name, style: "max-width: 100%" });
        }
    }

    /**
     * Pictures out of mail or of this computer, and those that stand in the text, get an address that lasts. What cannot
     * be fetched is left to the server, which says so before a message goes without it.
     */
    const tried = useRef(new Set<string>());
    /** The addresses that last, by the former ones. An undo can bring these back. */
    const lasting = useRef(new Map<string, string>());
    function storePasted(into: Squire) {
        const text = into.getRoot();
        const replace = (src: string, address?: string) => {
            tried.current.delete(src);
            // For whoever writes this is no step that he could undo.
            into.modifyDocument(() => {
                for (const picture of text.querySelectorAll("img")) {
                    if (picture.src !== src) continue;
                    if (address) picture.src = address;
                    else picture.remove();
                }
            });
            into.fireEvent("input");
        };
        for (const { src } of text.querySelectorAll("img")) {
            const { storePicture, isStored } = latest.current;
            const lasts = isLent(src) ? isStored?.(src) : !storePicture || !isEmbedded(src);
            if (lasts || tried.current.has(src)) continue;
            const known = lasting.current.get(src);
            if (known && isStored?.(known)) {
                replace(src, known);
                continue;
            }
            tried.current.add(src);
            attempt(async () => {
                const file = await fetchPicture(src);
                const address = file && (await store(file));
                if (address) lasting.current.set(src, address);
                if (address || !storePicture || isShownFile(src)) replace(src, address);
            }).then((isDone) => isDone || !isShownFile(src) || replace(src));
        }
    }

    useLayoutEffect(() => {
        const element = root.current!;
        // Chromium dissolves the only paragraph when its last line gets empty, and the next line break is lost with it. An
        // attribute keeps it, also one that says nothing, but not where a link was all that it held.
        function keepParagraph() {
            for (const lone of element.querySelectorAll("div:only-child"))
                if (!lone.hasAttributes()) lone.className = "";
        }
        function bringParagraphBack() {
            if (element.querySelector(":scope > :not(br:only-child)") || element.textContent) return;
            element.replaceChildren(made.createDefaultBlock());
        }
        element.addEventListener("beforeinput", keepParagraph, { capture: true });
        element.addEventListener("input", bringParagraphBack, { capture: true });
        // The editor's own line break is lost at the end of a paragraph or a cell; the browser's is not. WebKit's is when
        // anything changes the text here.
        function breakLine(event: InputEvent) {
            const inCell = event.inputType === "insertParagraph" && (made.hasFormat("TD") || made.hasFormat("TH"));
            if (inCell || event.inputType === "insertLineBreak") event.stopImmediatePropagation();
        }
        element.addEventListener("beforeinput", breakLine, { capture: true });
        // So is the one before the last line when the editor deletes that line.
        function deleteSelected(event: KeyboardEvent) {
            if (event.isComposing) return;
            // For `breakLine`, which may not: this changes the text for a moment.
            if (event.key === "Enter" && (event.shiftKey || made.hasFormat("TABLE"))) made.saveUndoState();
            const { anchorNode, focusNode, isCollapsed } = getSelection()!;
            const isText = event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey;
            if (isCollapsed || anchorNode !== focusNode || !(anchorNode instanceof Text)) return;
            const isCut = event.shiftKey && event.key === "Delete"; // on Windows
            if (isCut || (!isText && !/^(Backspace|Delete)$/.test(event.key))) return;
            made.saveUndoState();
            keepParagraph();
            document.execCommand("delete");
            if (!isText) event.preventDefault();
        }
        element.addEventListener("keydown", deleteSelected, { capture: true });
        // The editor asks for what is pasted and is answered later: what was typed meanwhile would stand before it.
        function answerAtOnce({ clipboardData }: ClipboardEvent) {
            const items = Array.from(clipboardData!.items, ({ kind, type }) => ({
                type,
                getAsString: (use: (text: string) => void) => kind === "string" && use(clipboardData!.getData(type)),
            }));
            Object.defineProperty(clipboardData, "items", { value: items });
        }
        element.addEventListener("paste", answerAtOnce, { capture: true });
        const made = new Squire(element, { sanitizeToDOMFragment: sanitize });
        made.addEventListener("input", () => {
            const blank = !element.textContent.trim() && !element.querySelector("img, hr");
            // The editor marks a selected picture, which is no change either.
            const html = made.getHTML().replace(/(<img [^>]*) tabindex="-1"/g, "$1");
            shown.current = html === given.current.tidied ? given.current.value : blank ? "" : html;
            latest.current.onChange(shown.current);
            storePasted(made);
        });
        for (const type of ["copy", "cut"])
            element.addEventListener(type, () => noteCopied(getSelection()), { capture: true });
        made.addEventListener("pathChange", () =>
            setPath(styles.map(([, , tag]) => tag).filter((tag) => made.hasFormat(tag))),
        );
        // One goes on below a table, not in its last cell.
        made.addEventListener("willPaste", (event: Event) => {
            const { fragment } = (event as CustomEvent<{ fragment?: DocumentFragment }>).detail;
            if (fragment && [...fragment.querySelectorAll("*")].at(-1)?.closest("table"))
                fragment.append(made.createDefaultBlock());
        });
        made.addEventListener("pasteImage", (event: Event) => {
            const files = [...(event as CustomEvent<{ clipboardData: DataTransfer }>).detail.clipboardData.files];
            attempt(() => insertPictures(made, files));
        });
        // While a picture is selected the editor swallows all keys, also those that it has no use for.
        function leavePicture({ key }: KeyboardEvent) {
            if (/^(ArrowUp|ArrowDown|Backspace|Delete)/.test(key) || !element.querySelector(resizeFrame)) return;
            element.click();
            made.focus();
        }
        addEventListener("keydown", leavePicture, true);
        setEditor(made);
        return () => {
            removeEventListener("keydown", leavePicture, true);
            made.destroy();
            endShownFiles();
        };
    }, []);
    useLayoutEffect(() => {
        if (editor && value !== shown.current) {
            given.current = { value, tidied: editor.setHTML(value).getHTML() };
            shown.current = value;
        }
        const text = root.current!.querySelectorAll<HTMLElement>(`:scope > :not(${resizeFrame})`);
        root.current!.toggleAttribute("data-paper", [...text].some(hasOwnColours));
    }, [editor, value]);

    const tool = (label: string, icon: IconName, use: (editor: Squire) => unknown, pressed?: boolean) => (
        <Button
            label={label}
            icon={icon}
            iconOnly
            pressed={pressed}
            disabled={disabled}
            onClick={() => void attempt(() => use(editor!))}
        />
    );
    return (
        <div class="editor">
            {/* First, so that the Tab key leads straight into the text. */}
            <div
                class="editor-text"
                ref={root}
                role="textbox"
                aria-multiline
                aria-label={label}
                contentEditable={!disabled}
            />
            <div
                class="editor-tools"
                role="group"
                aria-label="Formatting"
                onMouseDown={(event) => event.preventDefault()}
            >
                {styles.map(([label, icon, tag, on, off]) =>
                    tool(label, icon, (editor) => (editor.hasFormat(tag) ? off : on)(editor), path.includes(tag)),
                )}
                {tool("Link", "link", askForLink)}
                {tool("Insert a picture", "image", async (editor) =>
                    insertPictures(editor, await pickFiles({ accept: "image/*", multiple: true })),
                )}
                {tool("Remove formatting", "clearFormat", (editor) => editor.removeAllFormatting())}
            </div>
        </div>
    );
}

export const richText: Kind<string> = {
    Control: ({ value, onChange, label, input }) => (
        <Editor label={label} value={value} onChange={onChange} disabled={input.disabled} />
    ),
};
