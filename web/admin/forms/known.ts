import { choice, named } from "../../common/kinds";
import { loadCountries } from "../../common/person_fields";
import { type Values, api } from "../api";

// What the server offers to choose from. A page has what it needs fetched before its form is drawn.

const sources = {
    domains: ["accounts/domains", "domains"],
    groups: ["accounts/groups", "groups"],
    books: ["accounts/sharedaddressbooks", "sharedAddressBooks"],
    certificates: ["certificates", "certificates"],
    languages: ["languages", "languages"],
    blackLists: ["spam/rblpresets", "presets"],
    rules: ["contentfiltering/catalog", "presets"],
    scanners: ["antivirusfiltering/catalog"],
} as const;

export const known = {
    domains: [] as string[],
    groups: [] as string[],
    books: [] as string[],
    certificates: [] as string[],
    languages: [] as { code: string; name: string }[],
    blackLists: [] as Values[],
    rules: [] as Values[],
    scanners: { presets: [] as Values[], approvedScanners: [] as Values[], appPriorities: [] as Values[] },
};

export type Need = keyof typeof sources | "countries";

export async function learn(...needs: Need[]) {
    for (const need of needs) {
        if (need === "countries") {
            await loadCountries(api);
            continue;
        }
        const [name, key] = sources[need];
        const reply = await api.get<Values>(name);
        known[need] = key ? (reply[key] ?? []) : reply;
    }
}

export const domainChoice = choice(() => named(known.domains));
export const groupChoice = choice(() => named(known.groups));
export const languageChoice = choice(() => known.languages.map(({ code, name }) => [code, name] as const));
