import { formDialog } from "../../common/form";
import { counted } from "../../common/format";
import { text } from "../../common/kinds";
import { tell } from "../../common/messages";
import { type Values, defaultGroup, download, temporary } from "../api";
import { either, path } from "../forms/kinds";
import { domainChoice, groupChoice } from "../forms/known";
import { field, flag, half, is, needed, optional, rows, when } from "../forms/rows";
import { progressRow, uploadFile } from "../forms/upload";
import { showRemarks } from "../remarks";
import { refreshStatusSoon } from "../status/server_state";
import { type Columns, columnChoice, csvFileRow } from "./csv_import";

const mappingTable = (columns: Columns) =>
    rows(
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

function report({ imported, skipped, failed, errors }: Values) {
    const summary = `${counted(imported, "user")} imported${skipped ? `, ${skipped} skipped` : ""}${failed ? `, ${failed} failed` : ""}.`;
    if (!errors) return tell(summary);
    showRemarks(
        [
            "These steps failed. A name or password may be invalid or taken, or a domain full:",
            ...errors.slice(0, 200),
            ...(errors.length > 200 ? [`And ${errors.length - 200} more.`] : []),
        ],
        summary,
    );
}

export async function importUsers(domain: string, reload: () => Promise<void>) {
    let proposal: Values = {};
    const source = await formDialog<Values>({
        title: "Import users",
        text: "The file needs a column for the name and one for the password. You choose them next.",
        action: "Next",
        table: [csvFileRow, progressRow],
        values: { file: undefined },
        save: async ({ file }) => (proposal = await uploadFile("importuserscsv", file)),
    });
    if (!source) return;
    const { map, columns, isIndexes } = proposal;
    let outcome: Values | undefined;
    await formDialog<Values>({
        title: "Which column holds what?",
        text: `These are the columns of ${source.file.name}.`,
        action: "Import",
        wide: true,
        table: mappingTable(columns),
        values: {
            userField: map.userColumn,
            passField: map.passwordColumn,
            domainField: map.domainColumn,
            groupField: map.groupColumn,
            enabledField: map.enabledColumn,
            dirField: map.dirColumn,
            domainSet: domain,
            groupSet: defaultGroup,
            enabledSet: true,
            enabledTrue: "1",
            enabledFalse: "0",
            updateExisting: false,
        },
        async save(values) {
            const uses = {
                useDomain: !!values.domainField,
                useGroup: !!values.groupField,
                useEnabled: !!values.enabledField,
                useDir: !!values.dirField,
            };
            outcome = await uploadFile("importuserscsv", source.file, {
                ...values,
                ...uses,
                indexes: isIndexes,
                phase: "commit",
            });
        },
    });
    refreshStatusSoon();
    await reload();
    if (outcome) report(outcome);
}

const exportTable = rows(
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
    return formDialog<Values>({
        title: "Export all users",
        text: "Choose the columns and their titles.",
        action: "Export",
        wide: true,
        table: exportTable,
        values: {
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
        },

        save: (values) =>
            download("exportuserscsv", "users.csv", {
                ...values,
                path: values.kept ? values.path : temporary(`users-${Date.now()}.csv`),
            }),
    });
}
