import { choice, named } from "../../common/kinds";
import type { Records } from "../../records";
import { ipLines, ipList } from "../forms/ip_kinds";
import { ports } from "../forms/kinds";
import { depending } from "../forms/record_context";
import { SettingsPage, type Tabs } from "../forms/record_page";
import { amount, field, flag, is, needed, rows, section, switched, when } from "../forms/rows";
import { purposes } from "../purposes";

/** What all services have, and those with TLS. */
type Listening = Pick<Records["pop3"], keyof Records["pop3"] & keyof Records["ldap"]>;
type SecureListening = Records["pop3"];

const certificate = depending(({ sslCertificates }: SecureListening) =>
    choice([["", "None"], ...named(sslCertificates ?? [])]),
);

/** Where a service listens. */
export const listeningRows = (purpose: string) =>
    rows<Listening>(
        section("Listening service", purpose),
        flag("isEnabled", "Enable service"),
        needed(field("ports", "Ports", ports, "Several with commas between them.")),
        amount("maxConnections", "Maximum connections", "", "At one time."),
        amount("idleTimeoutSecs", "Idle timeout", "seconds", "Then a silent client is disconnected."),
        field(
            "bindMethod",
            "Bind to IP address",
            choice([
                ["server", "Use server default (recommended)"],
                ["all", "Bind to all available IP addresses"],
                ["ips", "Listen only on certain IP addresses"],
            ]),
        ),
        when(is("bindMethod", "ips"), field("bindIPs", "IP addresses", ipLines)),
    );

/** The same with TLS. Only the mail protocols have a command that starts it. */
export const secureListeningRows = (purpose: string, tls: "both" | "implicit") =>
    rows<SecureListening>(
        listeningRows(purpose),
        section("SSL / TLS", "Keeps passwords and email from being read on the way."),
        tls === "both"
            ? flag("useSSLExplicit", "Use explicit SSL", "Clients switch to TLS on the usual ports (STARTTLS).")
            : [],
        switched(
            flag("useSSLImplicit", "Use implicit SSL", "TLS from the first byte, on ports of its own."),
            needed(field("sslPorts", "SSL ports", ports)),
        ),
        field("sslCertificate", "Certificate", certificate, {
            hint: "Certificates are created and imported under Server › Certificates.",
            enabled: (values) => values.useSSLImplicit || values.useSSLExplicit,
        }),
    );

export const restrictionRows = rows<Listening>(
    section("Anti-hammering", "Its limits are set under Server › General."),
    flag("useAntihammering", "Enable anti-hammering", "Blocks an address for a time after too many failed logins."),
    section("Blocked IP addresses", "They cannot connect to this service."),
    switched(flag("useBlockedIPs", "Enable blocked IP addresses"), field("blockedIPs", "Blocked IP addresses", ipList)),
    section("Safe IP addresses", "They overrule blocked IP addresses."),
    switched(flag("useSafeIPs", "Enable safe IP addresses"), field("safeIPs", "Safe IP addresses", ipList)),
);

const pop3: Tabs<Records["pop3"]> = {
    Service: secureListeningRows(purposes.pop3, "both"),
    "IP restrictions": restrictionRows,
};

const imap4: Tabs<Records["imap4"]> = {
    Service: secureListeningRows(purposes.imap4, "both"),
    "IP restrictions": restrictionRows,
    Miscellaneous: rows(
        section("Mailboxes", "For mail programs that do not see to these themselves."),
        flag(
            "subscribeAutomatically",
            "Subscribe new mailboxes automatically",
            "The subscriptions follow when a folder is created, renamed or deleted.",
        ),
        flag(
            "autoExpungeDeletedMails",
            "Automatically EXPUNGE deleted email",
            "An email that is marked as deleted goes at once.",
        ),
    ),
};

const remoteAdmin: Tabs<Records["remoteadmin"]> = {
    Service: secureListeningRows("These pages. Take care not to lock yourself out.", "implicit"),
    "IP restrictions": restrictionRows,
};

export const Pop3 = () => <SettingsPage title="POP3" name="pop3" tabs={pop3} />;
export const Imap4 = () => <SettingsPage title="IMAP4" name="imap4" tabs={imap4} />;
export const RemoteAdmin = () => <SettingsPage title="Remote Admin" name="remoteadmin" tabs={remoteAdmin} />;
