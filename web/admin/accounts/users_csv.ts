import { formDialog } from "../../common/form";
import { counted } from "../../common/format";
import { choice, text } from "../../common/kinds";
import { tell } from "../../common/messages";
import { showRemarks } from "../../common/remarks";
import { defaultGroup, download, temporary } from "../api";
import { either, path } from "../forms/kinds";
import { domainChoice, firstDomain, groupChoice } from "../forms/known";
import { field, flag, half, is, needed, optional, rows, when } from "../forms/rows";
import { progressRow, uploadFile } from "../forms/upload";
import { refreshStatusSoon } from "../status/server_state";
import { type Columns, type CsvSource, columnChoice, csvFileRow } from "./csv_import";

interface Proposal {
    map: Record<
        "userColumn" | "passwordColumn" | "domainColumn" | "groupColumn" | "enabledColumn" | "dirColumn",
        string
    >;
    columns: Columns;
    /** The first row holds no titles but a user. */
    isIndexes: boolean;
}

const columnFields = ["userField", "passField", "domainField", "groupField", "enabledField", "dirField"] as const;
const titles = "titles";

/** The form has columns by their numbers: the title of one may turn out to be a user's name. */
function mappingOf({ map, columns, isIndexes }: Proposal, domain: string) {
    const numberOf = (title: string) => title && String(columns!.findIndex(({ key }) => key === title) - 1);
    return {
        // Without a title that is needed, nobody but the file's owner knows what that row is.
        firstRow: isIndexes ? "user" : map.userColumn || map.passwordColumn ? titles : "",
        userField: numberOf(map.userColumn),
        passField: numberOf(map.passwordColumn),
        domainField: numberOf(map.domainColumn),
        groupField: numberOf(map.groupColumn),
        enabledField: numberOf(map.enabledColumn),
        dirField: numberOf(map.dirColumn),
        domainSet: firstDomain(domain),
        groupSet: defaultGroup,
        enabledSet: true,
        enabledTrue: "1",
        enabledFalse: "0",
        updateExisting: false,
    };
}

function mappingTable({ isIndexes, ...proposal }: Proposal) {
    const columns = proposal.columns!.map(({ description }, at) => ({ key: at ? String(at - 1) : "", description }));
    const firstRow = columns.flatMap(({ description }) => description || []);
    return rows<ReturnType<typeof mappingOf>>(
        when(
            () => !isIndexes,
            needed(
                field(
                    "firstRow",
                    "The first row",
                    choice([
                        [titles, "Holds the titles of the columns"],
                        ["user", "Is a user like the others"],
                    ]),
                    `It says: ${firstRow.join(", ")}`,
                ),
            ),
        ),
        needed(half("userField", "User", columnChoice(columns))),
        needed(half("passField", "Password", columnChoice(columns))),
        half("domainField", "Domain", columnChoice(columns, "The same for all")),
        half("domainSet", "Domain of all", domainChoice, { enabled: is("domainField", "") }),
        half("groupField", "Group", columnChoice(columns, "The same for all")),
        half("groupSet", "Group of all", groupChoice, { enabled: is("groupField", "") }),
        half("dirField", "Directory", columnChoice(columns, "Chosen by the server")),
        half("enabledField", "Enabled", columnChoice(columns, "The same for all")),
        when(
            "enabledField",
            half("enabledTrue", "Text for enabled", text),
            half("enabledFalse", "Text for disabled", text),
        ),
        when(is("enabledField", ""), flag("enabledSet", "Enable all of them")),
        flag("updateExisting", "Update users who exist already", "Otherwise they are skipped."),
        progressRow,
    );
}

interface Outcome {
    imported: number;
    skipped: number;
    failed: number;
    errors?: string[] | null;
}

function report({ imported, skipped, failed, errors }: Outcome) {
    const summary = `${counted(imported, "user")} imported${skipped ? `, ${skipped} skipped` : ""}${failed ? `, ${failed} failed` : ""}.`;
    if (!errors) return tell(summary);
    showRemarks(
        [
            "These steps failed:",
            ...errors.slice(0, 200),
            ...(errors.length > 200 ? [`And ${errors.length - 200} more.`] : []),
        ],
        summary,
    );
}

export async function importUsers(domain: string, reload: () => Promise<void>) {
    let proposal: Proposal | undefined;
    const source = await formDialog<CsvSource>({
        title: "Import users",
        text: "The file needs a column for the name and one for the password. You choose them next.",
        action: "Next",
        table: [csvFileRow, progressRow],
        values: { file: undefined },
        save: async ({ file }) => (proposal = await uploadFile("importuserscsv", file!)),
    });
    if (!source?.file || !proposal) return;
    const { file } = source;
    const { columns, isIndexes } = proposal;
    let running: Promise<Outcome> | undefined;
    let outcome: Outcome | undefined;
    await formDialog({
        title: "Which column holds what?",
        text: `These are the columns of ${file.name}.${isIndexes ? " It has no titles: its first row is a user too." : ""}`,
        action: "Import",
        wide: true,
        table: mappingTable(proposal),
        values: mappingOf(proposal, domain),
        async save({ firstRow, ...values }) {
            const indexes = firstRow !== titles;
            if (!indexes)
                for (const field of columnFields)
                    if (values[field]) values[field] = columns![Number(values[field]) + 1]!.key;
            const uses = {
                useDomain: !!values.domainField,
                useGroup: !!values.groupField,
                useEnabled: !!values.enabledField,
                useDir: !!values.dirField,
            };
            running = uploadFile<Outcome>("importuserscsv", file, { ...values, ...uses, indexes, phase: "commit" });
            outcome = await running.finally(() => (running = undefined));
        },
    });
    if (running) {
        tell("The import goes on. You are told when it has ended.");
        outcome = await running;
    }
    refreshStatusSoon();
    await reload();
    if (outcome) report(outcome);
}

const exported = {
    useUser: true,
    userField: "User",
    useDomain: true,
    domainField: "Domain",
    useEmailAddress: true,
    emailAddressField: "Email Address",
    usePassword: false,
    passwordField: "Password",
    useGroup: true,
    groupField: "Group",
    useDir: false,
    dirField: "Directory",
    useEnabled: true,
    enabledField: "Enabled",
    enabledTrue: "1",
    enabledFalse: "0",
    kept: false,
    path: "",
};

const exportTable = rows<typeof exported>(
    optional("useUser", "userField", "User", text),
    optional("useDomain", "domainField", "Domain", text),
    optional("useEmailAddress", "emailAddressField", "Email address", text),
    optional("usePassword", "passwordField", "Password", text, "In plain text. An import needs it."),
    optional("useGroup", "groupField", "Group", text),
    optional("useDir", "dirField", "Directory", text),
    optional("useEnabled", "enabledField", "Enabled", text),
    when("useEnabled", half("enabledTrue", "Text for enabled", text), half("enabledFalse", "Text for disabled", text)),
    field("kept", "Where to", either("A file on the server, and a download", "This computer, as a download")),
    when("kept", needed(field("path", "File", path({ newFile: () => "users.csv" })))),
);

export function exportUsers() {
    return formDialog({
        title: "Export all users",
        text: "Choose the columns and their titles.",
        action: "Export",
        wide: true,
        table: exportTable,
        values: exported,
        save: (values) =>
            download("exportuserscsv", "users.csv", {
                ...values,
                path: values.kept ? values.path : temporary(`users-${Date.now()}.csv`),
            }),
    });
}
