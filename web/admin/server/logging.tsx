import type { Kind } from "../../common/form";
import type { Records } from "../../records";
import { SettingsPage, type Tabs } from "../forms/record_page";
import { amount, field, flag, optional, rows, section } from "../forms/rows";

const depths = { none: "No logging", normal: "Normal logging", "normal-debug": "Normal and debug logging" };

const depthOfEach: Kind<Records["logging"]["services"]> = {
    Control: ({ value, onChange, label, input }) => (
        <fieldset class="pairs" {...input} aria-label={label}>
            {value.map((log) => (
                <label>
                    {log.displayName}
                    <select
                        name="depth"
                        value={log.depth}
                        onChange={({ currentTarget }) =>
                            onChange(
                                value.map((other) => (other === log ? { ...log, depth: currentTarget.value } : other)),
                            )
                        }
                    >
                        {Object.entries(depths).map(([depth, text]) => (
                            <option value={depth}>{text}</option>
                        ))}
                    </select>
                </label>
            ))}
        </fieldset>
    ),
};

const tabs: Tabs<Records["logging"]> = {
    Logging: rows(
        section("Log files", "Each service writes numbered files of its own."),
        flag("enabled", "Enable logging"),
        amount("fileSizeKB", "File size", "KB", "At this size a new file is begun."),
        amount("cacheSizeKB", "Cache size", "KB", "With 0 every line is written at once."),
        optional("useAutoDeleteAfterDays", "autoDeleteAfterDays", "Auto-delete after", "days"),
        amount("autoCleanupLogsTimeMins", "Auto-cleanup log check", "minutes", "How often old files are looked for."),
        section("Activity logging", "Debug logging tells every step, and fills files fast."),
        field("services", "What each log tells", depthOfEach),
    ),
};

export const Logging = () => <SettingsPage title="Logging" name="logging" tabs={tabs} />;
