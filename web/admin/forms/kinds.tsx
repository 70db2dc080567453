import type { ComponentChildren, JSX } from "preact";
import { Button, useUniqueId } from "../../common/controls";
import type { Kind } from "../../common/form";
import { choice, isAddress, multiline, number, word } from "../../common/kinds";
import { adminAddressTag, passwordMask } from "../api";
import { known } from "./known";
import { type PathWish, pickPath } from "./path_picker";
import { type Carried, asLines } from "./transport";
import { pickUsers } from "./user_picker";

// The kinds of fields that administration needs beyond the common ones.

/** The mask of a stored password cannot be edited: the first key replaces it. */
function typedOver({ data, inputType, currentTarget }: JSX.TargetedInputEvent<HTMLInputElement>): string {
    return data ?? (inputType?.startsWith("delete") ? "" : currentTarget.value);
}

export const secret: Kind<string> = {
    Control: ({ value, onChange, input }) => (
        <input
            type="password"
            autocomplete="new-password"
            {...input}
            value={value}
            onInput={(event) => onChange(value === passwordMask ? typedOver(event) : event.currentTarget.value)}
        />
    ),
};

/** The text of a message, whose lines end in CR LF. */
export function messageText(rows = 6): Kind<string> {
    const { Control } = multiline({ rows, code: true });
    return {
        Control: ({ value, onChange, ...props }) => (
            <Control
                {...props}
                value={value.replace(/\r\n?/g, "\n")}
                onChange={(text) => onChange(text.replaceAll("\n", "\r\n"))}
            />
        ),
    };
}

/** A text that is typed, or fetched with a button. */
export function pickable(label: string, pick: (value: string) => Promise<string | undefined>): Kind<string> {
    return {
        Control: (props) => (
            <div class="with-button">
                <word.Control {...props} />
                <Button
                    label={label}
                    disabled={props.input.disabled}
                    onClick={async () => props.onChange((await pick(props.value)) ?? props.value)}
                />
            </div>
        ),
    };
}

export const path = (wish: PathWish) => pickable("Browse…", (value) => pickPath(wish, value));
export const [filePath, folderPath] = [path({}), path({ folder: true })];
export const userAddress = pickable("Choose…", async () => (await pickUsers({ one: true }))?.[0]);

/** A text for which the browser proposes some values. */
export function suggesting(offered: () => string[]): Kind<string> {
    return {
        Control({ value, onChange, input }) {
            const id = useUniqueId();
            return (
                <>
                    <input
                        type="text"
                        list={id}
                        autocomplete="off"
                        spellcheck={false}
                        {...input}
                        value={value}
                        onInput={(event) => onChange(event.currentTarget.value)}
                    />
                    <datalist id={id}>
                        {offered().map((text) => (
                            <option value={text} />
                        ))}
                    </datalist>
                </>
            );
        },
    };
}

const tidy = (items: string[]) => items.map((item) => item.trim()).filter(Boolean);

interface LinesOptions {
    placeholder?: string;
    /** What an item must be, and the test of it. */
    each?: [what: string, test: (item: string) => boolean];
    /** Buttons that add items. */
    tools?: (add: (items?: string[]) => void) => ComponentChildren;
}

/** A list of texts that is entered an item to a line. */
export function lines({ placeholder = "One to a line", each, tools }: LinesOptions = {}): Carried<string[]> {
    return {
        Control: ({ value, onChange, input }) => (
            <>
                <textarea
                    {...input}
                    rows={Math.min(Math.max(value.length + 1, 2), 12)}
                    spellcheck={false}
                    autocapitalize="off"
                    placeholder={placeholder}
                    value={value.join("\n")}
                    onInput={({ currentTarget }) =>
                        onChange(currentTarget.value ? currentTarget.value.split("\n") : [])
                    }
                />
                {tools && (
                    <div class="row field-tools">
                        {tools((items) => items && onChange([...new Set([...tidy(value), ...items])]))}
                    </div>
                )}
            </>
        ),
        check(value) {
            const wrong = each && tidy(value).find((item) => !each[1](item));
            return wrong && `“${wrong}” is no ${each[0]}.`;
        },
        write: tidy,
        namesOf: tidy,
    };
}

export const port = number({ min: 1, max: 65535 });
export const percent = number({ unit: "%", max: 100 });

/** A switch of the server that is better told as a choice between two things. */
export const either = (whenTrue: string, whenFalse: string) =>
    choice([
        [true, whenTrue],
        [false, whenFalse],
    ]);

export const checkDomain = (text: string) =>
    !text || /^[a-z\d_-]+(\.[a-z\d_-]+)*$/i.test(text) ? undefined : "Enter a domain like example.org.";
export const domainName: Kind<string> = { ...word, check: checkDomain };
export const ownDomain: Kind<string> = { ...suggesting(() => known.domains), check: checkDomain };
export const ipAddress: Kind<string> = {
    ...word,
    check: (text) => (!text || isIp(text) ? undefined : "This is no IP address."),
};

export const textLines = asLines(lines());

/** Tags are replaced by addresses when they are used. */
export const isAddressOrTag = (text: string) => isAddress(text) || /####\w+####/.test(text);

export function addresses({ existing = true, admin = false } = {}): Carried<string[]> {
    const tools: LinesOptions["tools"] = (add) => (
        <>
            <Button label="Add existing…" icon="user" look="quiet" onClick={() => void pickUsers().then(add)} />
            {admin && <Button label="Add admin" icon="add" look="quiet" onClick={() => add([adminAddressTag])} />}
        </>
    );
    return lines({
        placeholder: "One address to a line",
        each: ["valid address", isAddressOrTag],
        tools: existing ? tools : undefined,
    });
}

const isPort = (text: string) => /^\d+$/.test(text) && Number(text) >= 1 && Number(text) <= 65535;

export const ports: Carried<string> = {
    ...word,
    read: (text: string) => text.replaceAll("\n", ", "),
    write: (text) => tidy(text.split(/[\s,;]/)).join("\n"),
    check: (text) =>
        tidy(text.split(/[\s,;]/)).every(isPort)
            ? undefined
            : "Enter numbers from 1 to 65535, with commas between them.",
};

function isIp(text: string): boolean {
    if (!text.includes(":")) return /^\d+(\.\d+){3}$/.test(text) && text.split(".").every((part) => Number(part) < 256);
    try {
        return !!new URL(`http://[${text}]`);
    } catch {
        return false;
    }
}

export const ipLines = asLines(lines({ placeholder: "One IP address to a line", each: ["IP address", isIp] }));

const ipLetters: Record<string, string> = { ipOfHost: "h", reverse: "r", sender: "s", recipient: "d", host: "n" };

function ipLine({ type, ip, ipUpper, host }: Record<"type" | "ip" | "ipUpper" | "host", string>): string {
    if (type === "localIP") return "localip";
    return type in ipLetters ? `${ipLetters[type]}=${host}` : ipUpper ? `${ip}-${ipUpper}` : ip;
}

/** Comes as objects and is posted as lines. `letters` begin the entries that name something. */
function ipListWith(letters: string, forms: [example: string, meaning: string][]): Carried<string[]> {
    const isEntry = (line: string) =>
        new RegExp(`^(localip|[${letters}]=[^;]+)$`, "i").test(line) ||
        (line.split("-").length <= 2 && line.split("-").every(isIp));
    const tools = () => (
        <details class="forms-help">
            <summary>What a line can be</summary>
            <dl>
                {forms.map(([example, meaning]) => (
                    <>
                        <dt class="code">{example}</dt>
                        <dd>{meaning}</dd>
                    </>
                ))}
            </dl>
        </details>
    );
    const kind = lines({
        placeholder: "One address, range or host to a line",
        each: ["entry that this list takes", isEntry],
        tools,
    });
    return { ...asLines(kind), read: (entries) => (entries ?? []).map(ipLine) };
}

const ipForms: [string, string][] = [
    ["192.0.2.7", "Single IP address"],
    ["192.0.2.1-192.0.2.99", "IP address range"],
    ["h=mail.example.net", "IP address of host / domain"],
    ["r=*.example.net", "Reverse IP address lookup matches"],
    ["localip", "Any locally assigned IP address"],
];
export const ipList = ipListWith("hr", ipForms);
export const spamList = ipListWith("hrsdn", [
    ...ipForms,
    ["s=*@example.net", "Sender’s address"],
    ["d=sales@*", "Recipient’s address"],
    ["n=*.example.net", "Name that the client greets with"],
]);

/** Some of the offered values. A stored one that is not among them is offered too. */
export function ticks(
    offered: () => (string | readonly [value: string, label: string])[],
    none = "There are none yet.",
): Carried<string[]> {
    return {
        Control({ value, onChange, label, input }) {
            const choices = new Map(offered().map((one) => (typeof one === "string" ? [one, one] : one)));
            for (const stored of value) if (!choices.has(stored)) choices.set(stored, stored);
            const toggle = (item: string) =>
                onChange(value.includes(item) ? value.filter((other) => other !== item) : [...value, item]);
            return (
                <fieldset class="ticks" {...input} aria-label={label} tabIndex={-1}>
                    {[...choices].map(([item, text]) => (
                        <label key={item}>
                            <input type="checkbox" checked={value.includes(item)} onChange={() => toggle(item)} />
                            {text}
                        </label>
                    ))}
                    {choices.size === 0 && <span class="hint">{none}</span>}
                </fieldset>
            );
        },
        namesOf: (value) => value,
    };
}
