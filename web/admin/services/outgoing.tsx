import { Button } from "../../common/controls";
import { confirm } from "../../common/dialog";
import { counted } from "../../common/format";
import { word } from "../../common/kinds";
import { tell } from "../../common/messages";
import type { Records } from "../../records";
import { api } from "../api";
import { entries, flatEntries, remembering } from "../forms/entries";
import { ipAddress } from "../forms/ip_kinds";
import { domainName, filePath, ownDomain } from "../forms/kinds";
import { SettingsPage, type Tabs } from "../forms/record_page";
import { amount, buttons, field, flag, needed, optional, rows, section, switched } from "../forms/rows";
import { purposes } from "../purposes";
import { dkimRows } from "./dkim";
import { newRoute, routeRows, routeTests } from "./route";

type OutMail = Records["outmail"];
type StaticRoute = OutMail["staticRoutes"][number];

const staticRoutes = flatEntries<StaticRoute, "route">("route", {
    noun: "static route",
    unique: "domain",
    table: rows(
        flag("enabled", "Enable static route"),
        needed(field("domain", "Recipient domain", domainName)),
        section("Outgoing route"),
        routeRows,
        routeTests("static"),
        section("Outgoing email queue", "In place of the usual times."),
        optional("useQueueLifeMins", "queueLifeMins", "Lifetime", "minutes"),
        optional("useResendDelayMins", "resendDelayMins", "Resend delay", "minutes"),
    ),
    blank: () => ({
        enabled: true,
        domain: "",
        useQueueLifeMins: false,
        queueLifeMins: 180,
        useResendDelayMins: false,
        resendDelayMins: 10,
        route: newRoute,
    }),
    title: (entry) => entry.domain,
    summary: ({ route }) =>
        route.method === "relay" ? `Through ${route.relayHost}, port ${route.relayPort}` : "Straight to its servers",
    isOff: (entry) => !entry.enabled,
    none: "All email takes the outgoing route.",
});

const localAddresses = entries<OutMail["localIPs"][number]>({
    noun: "local IP bind",
    narrow: true,
    unique: "domain",
    table: rows(
        needed(field("domain", "Sender domain", ownDomain)),
        needed(field("ip", "Local IP address", ipAddress)),
    ),
    blank: () => ({ domain: "", ip: "" }),
    title: (entry) => entry.domain,
    summary: (entry) => `Sends from ${entry.ip}`,
    none: "No domain has an address of its own.",
});

async function clearQueue() {
    const text = "All email that waits for other servers is deleted, and no sender is told. This cannot be undone.";
    if (!(await confirm({ title: "Clear the outgoing email queue?", text, action: "Clear queue", danger: true })))
        return;
    const { deleteCount } = await api.post<{ deleteCount: number }>("outmailclearqueue");
    tell(`${counted(deleteCount, "email")} deleted.`);
}

const tabs: Tabs<OutMail> = {
    Route: rows(
        section("Outgoing route", purposes.outMail),
        flag("isEnabled", "Enable outgoing email"),
        routeRows,
        routeTests("main"),
    ),
    Queue: rows(
        section("Queue", "Email waits here until another server takes it."),
        amount("queueLifeMins", "Lifetime", "minutes", "An email that waits longer is given up."),
        amount("resendDelayMins", "Resend delay", "minutes", "Between two tries."),
        amount("maxQueueSize", "Maximum queue size", "emails"),
        amount("maxOutboundConnections", "Maximum outbound connections"),
        amount("maxRecipientsPerTransaction", "Maximum recipients per transaction"),
        buttons(() => <Button label="Clear queue…" icon="trash" onClick={clearQueue} />),
        section("What the sender is told"),
        switched(
            flag("useSendWarningMails", "Send warning to sender", "While an email still waits."),
            amount("sendWarningMailsAfterMins", "After", "minutes"),
            flag("attachOriginalMailToWarningMail", "Attach original email to the warning"),
        ),
        switched(
            flag("useSendFailureMails", "Send failure to sender", "When an email is given up."),
            flag("attachOriginalMailToFailureMail", "Attach original email to the failure"),
        ),
        flag(
            "useSendTransmissionConfirmation",
            "Send transmission confirmation",
            "When another server has taken an email.",
        ),
        section("Recipient delivery failure"),
        switched(
            flag("useRecipientFailApplication", "Execute application on recipient delivery failure"),
            field("recipientFailApplicationPath", "Application path", filePath),
            field("recipientFailApplicationParameters", "Parameters", word, "%s stands for the recipient’s address."),
        ),
    ),
    "Static routes": rows(
        section("Static routes", "Email for these domains takes a route of its own."),
        flag("useStaticRoutes", "Enable static routes"),
        field("staticRoutes", "Routes", remembering("domain", "originalDomain", staticRoutes)),
    ),
    "IP binding": rows(
        section("Local IP address", "Which of this machine’s addresses outbound connections come from."),
        optional("useDefaultLocalIP", "defaultLocalIP", "Default bind to local IP address", ipAddress),
        field("localIPs", "Bind to local IP address when sending from domain", localAddresses),
    ),
    DKIM: dkimRows,
};

export const OutgoingMail = () => (
    <SettingsPage title="Outgoing email" name="outmail" tabs={tabs} needs={["domains"]} />
);
