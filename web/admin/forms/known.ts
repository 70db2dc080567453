import { choice, named } from "../../common/kinds";
import { loadCountries } from "../../common/person_fields";
import type { Records } from "../../records";
import { api } from "../api";

// What the server offers to choose from. A page has what it needs fetched before its form is drawn.

const sources = {
    domains: ["accounts/domains", "domains"],
    domainsForAccounts: ["accounts/domains?forAccounts=true", "domains"],
    groups: ["accounts/groups", "groups"],
    books: ["accounts/sharedaddressbooks", "sharedAddressBooks"],
    certificates: ["certificates", "certificates"],
    languages: ["languages", "languages"],
    blackLists: ["spam/rblpresets", "presets"],
    rules: ["contentfiltering/catalog", "presets"],
    scanners: ["antivirusfiltering/catalog"],
} as const;

type BlackList = Records["spam"]["spamRBLs"][number];
export type Rule = Records["contentfiltering"]["rules"][number];
export type Scanner = Records["antivirusfiltering"]["scanners"][number];

export interface RulePreset {
    name: string;
    /** What it needs to be told. */
    requiresRecipient: boolean;
    requiresMessage: boolean;
    requiresDirectory: boolean;
    canSendNotificationToSender: boolean;
    rule: Rule;
    ruleNotify: Rule;
}

export interface ScannerPreset {
    name: string;
    scanner: Omit<Scanner, "enabled" | "name" | "originalName" | "actions">;
    actions: Scanner["actions"];
    actionsNotify: Scanner["actions"];
}

export const known = {
    domains: [] as string[],
    /** An alias or a backup takes no new users and lists. */
    domainsForAccounts: [] as string[],
    groups: [] as string[],
    books: [] as string[],
    certificates: [] as string[],
    languages: [] as { code: string; name: string }[],
    blackLists: [] as { name: string; rbl: BlackList }[],
    rules: [] as RulePreset[],
    scanners: {
        presets: [] as ScannerPreset[],
        approvedScanners: [] as { name: string; config: ScannerPreset["scanner"] }[],
        appPriorities: [] as { key: string; label: string }[],
    },
};

export type Need = keyof typeof sources | "countries";

export async function learn(...needs: Need[]) {
    for (const need of needs) {
        if (need === "countries") {
            await loadCountries(api);
            continue;
        }
        const [name, key] = sources[need];
        const reply = await api.get<Record<string, unknown>>(name);
        Object.assign(known, { [need]: key ? (reply[key] ?? []) : reply });
    }
}

/** What such a choice begins with: the domain that is looked at, if it takes accounts. */
export const firstDomain = (wished: string) =>
    known.domainsForAccounts.includes(wished) ? wished : (known.domainsForAccounts[0] ?? "");
export const domainChoice = choice(() => named(known.domainsForAccounts));
export const groupChoice = choice(() => named(known.groups));
export const languageChoice = choice(() => known.languages.map(({ code, name }) => [code, name] as const));
