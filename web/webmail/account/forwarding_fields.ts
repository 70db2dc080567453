import type { Table } from "../../common/form";
import { isAddress, separated, toggle } from "../../common/kinds";

/** The same rows for the own account and for a domain's user, whose keys and separators differ. */
export function forwardingRows<
    V extends { canEditRedirections: boolean; useRedirection: boolean; useStillDeliver: boolean },
>(addresses: keyof V & string, separator: string, inTurn: keyof V & string): Table<V> {
    const kind = separated(separator, (item) => (isAddress(item) ? undefined : `“${item}” is no valid address.`));
    const dependent = { enabled: "useRedirection", indent: true } as const;
    return [
        { heading: "Forwarding", shown: (values) => values.canEditRedirections },
        { key: "useRedirection", label: "Forward incoming mail", kind: toggle },
        { key: addresses, label: "Forward to", kind, hint: "One address to a line.", required: true, ...dependent },
        {
            key: "useStillDeliver",
            label: "Keep a copy in this mailbox",
            kind: toggle,
            hint: "Only mail that stays here is answered automatically.",
            ...dependent,
        },
        {
            key: inTurn,
            label: "Take turns",
            kind: toggle,
            hint: "Each message goes to the next address only, not to all.",
            ...dependent,
        },
    ];
}
