import { choice } from "../../common/kinds";
import { keysOf, pick } from "../api";
import { type EntryForm } from "../forms/entries";
import { messageText } from "../forms/kinds";
import type { Rule } from "../forms/known";
import { type Rows, field, flag, half, is, needed, rows, when } from "../forms/rows";

// What conditions and actions have in common: a type, and the keys that come with it.

export type Condition = Rule["conditions"][number];
export type Action = Rule["actions"][number];
type Match = Condition["match"];

export interface PartType<P> {
    name: string;
    rows?: Rows<P & Match>;
    /** A phrase that can stand within a sentence. */
    say: (part: P) => string;
}

export const quoted = (text: string) => `“${text}”`;

/** “a”, “b” or “c”; a long list is cut. */
export function listed(texts: string[], last: string): string {
    const shown = texts.length > 4 ? [...texts.slice(0, 3).map(quoted), `${texts.length - 3} more`] : texts.map(quoted);
    return shown.length > 1 ? `${shown.slice(0, -1).join(", ")} ${last} ${shown.at(-1)}` : shown.join("");
}

export const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

const comparisons: Record<string, string> = {
    matches: "matches",
    contains: "contains",
    startsWith: "starts with",
    endsWith: "ends with",
    doesNotContain: "does not contain",
};
const blankMatch = { matchType: "contains", value: "", caseSensitive: false };

export const matchRows = rows<Match>(
    half(
        "matchType",
        "Comparison",
        choice(Object.entries(comparisons).map(([type, words]) => [type, capitalised(words)])),
    ),
    needed(field("value", "Text", messageText(3), "Several lines are alternatives, of which one is enough.")),
    flag("caseSensitive", "Case sensitive"),
);

export const sayMatch = ({ match }: { match: Match }) =>
    `${comparisons[match.matchType]} ${listed(match.value.split(/\r?\n/).filter(Boolean), "or")}${match.caseSensitive ? " (case sensitive)" : ""}`;

const keysIn = (table: Rows<any>): string[] => table.flatMap((row) => ("key" in row ? [row.key] : []));

/** One form for all types. `unset` has a value for every key of every type; the rows of `common` are those of all. */
export function partForm<P extends Condition | Action>(
    noun: string,
    types: Record<string, PartType<P>>,
    unset: Partial<P>,
    common: Rows<P & Match> = [],
    kept: (keyof P)[] = [],
): EntryForm<P, P & Match> {
    return {
        noun,
        table: rows<any>(
            field("type", capitalised(noun), choice(Object.entries(types).map(([type, { name }]) => [type, name]))),
            ...Object.entries(types).map(([type, { rows = [] }]) => when<any>(is("type", type), rows)),
            common,
        ),
        open: (part) => ({ ...blankMatch, ...unset, ...part, ...part.match }),
        close(values) {
            const own = keysIn(types[values.type]?.rows ?? []);
            const matches = own.includes("matchType");
            const unedited = own.includes("application") ? ["hideWindow"] : [];
            const part = pick<any, any>(values, [
                "type",
                ...kept,
                ...unedited,
                ...keysIn(common),
                ...own.filter((key) => !matches || !(key in blankMatch)),
            ]);
            return matches ? { ...part, match: { ...values.match, ...pick(values, keysOf(blankMatch)) } } : part;
        },
    };
}
