import type { JSX } from "preact";
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import type { Kind } from "../../common/form";
import { bareOf, classes, counted } from "../../common/format";
import { Icon } from "../../common/icons";
import { isAddress } from "../../common/kinds";
import type { AddressBook } from "../api";
import { Avatar } from "../user";

interface Entry {
    name: string;
    detail: string;
    /** What a search looks into, without case and accents. */
    words: string;
    addresses: string[];
}

function entriesOf(book?: AddressBook): Entry[] {
    const contacts = (book?.contacts ?? [])
        .filter(({ emailAddress }) => emailAddress)
        .map(({ displayName, fullName, emailAddress }) => ({
            name: displayName,
            detail: emailAddress,
            words: bareOf(`${displayName} ${fullName} ${emailAddress}`),
            addresses: [emailAddress],
        }));
    const groups = (book?.groups ?? []).map(({ displayName, contacts: members }) => {
        const addresses = (members ?? []).flatMap((member) => findEntry(contacts, member)?.addresses ?? []);
        return {
            name: displayName,
            detail: `Group of ${counted(addresses.length, "contact")}`,
            words: bareOf(displayName),
            addresses,
        };
    });
    return [...contacts, ...groups.filter(({ addresses }) => addresses.length > 0)];
}

const beginsWord = (words: string, start: string) =>
    [" ", ".", "@", "-", "_"].some((gap) => ` ${words}`.includes(gap + start));

const findEntry = (entries: Entry[], name: string) =>
    entries.find((entry) => entry.name.toLowerCase() === name.trim().toLowerCase());

/** "info@müller.de" as mail servers know it: "info@xn--mller-kva.de". */
function inAscii(address: string): string {
    const [, user, domain] = /^([^\s@]+@)([\p{L}\p{M}\d.-]+)$/u.exec(address) ?? [];
    if (!domain || isAddress(address)) return address;
    return user + (Object.assign(document.createElement("a"), { href: `http://${domain}` }).hostname || domain);
}

/** The recipients in a typed or pasted text. What is neither an address nor a known name stays, to be complained of. */
export function recipientsIn(text: string, entries: Entry[] = []): string[] {
    const whole = findEntry(entries, text);
    if (whole) return whole.addresses;
    return text
        .replace(/"[^"]*"(?=\s*<)|mailto:/gi, "")
        .replace(/[，、]/g, ",") // as Chinese and Japanese are typed
        .split(/[;；\n]|>["').]*/)
        .flatMap((part) => {
            // "Baker, Bob <bob@example.org>" is one person. So is a row of a spreadsheet, with a tab in that place.
            const address = /[<\t][^<\t@]*@[^<\t]*$/.exec(part);
            if (!address) return part.split(",");
            // Whoever else stands before the name has an address of his own.
            const others = /^.*\S@[^\s,<@]+(?=[,\t]|\s+[^\s<])/s.exec(part.slice(0, address.index + 1))?.[0] ?? "";
            return `${others},${address[0].slice(1)}`.split(",");
        })
        .map((piece) => piece.trim())
        .filter(Boolean)
        .flatMap((piece) => {
            const addresses = piece.split(/\s+/).map(inAscii);
            return findEntry(entries, piece)?.addresses ?? (addresses.every(isAddress) ? addresses : [piece]);
        });
}

/** Addresses as chips, completed from the address book. The server would drop a bad one without a word. */
export function recipientsKind(book?: AddressBook): Kind<string[]> {
    const entries = entriesOf(book);
    return {
        check(recipients) {
            const bad = recipients.find((recipient) => !isAddress(recipient));
            return bad && `“${bad}” is neither an address nor one of your contacts.`;
        },
        Control({ value, onChange, input }) {
            const [text, setText] = useState("");
            const [active, setActive] = useState(0);
            const element = useRef<HTMLInputElement>(null);
            const wanted = bareOf(text.trim());

            // Whoever is called just that comes first, for Enter takes the first.
            const meant = findEntry(entries, text);
            const matches = (entry: Entry) =>
                entry !== meant &&
                beginsWord(entry.words, wanted) &&
                !entry.addresses.every((address) => value.includes(address));
            // A whole address is meant as it is typed, even where it is a part of a contact's.
            const offered =
                wanted && active >= 0 && !/@.+\.\w\w/.test(wanted)
                    ? [...(meant ? [meant] : []), ...entries.filter(matches)].slice(0, 7)
                    : [];
            useLayoutEffect(() => setActive(0), [text]);

            function add(recipients: string[]) {
                if (recipients.length > 0) onChange([...new Set([...value, ...recipients])]);
                setText((element.current!.value = ""));
            }
            const addTyped = () => element.current && add(recipientsIn(element.current.value, entries));
            const remove = (recipient: string) => onChange(value.filter((other) => other !== recipient));
            function edit(recipient: string) {
                remove(recipient);
                setText(recipient);
            }

            function press(event: KeyboardEvent) {
                const { key } = event;
                // Safari has ended the word when its Enter comes, and tells it only by this code.
                const isInWord = event.isComposing || event.keyCode === 229;
                if (isInWord || event.ctrlKey || event.metaKey) return;
                const chosen = offered[active];
                if (chosen && (key === "ArrowDown" || key === "ArrowUp"))
                    setActive((active + (key === "ArrowDown" ? 1 : offered.length - 1)) % offered.length);
                else if (chosen && (key === "Enter" || key === "Tab")) add(chosen.addresses);
                else if (chosen && key === "Escape") setActive(-1);
                else if (key === "Enter" || key === "," || key === ";" || (key === " " && isAddress(wanted)))
                    addTyped();
                else if (key === "Backspace" && !text && value.length > 0) onChange(value.slice(0, -1));
                else return;
                event.preventDefault();
            }

            /** Tab stops at the last recipient alone. The arrow keys lead on from there, and from the empty field. */
            function step({ key, currentTarget }: JSX.TargetedKeyboardEvent<HTMLElement>) {
                const by = { ArrowLeft: -1, ArrowRight: 1 }[key];
                const places = [...currentTarget.querySelectorAll<HTMLElement>("button, input")];
                if (by && !element.current!.value)
                    places[places.indexOf(document.activeElement as HTMLElement) + by]?.focus();
            }

            // The field would make blanks of line breaks, and nobody could tell one person from the next. What is dropped
            // here, or pasted by the keyboard of a telephone, comes without the event for that.
            function paste(event: ClipboardEvent | InputEvent) {
                const brought = "data" in event ? event.data : event.clipboardData!.getData("text/plain");
                const pasted = brought?.trim() ?? "";
                if (!pasted.includes("\n") || !event.cancelable) return;
                event.preventDefault();
                const { value: typed, selectionStart, selectionEnd } = element.current!;
                const around = [typed.slice(0, selectionStart!), pasted, typed.slice(selectionEnd!)];
                add(recipientsIn(around.join("\n"), entries));
            }

            const listId = `${input.id}-offers`;
            return (
                <div class="recipients" onClick={() => element.current!.focus()} onKeyDown={step}>
                    {value.map((recipient) => (
                        <span
                            key={recipient}
                            class={classes("chip", !isAddress(recipient) && "danger")}
                            title={recipient}
                            onDblClick={() => edit(recipient)}
                        >
                            <span class="cut">
                                {entries.find(({ detail }) => detail === recipient)?.name ?? recipient}
                            </span>
                            <button
                                type="button"
                                tabIndex={recipient === value.at(-1) ? 0 : -1}
                                aria-label={`Remove ${recipient}`}
                                onClick={() => remove(recipient)}
                            >
                                <Icon name="close" />
                            </button>
                        </span>
                    ))}
                    <input
                        {...input}
                        ref={element}
                        type="text"
                        role="combobox"
                        inputMode="email"
                        autocomplete="off"
                        autocapitalize="off"
                        spellcheck={false}
                        aria-autocomplete="list"
                        aria-expanded={offered.length > 0}
                        aria-controls={listId}
                        aria-activedescendant={offered[active] && `${listId}-${active}`}
                        aria-description={value.join(", ")}
                        value={text}
                        onInput={(event) => setText(event.currentTarget.value)}
                        onKeyDown={press}
                        onPaste={paste}
                        onBeforeInput={paste}
                        onBlur={addTyped}
                    />
                    <ul
                        class="offers"
                        id={listId}
                        role="listbox"
                        aria-label="Contacts"
                        hidden={offered.length === 0}
                        onMouseDown={(event) => event.preventDefault()}
                    >
                        {offered.map((entry, at) => (
                            <li
                                id={`${listId}-${at}`}
                                role="option"
                                aria-selected={at === active}
                                onClick={() => add(entry.addresses)}
                            >
                                <Avatar name={entry.name} address={entry.detail} />
                                <span class="cut">{entry.name}</span>
                                <span class="hint cut">{entry.detail}</span>
                            </li>
                        ))}
                    </ul>
                </div>
            );
        },
    };
}
