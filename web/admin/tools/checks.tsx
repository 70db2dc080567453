import { Button } from "../../common/controls";
import { confirm } from "../../common/dialog";
import { choice } from "../../common/kinds";
import { Page } from "../../common/shell";
import { download } from "../api";
import { textLines } from "../forms/kinds";
import { field, needed, rows, when } from "../forms/rows";
import { JobView } from "./job_view";
import { tests } from "./jobs";
import { ToolForm } from "./tool_form";

async function diagnose() {
    const text = "Every port is closed for a moment, and other servers are contacted. This may take several minutes.";
    if (await confirm({ title: "Run the diagnostics?", text, action: "Run" }))
        await tests.start("diagnosticsreport/start");
}

export function Diagnostics() {
    return (
        <Page title="Diagnostics">
            <div class="tool">
                <section class="card">
                    <h2>Setup health check</h2>
                    <p class="hint">
                        Tests the ports, folders, name servers, routes and accounts, and says how to mend what it finds.
                    </p>
                    <div class="row">
                        <Button label="Run diagnostics" icon="pulse" look="primary" onClick={diagnose} />
                    </div>
                </section>
                <JobView slot={tests} kinds={["diagnostics"]} />
                <section class="card">
                    <h2>Configuration report</h2>
                    <p class="hint">All settings in one text, to keep or to show somebody who helps you.</p>
                    <div class="row">
                        <Button
                            label="Download report"
                            icon="download"
                            onClick={() => download("configurationreport", "configuration-report.txt")}
                        />
                    </div>
                </section>
            </div>
        </Page>
    );
}

const modes = choice([
    ["mx", "MX lookup: the mail servers of a domain"],
    ["a", "A lookup: the addresses of a host"],
    ["txt", "TXT lookup: SPF, DKIM and other records"],
    ["ptr", "PTR lookup: the name of an address"],
    ["whatsmtp", "What SMTP? How a mail server greets"],
    ["testdns", "Test DNS: whether name servers answer"],
    ["detectdns", "DNS list: the name servers of this machine"],
    ["testautodns", "Test the name servers of this machine"],
]);

const lookUp = { mode: "mx", param: [] as string[] };

const table = rows<typeof lookUp>(
    field("mode", "Look-up", modes),
    when(
        ({ mode }) => mode !== "detectdns" && mode !== "testautodns",
        needed(field("param", "Hosts / domains", textLines)),
    ),
);

export function LookUps() {
    return (
        <Page title="Look-ups">
            <div class="tool">
                <section class="card">
                    <h2>Lookup utilities</h2>
                    <p class="hint">Ask DNS and other mail servers from where the server stands.</p>
                    <ToolForm
                        table={table}
                        initial={lookUp}
                        action="Look up"
                        run={(values) => tests.start("outmaillookup/start", values)}
                    />
                </section>
                <JobView slot={tests} kinds={["lookup"]} />
            </div>
        </Page>
    );
}
