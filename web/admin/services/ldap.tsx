import { choice, named, word } from "../../common/kinds";
import type { Records } from "../../records";
import { entries } from "../forms/entries";
import { filePath, folderPath, secret, ticks } from "../forms/kinds";
import { known } from "../forms/known";
import { depending } from "../forms/record_context";
import { SettingsPage, type Tabs } from "../forms/record_page";
import { field, flag, needed, optional, rows, section, switched } from "../forms/rows";
import { purposes } from "../purposes";
import { listeningRows, restrictionRows } from "./listening";

type LdapSettings = Records["ldap"];
type Database = LdapSettings["databases"][number];

const databaseTable = rows<Database>(
    flag("enabled", "Enable LDAP database"),
    needed(field("name", "Name", word, "Mail programs give it as their bind DN.")),
    switched(flag("usePassword", "Use password"), needed(field("password", "Password", secret))),
    field("outputFilePath", "Output file path", filePath, "Left empty, a file in the database directory is taken."),
    section("Compile records from"),
    field(
        "domains",
        "Domains",
        ticks(() => known.domains),
    ),
    field(
        "groups",
        "Groups",
        ticks(() => known.groups),
    ),
    field(
        "sharedAddressBooks",
        "Shared address books",
        ticks(() => known.books),
    ),
);

function freeFile({ databasesPath, databases }: LdapSettings, name: string): string {
    for (let count = 1; ; count++) {
        const file = `${databasesPath.replace(/[\\/]?$/, "\\")}${name.replace(/[^\w-]/g, "_")}${count > 1 ? count : ""}.ldap`;
        if (!databases.some((other) => other.outputFilePath.toLowerCase() === file.toLowerCase())) return file;
    }
}

const databases = depending((settings: LdapSettings) =>
    entries<Database>({
        noun: "database",
        unique: "name",
        table: databaseTable,
        blank: () => ({
            enabled: true,
            name: "",
            usePassword: false,
            password: "",
            outputFilePath: "",
            domains: [],
            groups: [],
            sharedAddressBooks: [],
        }),
        close: (values) => ({ ...values, outputFilePath: values.outputFilePath || freeFile(settings, values.name) }),
        title: (entry) => entry.name,
        summary: (entry) =>
            [...entry.domains, ...entry.groups, ...entry.sharedAddressBooks].join(", ") || "No records are chosen.",
        isOff: (entry) => !entry.enabled,
        none: "A database is a directory in which mail programs look up addresses.",
    }),
);

const databaseChoice = depending(({ databases }: LdapSettings) =>
    choice(() => named(databases.map(({ name }) => name))),
);

const tabs: Tabs<LdapSettings> = {
    Service: listeningRows(purposes.ldap),
    Databases: rows(
        section("LDAP databases", "Each is compiled from users’ cards and shared address books."),
        field("databases", "Databases", databases),
        optional(
            "useDefault",
            "defaultDatabase",
            "Default database",
            databaseChoice,
            "For a bind name that no database has.",
        ),
        section("Compiling", "A new or changed database shows once it has been compiled."),
        optional(
            "useAutoCompile",
            "autoCompileIntervalMins",
            "Auto-compile interval",
            "minutes",
            "Without it, only the desktop program compiles.",
        ),
        field("databasesPath", "Database directory", folderPath),
    ),
    "IP restrictions": restrictionRows,
};

export const Ldap = () => <SettingsPage title="LDAP" name="ldap" tabs={tabs} needs={["domains", "groups", "books"]} />;
