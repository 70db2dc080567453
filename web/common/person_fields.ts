import type { Calls } from "./api";
import type { Field, Kind } from "./form";
import { type Choices, choice, textWith } from "./kinds";

// What the server knows of a person: the same for a sign-up, the own card, a contact and a domain's user.

let countries: Choices<string> = [];

/** Must have ended before the field "country" is drawn. */
export async function loadCountries(calls: Pick<Calls, "get">) {
    if (countries.length > 0) return;
    const reply = await calls.get<{ countries: { code: string; name: string }[] }>("countries");
    countries = reply.countries.map(({ code, name }) => [code, name]);
}

const line = textWith({ maxLength: 255 });

const details = {
    firstName: ["First name", line],
    surname: ["Surname", line],
    company: ["Company", line],
    department: ["Department", line],
    telephone: ["Telephone", textWith({ type: "tel", maxLength: 255 })],
    street: ["Street", line],
    postcode: ["Postal code", line],
    city: ["City", line],
    state: ["State or county", line],
    country: ["Country", choice(() => countries)],
    description: ["Note", line],
} satisfies Record<string, [string, Kind<string>]>;

export type Person = Record<keyof typeof details | "displayName", string>;

export const personFields: Field<Person>[] = Object.entries(details).map(([key, [label, kind]]) => ({
    key: key as keyof Person,
    label,
    kind,
    half: key !== "description",
}));
export const nameFields = personFields.slice(0, 2);
export const detailFields = personFields.slice(2);
export const displayNameField: Field<Person> = { key: "displayName", label: "Display name", kind: line };

/** The check of a field in which a password is repeated. */
export function repeats<V>(first: keyof V, second: keyof V) {
    return (values: V) => values[first] !== values[second] && "The two passwords differ.";
}

/** The layouts of CSV files with contacts, in the order of the server's numbers. */
const layouts = [
    "This mail service",
    "Outlook, home details",
    "Outlook, business details",
    "Outlook Express, home details",
    "Outlook Express, business details",
    "Eudora, home details",
    "Eudora, business details",
    "Mozilla, home details",
    "Mozilla, business details",
    "Another program",
];

export const contactLayout = choice(layouts.map((label, format) => [format, label]));
export const freeLayout = layouts.length - 1;

/** Above the question which column of a file holds what. */
export const aboutColumns = (file: string, hasTitles: boolean) =>
    `These are the columns of ${file}. ` +
    (hasTitles ? "Its first row is taken for their titles." : "It has no titles: its first row is a contact too.");
