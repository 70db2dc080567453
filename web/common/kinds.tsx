import type { JSX } from "preact";
import { pickFiles } from "./files";
import type { Kind } from "./form";
import { formatDuration, formatNumber, formatSize } from "./format";

// The kinds of form fields.

type InputAttributes = Pick<
    JSX.InputHTMLAttributes,
    | "type"
    | "placeholder"
    | "maxLength"
    | "autocomplete"
    | "inputMode"
    | "readOnly"
    | "class"
    | "spellcheck"
    | "autocapitalize"
>;

export function textWith(attributes: InputAttributes): Kind<string> {
    return {
        Control: ({ value, onChange, input }) => (
            <input
                type="text"
                autocomplete="off"
                {...attributes}
                {...input}
                value={value}
                onInput={(event) => onChange(event.currentTarget.value)}
            />
        ),
    };
}

export const text = textWith({});
/** A name for machines, which a phone should not correct. */
export const word = textWith({ spellcheck: false, autocapitalize: "off" });
export const newPassword = textWith({ type: "password", autocomplete: "new-password" });
export const currentPassword = textWith({ type: "password", autocomplete: "current-password" });

export const isAddress = (text: string) => /^[\w!#$%&'+=^`{}~.-]+@[a-z\d_-]+(\.[a-z\d_-]+)*$/i.test(text);

export const address: Kind<string> = {
    ...textWith({ inputMode: "email", spellcheck: false, autocapitalize: "off" }),
    check: (value) => (!value || isAddress(value) ? undefined : "Enter an address like name@example.org."),
};

export function multiline({ rows = 6, code = false, placeholder = "" } = {}): Kind<string> {
    return {
        Control: ({ value, onChange, input }) => (
            <textarea
                {...input}
                rows={Math.max(rows, Math.min(value.split("\n").length + 1, 14))}
                class={code ? "code" : undefined}
                spellcheck={!code}
                placeholder={placeholder}
                value={value}
                onInput={(event) => onChange(event.currentTarget.value)}
            />
        ),
    };
}

/** A large number of small units as people say it: 1440 minutes are "1 day". */
function inLargerUnits(value: number, unit: string): string | undefined {
    if (unit === "KB") return value >= 1024 ? formatSize(value * 1024) : undefined;
    const seconds = value * ({ seconds: 1, minutes: 60 }[unit] ?? 0);
    return value >= 60 && seconds > 0 ? formatDuration(seconds) : undefined;
}

/** A whole number. */
export function number({ unit = "", min = 0, max = 2 ** 32 - 1 } = {}): Kind<number> {
    return {
        Control: ({ value, onChange, input }) => (
            <div class="row number">
                <input
                    type="number"
                    {...input}
                    min={min}
                    max={max}
                    value={Number.isNaN(value) ? "" : value}
                    onInput={(event) => onChange(event.currentTarget.valueAsNumber)}
                />
                {unit && <span>{unit}</span>}
                <span class="hint">{inLargerUnits(value, unit)?.replace(/^/, "= ")}</span>
            </div>
        ),
        check(value) {
            if (!Number.isInteger(value)) return "Enter a whole number.";
            if (value < min) return `The least is ${formatNumber(min)}.`;
            return value > max ? `The most is ${formatNumber(max)}.` : undefined;
        },
    };
}

export const toggle: Kind<boolean> = {
    inline: true,
    Control: ({ value, onChange, input }) => (
        <input
            type="checkbox"
            role="switch"
            {...input}
            checked={value}
            onChange={(event) => onChange(event.currentTarget.checked)}
        />
    ),
};

export type Choices<T> = (readonly [value: T, label: string])[];

export const named = (names: string[]): Choices<string> => names.map((name) => [name, name]);

/** One of several values. A stored value that is none of them is offered too, so that saving keeps it. */
export function choice<T>(offered: Choices<T> | (() => Choices<T>)): Kind<T> {
    return {
        Control({ value, onChange, input }) {
            const known = typeof offered === "function" ? offered() : offered;
            const choices: Choices<T> = known.some(([other]) => other === value)
                ? known
                : [[value, String(value ?? "") || "Choose…"], ...known];
            return (
                <select
                    {...input}
                    value={choices.findIndex(([other]) => other === value)}
                    onChange={(event) => onChange(choices[event.currentTarget.selectedIndex]![0])}
                >
                    {choices.map(([, label], at) => (
                        <option value={at}>{label}</option>
                    ))}
                </select>
            );
        },
    };
}

/** A list that is stored as one text with a separator, and entered an item to a line. */
export function separated(separator: string, checkItem?: (item: string) => string | undefined): Kind<string> {
    const { Control: Lines } = multiline({ rows: 3 });
    return {
        Control: ({ value, onChange, ...props }) => (
            <Lines
                {...props}
                value={value.replaceAll(separator, "\n")}
                onChange={(lines) => onChange(lines.replace(/[\n,;]/g, separator).replace(/[ \t]/g, ""))}
            />
        ),
        check: (value) => checkItem && value.split(separator).filter(Boolean).map(checkItem).find(Boolean),
    };
}

export function file(accept = ""): Kind<File | undefined> {
    return {
        Control: ({ value, onChange, input }) => (
            <div class="row">
                <button
                    type="button"
                    class="button"
                    {...input}
                    onClick={async () => onChange((await pickFiles({ accept }))[0] ?? value)}
                >
                    Choose a file…
                </button>
                <span class="hint">{value ? `${value.name} (${formatSize(value.size)})` : "None chosen"}</span>
            </div>
        ),
    };
}
