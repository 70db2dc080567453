import { formDialog } from "../../common/form";
import { address, multiline, text } from "../../common/kinds";
import type { Records } from "../../records";
import { entries } from "../forms/entries";
import { folderPath } from "../forms/kinds";
import { type Rule, type RulePreset, known } from "../forms/known";
import { SettingsPage, type Tabs } from "../forms/record_page";
import { field, flag, needed, rows, section } from "../forms/rows";
import { contentActions, sayActions } from "./actions";
import { conditions, sayConditions } from "./conditions";
import type { Action } from "./parts";

function signature(message: string): Partial<Action> {
    const [line, lines] = ["_".repeat(76), message.split("\n")];
    const html = lines.map((text) => text.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`));
    return {
        type: "addSignature",
        textSignature: [line, ...lines].join("\r\n"),
        htmlSignature: `<html><body>\r\n<p>${[line, ...html].join("<br>\r\n")}</p>\r\n</body></html>`,
    };
}

/** Asks what the preset leaves open. Those that need an answer come without their action. */
async function fromPreset(preset: RulePreset): Promise<Rule | undefined> {
    const values = { address: "", message: "", directory: "", notify: false };
    const table = rows<typeof values>(
        preset.requiresRecipient ? needed(field("address", "Send the copies to", address)) : [],
        preset.requiresMessage ? needed(field("message", "Signature", multiline({ rows: 4 }))) : [],
        preset.requiresDirectory ? needed(field("directory", "Directory", folderPath)) : [],
        preset.canSendNotificationToSender ? flag("notify", "Tell the sender what was removed") : [],
    );
    const given = table.length === 0 ? values : await formDialog({ title: preset.name, action: "Next", table, values });
    if (!given) return undefined;
    const action: Partial<Action> | "" =
        (given.address && { type: "sendCopyTo", addresses: [given.address] }) ||
        (given.message && signature(given.message)) ||
        (given.directory && { type: "copyAllAttachmentsToDir", directory: given.directory });
    return {
        ...(given.notify ? preset.ruleNotify : preset.rule),
        originalName: "",
        ...(action && { actions: [action as Action] }),
    };
}

const rules = entries<Rule>({
    noun: "rule",
    unique: "name",
    ordered: true,
    table: rows(
        needed(field("name", "Name", text)),
        flag("enabled", "Enable this rule"),
        needed(
            field(
                "conditions",
                "Conditions",
                conditions,
                "“and” binds more tightly than “or”. Open a condition to put brackets around it.",
            ),
        ),
        needed(field("actions", "Actions", contentActions)),
    ),
    blank: () => ({ enabled: true, name: "", originalName: "", conditions: [], actions: [] }),
    presets: () => known.rules.map((preset) => [preset.name, () => fromPreset(preset)]),
    title: (rule) => rule.name,
    summary: (rule) => `${sayConditions(rule.conditions)}, then ${sayActions(rule.actions)}.`,
    isOff: (rule) => !rule.enabled,
    none: "No rules yet. A preset is a quick way to the first.",
});

const tabs: Tabs<Records["contentfiltering"]> = {
    Rules: rows(
        section(
            "Content filtering",
            "Every email passes the rules from top to bottom, until one stops filtering or deletes it.",
        ),
        flag("isEnabled", "Enable content filtering", "Without this, no rule runs."),
        field("rules", "Rules", rules),
    ),
};

export const ContentRules = () => (
    <SettingsPage title="Content rules" name="contentfiltering" tabs={tabs} needs={["rules"]} />
);
