import type { ComponentChildren, JSX } from "preact";
import { useState } from "preact/hooks";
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

/** A password. It is not asked twice, so what was typed can be looked at. */
export const secret: Kind<string> = {
    Control({ value, onChange, input }) {
        const [shown, setShown] = useState(false);
        const isTyped = value !== "" && value !== passwordMask;
        return (
            <div class="secret">
                <input
                    type={shown && isTyped ? "text" : "password"}
                    autocomplete="new-password"
                    spellcheck={false}
                    {...input}
                    value={value}
                    onInput={(event) => onChange(value === passwordMask ? typedOver(event) : event.currentTarget.value)}
                />
                {isTyped && (
                    <Button
                        label="Show what is typed"
                        icon="eye"
                        iconOnly
                        pressed={shown}
                        onClick={() => setShown(!shown)}
                    />
                )}
            </div>
        );
    },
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
export const domainForAccounts: Kind<string> = { ...ownDomain, ...suggesting(() => known.domainsForAccounts) };

export const textLines = asLines(lines());
/** Many people put commas between them. */
const splitHosts = (items: string[]) => tidy(items.join().split(","));
export const hostLines = asLines({ ...lines(), write: splitHosts, namesOf: splitHosts });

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
