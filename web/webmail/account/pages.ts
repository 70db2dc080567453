import type { IconName } from "../../common/icons";
import type { Navbar } from "../api";

// The account pages, and the right that each needs. Their code is in account_page.tsx, which loads on first use.

interface Entry {
    path: string;
    label: string;
    icon: IconName;
    right?: keyof Navbar;
}

const settings = {
    Account: [
        { path: "/settings/personal", label: "Personal information", icon: "user" },
        { path: "/settings/options", label: "Options", icon: "settings" },
        { path: "/settings/password", label: "Password", icon: "lock", right: "canEditPassword" },
        { path: "/settings/language", label: "Language", icon: "globe" },
    ],
    Mail: [
        { path: "/settings/signatures", label: "Signatures", icon: "signature" },
        { path: "/settings/autoresponse", label: "Auto response", icon: "clock", right: "canEditAutoResponse" },
        { path: "/settings/filters", label: "Filters", icon: "filter", right: "canEditFilters" },
        { path: "/settings/junk", label: "Junk mail", icon: "junk", right: "canEditFilters" },
        { path: "/settings/blocked", label: "Blocked senders", icon: "block", right: "canEditFilters" },
        { path: "/settings/retrievals", label: "Other mailboxes", icon: "download", right: "canEditPop3Retrievals" },
    ],
    Domain: [{ path: "/settings/users", label: "Users", icon: "users", right: "canEditUsers" }],
} as const satisfies Record<string, readonly Entry[]>;

const others = [
    { path: "/contacts", right: "canEditAddressBook" },
    { path: "/contacts/groups", right: "canEditAddressBook" },
    { path: "/files", right: "canEditFileStore" },
] as const;

const all = [...Object.values(settings).flat(), ...others];

export type AccountPath = (typeof all)[number]["path"];

const granted = (rights: Navbar) => (entry: Pick<Entry, "path" | "right">) => !entry.right || rights[entry.right];

export function accountPageAt(path: string, rights: Navbar): AccountPath | undefined {
    return all.filter(granted(rights)).find((entry) => entry.path === path)?.path;
}

export function settingsFor(rights: Navbar): [heading: string, pages: Entry[]][] {
    return Object.entries<readonly Entry[]>(settings)
        .map(([heading, pages]): [string, Entry[]] => [heading, pages.filter(granted(rights))])
        .filter(([, pages]) => pages.length > 0);
}
