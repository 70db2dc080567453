import { Problem } from "../../common/api";
import { Button } from "../../common/controls";
import { confirm } from "../../common/dialog";
import { formDialog } from "../../common/form";
import { choice, number, text, textWith, word } from "../../common/kinds";
import { useLoad, usePoll } from "../../common/load";
import { tell } from "../../common/messages";
import type { Records } from "../../records";
import { api } from "../api";
import { addresses, either, folderPath, percent, textLines, ticks, userAddress } from "../forms/kinds";
import { known } from "../forms/known";
import { amount, field, flag, half, is, needed, optional, rows, section, switched, when } from "../forms/rows";
import { asLines } from "../forms/transport";
import { runInDialog, showJob } from "../tools/job_view";
import { tools } from "../tools/jobs";
import { verdictRows } from "./spam_rows";

const mails = { source: "account", address: "", folder: "", dir: "", exts: "eml;txt" };

const sourceTable = rows<typeof mails>(
    field(
        "source",
        "Where the emails are",
        choice([
            ["account", "In a folder of an account"],
            ["directory", "In a directory on the server"],
        ]),
    ),
    when(
        is("source", "account"),
        needed(field("address", "User", userAddress)),
        needed(field("folder", "Folder", text)),
    ),
    when(
        is("source", "directory"),
        needed(field("dir", "Directory", folderPath)),
        field("exts", "File extensions", word, "With semicolons between them."),
    ),
);

async function learnFrom(path: string, title: string, folder: string) {
    const started = await formDialog({
        title,
        action: "Learn",
        table: sourceTable,
        values: { ...mails, folder },
        async save({ address, ...source }) {
            const [user, domain] = address.split("@");
            if (!(await tools.start(path, { ...source, user, domain })))
                throw new Problem("Another job is still running.");
        },
    });
    if (started) showJob(tools);
}

function Database() {
    const load = useLoad(() => api.get<{ status: string }>("bayesstatus", {}, { quiet: true }));
    usePoll(() => document.hidden || load.reload(), 2000);
    async function ask(path: string, done: string) {
        await api.post(path);
        await load.reload();
        tell(done);
    }
    async function reset() {
        const text =
            "All that the filter has learned is lost. It can learn again from the emails that users still have.";
        if (await confirm({ title: "Reset the Bayesian database?", text, action: "Reset", danger: true }))
            await ask("bayesreset", "The database is being reset.");
    }
    return (
        <div class="stack">
            <p class="readout">{load.failure ?? load.data?.status ?? "…"}</p>
            <div class="row">
                <Button
                    label="Learn spam…"
                    onClick={() => void learnFrom("bayesaddspam/start", "Learn spam", "Junk E-mail")}
                />
                <Button
                    label="Learn good email…"
                    onClick={() => void learnFrom("bayesaddnonspam/start", "Learn good email", "Inbox")}
                />
                <Button label="Learn from users now" onClick={() => runInDialog(tools, "bayesautolearn/start")} />
            </div>
            <div class="row">
                <Button
                    label="Remove expired tokens"
                    onClick={() => ask("bayesremove", "Expired tokens are being removed.")}
                />
                <Button label="Reset…" onClick={reset} />
            </div>
        </div>
    );
}

export const bayesRows = rows<Records["spam"]>(
    section("Bayesian filter", "Scores each email by the words that it has learned from spam and from good email."),
    flag("useBayes", "Enable Bayesian filtering", "It works once it has learned from spam and from good email."),
    when(
        "useBayes",
        half(
            "bayesSPAMDetectedScore",
            "It is spam from a score of",
            percent,
            "Such email is treated as you choose below.",
        ),
        verdictRows("BayesSPAMDetected", "bayesSPAMDetected"),
        section("Database", "The buttons act at once, on the filter as it is in force."),
        { draw: () => <Database /> },
        half(
            "bayesMaxTokens",
            "Maximum size",
            number({ unit: "tokens", min: 5000, max: 1_500_000 }),
            "A token is a word that was learned.",
        ),
        amount("bayesTokenExpireTime", "Tokens expire after", "days", "Counted from when one was last seen."),
        section("Learning by score", "The filter learns from email of which it is sure."),
        optional("useBayesLearnSPAMByScore", "bayesLearnSPAMByScore", "Learn as spam from a score of", percent),
        optional("useBayesLearnGoodByScore", "bayesLearnGoodByScore", "Learn as good up to a score of", percent),
        section("Learning from users", "The filter learns from how users have sorted their email."),
        flag("useBayesLearnByUsers", "Learn from users’ folders", "What they put into a junk folder counts as spam."),
        when(
            "useBayesLearnByUsers",
            field("bayesLearnFromGroups", "From these groups", asLines(ticks(() => known.groups))),
            field("bayesLearnFromUsers", "And these users", asLines(addresses())),
            half("useBayesPollModeInterval", "When", either("At an interval", "Once a day")),
            when("useBayesPollModeInterval", amount("bayesPollIntervalMins", "Every", "minutes")),
            when(is("useBayesPollModeInterval", false), half("bayesPollTimeHHMM", "At", textWith({ type: "time" }))),
            amount(
                "bayesLearnByMailsOnlyOfAgeDays",
                "Only emails older than",
                "days",
                "Gives users the time to sort them.",
            ),
            switched(
                flag("useBayesObtainSPAMFromDirs", "Learn spam"),
                field("bayesObtainSPAMFromDirs", "Folders with spam", textLines),
                flag(
                    "bayesDeleteSPAMMailsAfterLearn",
                    "Delete spam once it is learned",
                    "It is taken out of the user’s folder.",
                ),
            ),
            field(
                "useBayesObtainGoodFromApprDirs",
                "Learn good email from",
                either("All other folders", "Only certain folders"),
            ),
            when(
                "useBayesObtainGoodFromApprDirs",
                switched(
                    flag("useBayesIgnoreGoodDirs", "Ignore some folders", "Such as those of sent and deleted email."),
                    field("bayesIgnoreGoodDirs", "Ignored folders", textLines),
                ),
            ),
            when(
                is("useBayesObtainGoodFromApprDirs", false),
                field("bayesObtainGoodFromDirs", "Folders with good email", textLines),
            ),
        ),
    ),
);
