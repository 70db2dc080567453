import { Button } from "../../common/controls";
import { choice, text, word } from "../../common/kinds";
import { MenuButton } from "../../common/menu";
import type { Records } from "../../records";
import { pick } from "../api";
import { entries, remembering } from "../forms/entries";
import { filePath } from "../forms/kinds";
import { type Scanner, type ScannerPreset, known } from "../forms/known";
import { SettingsPage, type Tabs } from "../forms/record_page";
import { amount, buttons, field, flag, half, is, needed, rows, section, when } from "../forms/rows";
import { runQuickTest } from "../tools/quick_test";
import { sayActions, scannerActions } from "./actions";
import { returnValueHint } from "./conditions";

const programKeys = [
    "application",
    "arguments",
    "threadPriority",
    "returnValueMode",
    "returnValue",
    "hideWindow",
    "failIsVirus",
] as const;
const origins: Record<string, string> = { all: "All email", incoming: "Incoming email", outgoing: "Outgoing email" };

const table = rows<Scanner>(
    needed(field("name", "Name", text)),
    flag("enabled", "Enable this scanner"),
    section("Application"),
    needed(field("application", "Application", filePath)),
    field("arguments", "Arguments", word, "%s stands for the file to scan."),
    half(
        "returnValueMode",
        "It has found a virus when it",
        choice([
            ["returnValue", "Returns certain values"],
            ["fileDeletion", "Deletes the file"],
        ]),
    ),
    when(is("returnValueMode", "returnValue"), needed(half("returnValue", "Return values", word, returnValueHint))),
    half(
        "threadPriority",
        "Priority",
        choice(() => known.scanners.appPriorities.map(({ key, label }) => [key, label])),
    ),
    flag(
        "failIsVirus",
        "Treat a failure of the scanner as a virus",
        "Once it has failed for as long as mail may wait in the outgoing queue. Until then the email is scanned again.",
    ),
    buttons(({ values, set }) => (
        <>
            <Button
                label="Test scanner"
                icon="pulse"
                onClick={() =>
                    runQuickTest(
                        "antivirusfiltering/testscanner",
                        pick(values, programKeys),
                        "The scanner found the harmless test virus.",
                    )
                }
            />
            <MenuButton
                label="Fill in for a known scanner"

                look="quiet"
                items={() =>
                    known.scanners.approvedScanners.map(({ name, config }) => ({
                        label: name,
                        run: () => set(pick(config, programKeys)),
                    }))
                }
            />
        </>
    )),
    section("What is scanned", "Attachments always are."),
    half("scanOrigin", "Which email", choice(Object.entries(origins))),
    flag("scanBodyParts", "Also the text of the email"),
    flag("scanRawEmailData", "Also the raw email as a whole"),
    section("When a virus is found"),
    needed(field("actions", "Actions", scannerActions)),
);

const fromPreset = ({ name, scanner }: ScannerPreset, actions: Scanner["actions"]) => ({
    enabled: true,
    name,
    ...scanner,
    actions,
});

const scanners = entries<Scanner>({
    noun: "scanner",
    unique: "name",
    ordered: true,
    table,
    blank: () => fromPreset({ ...known.scanners.presets[0]!, name: "" }, known.scanners.presets[0]!.actions),
    presets: () =>
        known.scanners.presets.flatMap((preset) => [
            [preset.name, () => fromPreset(preset, preset.actions)],
            [`${preset.name} that tells the sender`, () => fromPreset(preset, preset.actionsNotify)],
        ]),
    title: (scanner) => scanner.name,
    summary: (scanner) =>
        `${origins[scanner.scanOrigin]}, with ${scanner.application}. If infected, ${sayActions(scanner.actions)}.`,
    isOff: (scanner) => !scanner.enabled,
    none: "Add a virus scanner that is installed on the server.",
});

const tabs: Tabs<Records["antivirusfiltering"]> = {
    Scanners: rows(
        section("Antivirus filtering", "Each attachment is handed to the scanners, from top to bottom."),
        flag("isEnabled", "Enable antivirus filtering", "Without this, no scanner runs."),
        field("scanners", "Scanners", remembering("name", "originalName", scanners)),
        amount("maxSimultaneousScans", "Maximum simultaneous scans", "", "Further email waits for its turn."),
    ),
};

export const Antivirus = () => (
    <SettingsPage title="Virus scanners" name="antivirusfiltering" tabs={tabs} needs={["scanners"]} />
);
