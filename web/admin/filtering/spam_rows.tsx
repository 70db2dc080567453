import { Button, Notice } from "../../common/controls";
import { text, word } from "../../common/kinds";
import type { Records } from "../../records";
import { type KeyOf, type Rows, field, flag, needed, optional, rows, switched } from "../forms/rows";

export const eventHint = "Content rules can test for custom events.";

type Spam = Records["spam"];
export const offNotice: Rows<Spam> = [
    {
        shown: (values) => !values.useSPAM,
        draw: (form) => (
            <Notice
                tone="warning"
                actions={<Button label="Switch it on" onClick={() => form.set({ useSPAM: true })} />}
            >
                SPAM filtering as a whole is off, so nothing here has an effect.
            </Notice>
        ),
    },
];

// A check has its name in its keys in two spellings: after "use", and in front.
type Between<Start extends string, Keys, End extends string> = Keys extends `${Start}${infer Name}${End}`
    ? Name
    : never;
type Switch = KeyOf<Spam, boolean>;
export type EventName = Between<"", KeyOf<Spam, string>, "AddCustomEvent">;

export function eventRows(
    afterUse: Between<"use", Switch, "AddCustomEvent">,
    inFront: EventName,
    label = "Add a custom event",
    hint = eventHint,
): Rows<Spam> {
    const [use, name]: Rows<Spam> = optional(
        `use${afterUse}AddCustomEvent`,
        `${inFront}AddCustomEvent`,
        label,
        word,
        hint,
    );
    return [use, needed(name)];
}

/** What happens to email that the check has caught. */
export const verdictRows = (
    afterUse: Between<"use", Switch, "RefuseMail">,
    inFront: Between<"", Switch, "SetFlagSPAM">,
) =>
    rows<Spam>(
        switched(
            flag(`use${afterUse}RefuseMail`, "Refuse the email", "The sender’s server is told, and nothing is stored."),
            field(`${inFront}RefuseMailMsg`, "Reply to the sender", text, "The reason that its server is given."),
        ),
        flag(
            `${inFront}SetFlagSPAM`,
            "Set the SPAM flag",
            "Rules and users’ filters can then sort email that is not refused.",
        ),
        eventRows(afterUse, inFront),
    );
