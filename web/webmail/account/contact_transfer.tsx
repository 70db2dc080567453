import { type Calls, Problem } from "../../common/api";
import { saveFile } from "../../common/files";
import { type Table, formDialog } from "../../common/form";
import { counted } from "../../common/format";
import { choice, file, toggle } from "../../common/kinds";
import { tell } from "../../common/messages";
import { aboutColumns, contactLayout, displayNameField, freeLayout, personFields } from "../../common/person_fields";
import { showRemarks } from "../../common/remarks";
import { Store, useStore } from "../../common/store";
import { api } from "../api";

// Contacts from and to CSV files.

export async function exportContacts() {
    const content = await api.inTurn(async (calls) =>
        calls.file("file", { path: (await calls.post<{ filePath: string }>("addressbookexport")).filePath }),
    );
    saveFile(content, "contacts.csv");
}

interface Source {
    file?: File;
    format: number;
    overwrite: boolean;
}

type ColumnMap = Record<string, string>;

interface Stage {
    number: number;
    map?: ColumnMap;
    fields?: { key: string; description: string }[];
    hasTitles?: boolean;
    imported: number;
    notImported: number;
    errors?: string[];
}

/** The share of the file that is sent, while it is on its way. */
const uploaded = new Store<number | undefined>(undefined);

function Progress() {
    const share = useStore(uploaded);
    return <progress value={share} aria-label="Uploaded" style={{ visibility: share === undefined ? "hidden" : "" }} />;
}

const sourceTable: Table<Source> = [
    {
        key: "file",
        label: "CSV file",
        kind: file(".csv"),
        hint: "For names like Müller, Łukasz or 山田, save it in Excel as “CSV UTF-8”.",
        required: true,
    },
    { key: "format", label: "It comes from", kind: contactLayout },
    { key: "overwrite", label: "Replace contacts of the same name", kind: toggle },
    { draw: () => <Progress /> },
];

/** Goes through all steps each time, so that none depends on what a session remembers. Answers a question, if any. */
async function runImport(
    calls: Calls,
    { file, format, overwrite }: Source,
    map?: ColumnMap,
    tries = 5,
): Promise<Stage | undefined> {
    const proposal = await calls
        .upload<Stage>(
            "addressbookimportfile",
            { file: file! },
            { query: { format }, onProgress: (share) => (uploaded.value = share) },
        )
        .finally(() => (uploaded.value = undefined));
    if (!map && proposal.fields) return proposal;
    const { number } = proposal;
    try {
        if (map) await calls.post("addressbookimportmap", { ...map, number });
        const done = await calls.post<Stage>("addressbookimportoverwrite", { overwrite, number });
        const summary = `${counted(done.imported, "contact")} imported.`;
        if (done.errors) void showRemarks([`${counted(done.notImported, "row")} left out:`, ...done.errors], summary);
        else tell(summary);
        return undefined;
    } catch (error) {
        // It could be read just now: another tab or browser of the same user has put its own file in the place of this.
        const isReplaced = error instanceof Problem && error.key === "errorFileInvalid";
        if (!isReplaced || tries === 1) throw error;
        return runImport(calls, { file, format, overwrite }, map, tries - 1);
    }
}

export async function importContacts() {
    let question: Stage | undefined;
    const source = await formDialog<Source>({
        title: "Import contacts",
        action: "Import",
        table: sourceTable,
        values: { file: undefined, format: freeLayout, overwrite: false },
        save: async (source) => (question = await api.inTurn((calls) => runImport(calls, source))),
    });
    if (!source || !question) return;
    const kind = choice(question.fields!.map(({ key, description }) => [key, description || "None"]));
    await formDialog<ColumnMap>({
        title: "Which column holds what?",
        text: aboutColumns(source.file!.name, !!question.hasTitles),
        action: "Import",
        wide: true,
        table: [{ key: "emailAddress", label: "Email address" }, displayNameField, ...personFields].map(
            ({ key, label }) => ({ key, label, kind, half: true }),
        ),
        values: question.map!,
        save: (map) => api.inTurn((calls) => runImport(calls, source, map)),
    });
}
