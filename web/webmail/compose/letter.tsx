import type { Field, Kind } from "../../common/form";
import { address, choice, named, text } from "../../common/kinds";
import type { Address, AddressBook } from "../api";
import type { ComposeForm } from "./composition";
import { recipientsIn, recipientsKind } from "./recipients";

/** What the person enters while writing. */
export interface Letter {
    from: string;
    to: string[];
    cc: string[];
    bcc: string[];
    subject: string;
    body: string;
    html: boolean;
    /** 0 is low, 1 normal, 2 high. */
    importance: number;
    /** The folder for the sent copy; empty for none. */
    copyTo: string;
}

export function letterOf(form: ComposeForm): Letter {
    const addresses = (list: Address[] | null) => [
        ...new Set((list ?? []).flatMap(({ address }) => recipientsIn(address))),
    ];
    const { from, subject, body, importance } = form;
    const to = addresses(form.tos);
    // The server begins a reply with the sender, also where that is oneself.
    if (
        form.mode.startsWith("reply") &&
        to.length > 1 &&
        form.aliases?.some((own) => own.toLowerCase() === to[0]!.toLowerCase())
    )
        to.shift();
    return {
        from,
        subject,
        body,
        importance,
        to,
        cc: addresses(form.ccs),
        bcc: addresses(form.bccs),
        html: form.view === "html",
        copyTo: form.useCopyTo ? form.copyToFolder : "",
    };
}

export function fieldsOf({ to, cc, bcc, html, copyTo, body, ...rest }: Letter) {
    return {
        ...rest,
        to: to.join(";"),
        cc: cc.join(";"),
        bcc: bcc.join(";"),
        body,
        view: html ? "html" : "text",
        copytofolder: copyTo,
        usecopyto: copyTo ? true : undefined, // counts by being there
    };
}

function anyAddressKind(offered: string[]): Kind<string> {
    return {
        check: address.check,
        Control: ({ value, onChange, input }) => (
            <>
                <input
                    type="text"
                    {...input}
                    list={`${input.id}-own`}
                    value={value}
                    onInput={(event) => onChange(event.currentTarget.value)}
                />
                <datalist id={`${input.id}-own`}>
                    {offered.map((own) => (
                        <option value={own} />
                    ))}
                </datalist>
            </>
        ),
    };
}

/** The lines above the text. */
export function headTable(form: ComposeForm, book?: AddressBook): Field<Letter>[] {
    const own = [...new Set(form.aliases ?? [])];
    const recipients = recipientsKind(book);
    return [
        {
            key: "from",
            label: "From",
            kind: form.canEditFrom ? anyAddressKind(own) : choice(named(own)),
            shown: () => form.canEditFrom || own.length > 1,
        },
        { key: "to", label: "To", kind: recipients },
        { key: "cc", label: "Cc", kind: recipients },
        { key: "bcc", label: "Bcc", kind: recipients },
        { key: "subject", label: "Subject", kind: text },
    ];
}
