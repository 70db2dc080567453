import { Button, Notice } from "../../common/controls";
import { confirm } from "../../common/dialog";
import { classes, formatDuration, formatNumber, formatSize } from "../../common/format";
import { Icon, type IconName } from "../../common/icons";
import { useLoad } from "../../common/load";
import { Page } from "../../common/shell";
import { useStore } from "../../common/store";
import { purposes } from "../purposes";
import { Light, ServerLight } from "./light";
import { reinitialise } from "./reinitialise";
import { type Status, countOf, refreshStatus, status } from "./server_state";

/** By the keys of the status. */
const accounts: Record<string, [path: string, label: string, icon: IconName]> = {
    domains: ["/domains", "Domains", "globe"],
    users: ["/users", "Users", "user"],
    groups: ["/groups", "Groups", "users"],
    mailingLists: ["/lists", "Mailing lists", "send"],
    sharedAddressBooks: ["/books", "Address books", "book"],
};
const parts: Record<string, [path: string, label: string, purpose: string]> = {
    smtp: ["/smtp", "SMTP", purposes.smtp],
    pop3: ["/pop3", "POP3", purposes.pop3],
    imap4: ["/imap4", "IMAP4", purposes.imap4],
    webmail: ["/webmail", "WebMail", purposes.webmail],
    ldap: ["/ldap", "LDAP", purposes.ldap],
    remoteAdmin: ["/remote-admin", "Remote Admin", "Control the settings remotely from a web browser."],
    outMail: ["/outgoing", "Outgoing email", purposes.outMail],
    pop3Retr: ["/retrievals", "POP3 retrievals", "Retrieve email from other sources."],
    spam: ["/spam", "Anti-spam", "Refuse or flag unwanted email."],
    content: ["/rules", "Content rules", "Sort, change or stop email by rules."],
    antivirus: ["/antivirus", "Virus scanners", "Have attachments checked."],
    logging: ["/logging", "Logging", ""],
};

/** The server's status texts are terse: "25/587 - 1 connections - 3 KB in and 1 KB out. 0 entries in queue." */
const piecesOf = (text: string) =>
    text
        .replace(/\b1 connections/, "1 connection")
        .replace(" in and ", " in, ")
        .replace(" entries in queue", " in the queue")
        .split(/ - |\. |\.$/)
        .filter(Boolean);

const describeServer = (text: string) =>
    piecesOf(text)
        .join(" · ")
        .replace(
            /^(?:(\d+) Days? )?(\d+):(\d+):(\d+)/,
            (_, days = 0, hours, minutes, seconds) =>
                `Running for ${formatDuration(((days * 24 + +hours) * 60 + +minutes) * 60 + +seconds)}`,
        );

function describeService(text: string): string {
    const pieces = piecesOf(text).filter((piece) => !/^(On|Off)line$/.test(piece));
    const ports = /^[\d/]+$/.test(pieces[0] ?? "") ? pieces.shift()!.split("/") : undefined;
    const [traffic, others] = [true, false].map((wanted) =>
        pieces.filter((piece) => piece.endsWith(" out") === wanted),
    );
    const first = [...(ports ? [`Port${ports.length > 1 ? "s" : ""} ${ports.join(", ")}`] : []), ...others!];
    return [first.join(" · "), ...traffic!].join("\n");
}

interface PartState {
    name: string;
    on: boolean;
    state: string;
    detail?: string;
    alarm?: boolean;
}

function Part({ name, on, state, detail, alarm }: PartState) {
    const [path, label, purpose] = parts[name]!;
    return (
        <a class="part" href={path}>
            <Light on={on && !alarm} alarm={alarm} />
            <strong>{label}</strong>
            <span class={classes("part-state", alarm ? "alarm" : on && "on")}>{state}</span>
            <span class="hint">{detail || purpose}</span>
        </a>
    );
}

/** A scanner that fails, and the email that it holds up. */
function describeTrouble({ failures = [], waitingMails = 0 }: Status["filters"][number]): string {
    if (!failures.length) return "";
    const names = failures.map(({ scanner, cause }) => `${scanner} fails: ${cause}.`).join(" ");
    return `${names} ${formatNumber(waitingMails)} ${waitingMails === 1 ? "email waits" : "emails wait"}.`;
}

async function askAndReinitialise() {
    const text = "The server reads its settings anew and puts them in force. Clients may have to connect again.";
    if (await confirm({ title: "Re-initialise the server?", text, action: "Re-initialise" })) await reinitialise();
}

export function Overview() {
    useLoad(refreshStatus);
    const state = useStore(status);
    const { logs } = state;
    return (
        <Page title="Overview" actions={<Button label="Re-initialise" icon="refresh" onClick={askAndReinitialise} />}>
            <div class="overview">
                {countOf(state, "users") === 0 && (
                    <Notice
                        actions={
                            <a class="button primary" href="/first-steps">
                                Take the first steps
                            </a>
                        }
                    >
                        This server has no user yet. A few questions get it ready for its first email.
                    </Notice>
                )}
                <div class="overview-head">
                    <ServerLight />
                    <p class="hint">{describeServer(state.server)}</p>
                </div>
                <div class="tiles">
                    {Object.entries(accounts).map(([name, [path, label, icon]]) => (
                        <a class="tile" href={path}>
                            <Icon name={icon} />
                            <strong>{formatNumber(countOf(state, name) ?? 0)}</strong>
                            <span>{label}</span>
                        </a>
                    ))}
                </div>
                <section>
                    <h2>Services</h2>
                    <div class="parts">
                        {state.services.map(({ key, running, detail }) => (
                            <Part
                                name={key}
                                on={running}
                                state={running ? "Online" : "Offline"}
                                detail={describeService(detail)}
                            />
                        ))}
                    </div>
                </section>
                <section>
                    <h2>Filters and logs</h2>
                    <div class="parts">
                        {state.filters.map((filter) => {
                            const trouble = describeTrouble(filter);
                            const usual = filter.enabled ? "On" : "Off";
                            return (
                                <Part
                                    name={filter.key}
                                    on={filter.enabled}
                                    alarm={!!trouble}
                                    state={trouble ? "Fails" : usual}
                                    detail={trouble}
                                />
                            );
                        })}
                        <Part
                            name="logging"
                            on={logs.enabled}
                            state={logs.enabled ? "On" : "Off"}
                            detail={`Files of ${formatSize(logs.fileSizeKB * 1024)}, written ${
                                logs.cacheSizeKB ? `every ${formatSize(logs.cacheSizeKB * 1024)}` : "at once"
                            }.`}
                        />
                    </div>
                </section>
            </div>
        </Page>
    );
}
