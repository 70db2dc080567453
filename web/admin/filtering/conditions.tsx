import { choice, number, word } from "../../common/kinds";
import { entries } from "../forms/entries";
import { either, filePath, percent, suggesting } from "../forms/kinds";
import { field, flag, half, needed, rows, section } from "../forms/rows";
import { type Condition, type PartType, capitalised, matchRows, partForm, quoted, sayMatch } from "./parts";

const matching = (subject: string): PartType<Condition> => ({
    name: `${capitalised(subject)} matches`,
    rows: matchRows,
    say: (part) => `${subject} ${sayMatch(part)}`,
});

export const headerName = suggesting(() => ["Subject", "From", "To", "Cc", "Reply-To", "Sender", "Date"]);
export const returnValueHint = "Such as 1,3:5, or 1:* for any but 0.";

const who: Record<string, string> = {
    sender: "the sender",
    anyRecipients: "any recipient",
    allRecipients: "every recipient",
};

const types: Record<string, PartType<Condition>> = {
    headerLine: {
        name: "Header line matches",
        rows: rows(
            needed(
                half(
                    "headerName",
                    "Header line",
                    headerName,
                    "Of any but those offered the text begins with the name, such as “List-Id: ”.",
                ),
            ),
            matchRows,
        ),
        say: (part) => `${part.headerName} ${sayMatch(part)}`,
    },
    smtpSender: matching("SMTP sender"),
    smtpRecipients: matching("any SMTP recipient"),
    accountExists: {
        name: "Sender / recipients exist",
        rows: rows(
            half("who", "Who", choice(Object.entries(who).map(([key, words]) => [key, capitalised(words)]))),
            half("accountExists", "Is", either("An account of this server", "No account of this server")),
        ),
        say: (part) => `${who[part.who]} is ${part.accountExists ? "local" : "not local"}`,
    },
    hostname: matching("SMTP hostname"),
    ipAddress: matching("remote IP address"),
    rdns: matching("reverse DNS lookup"),
    spam: { name: "SPAM flag set", say: () => "the SPAM flag is set" },
    customEvent: matching("any custom event"),
    bayesScore: {
        name: "Bayesian score",
        rows: rows(half("larger", "The score is", either("Higher than", "Lower than")), half("size", "Score", percent)),
        say: ({ larger, size }) => `the Bayesian score is ${larger ? "higher" : "lower"} than ${size}%`,
    },
    containsAttachments: { name: "Contains attachments", say: () => "the email has attachments" },
    attachmentName: matching("any attachment name"),
    charset: matching("any charset"),
    header: matching("any header line"),
    xHeader: matching("any X-header line"),
    body: matching("any body text line"),
    message: matching("any message text line"),
    size: {
        name: "Email size",
        rows: rows(
            half("larger", "The email is", either("Larger than", "Smaller than")),
            half("size", "Size", number({ unit: "KB" })),
        ),
        say: ({ larger, size }) => `the email is ${larger ? "larger" : "smaller"} than ${size} KB`,
    },
    application: {
        name: "Application result",
        rows: rows(
            needed(field("application", "Application", filePath)),
            half("arguments", "Arguments", word, "%s stands for the email’s file."),
            needed(half("returnValue", "Return values that count", word, returnValueHint)),
        ),
        say: (part) => `${quoted(part.application)} returns ${part.returnValue}`,
    },
    all: { name: "All emails", say: () => "it is any email" },
};

function sayCondition(part: Condition): string {
    const phrase = types[part.type]?.say(part) ?? "an unknown condition holds";
    return `${"(".repeat(part.openBrackets)}${part.not ? "NOT " : ""}${phrase}${")".repeat(part.closeBrackets)}`;
}

export const sayConditions = (conditions: Condition[]) =>
    conditions.map((part, at) => `${at ? part.joiner : "If"} ${sayCondition(part)}`).join(" ");

function checkBrackets(conditions: Condition[]): string | undefined {
    let depth = 0;
    for (const { openBrackets, closeBrackets } of conditions) {
        depth += openBrackets - closeBrackets;
        if (depth < 0) return "A bracket is closed that was not opened.";
    }
    return depth > 0 ? "A bracket is still open." : undefined;
}

const brackets = (sign: string) => choice([0, 1, 2, 3, 4, 5].map((count) => [count, sign.repeat(count) || "None"]));

const unset = {
    headerName: "Subject",
    who: "sender",
    accountExists: true,
    larger: true,
    size: 0,
    application: "",
    arguments: "%s",
    returnValue: "1:*",
    hideWindow: true,
};
const logicRows = rows<Condition>(
    section("Within the rule"),
    flag("not", "Turn it into its opposite (NOT)"),
    half("openBrackets", "Brackets before it", brackets("(")),
    half("closeBrackets", "Brackets after it", brackets(")")),
);

export const conditions = entries({
    ...partForm("condition", types, unset, logicRows, ["joiner"]),
    ordered: true,
    blank: () => ({ type: "headerLine", joiner: "and", not: false, openBrackets: 0, closeBrackets: 0 }) as Condition,
    title: sayCondition,
    lead: (part, at, change) =>
        at === 0 ? (
            <span class="entry-lead">If</span>
        ) : (
            <select
                class="entry-lead"
                name="joiner"
                aria-label={`Joins condition ${at + 1}`}
                value={part.joiner}
                onChange={(event) => change({ joiner: event.currentTarget.value })}
            >
                <option>and</option>
                <option>or</option>
            </select>
        ),
    none: "Say which email the rule is for.",
    check: checkBrackets,
});
