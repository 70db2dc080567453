import { word } from "../../common/kinds";
import type { Records } from "../../records";
import { ipList } from "../forms/ip_kinds";
import { either, secret } from "../forms/kinds";
import { SettingsPage, type Tabs } from "../forms/record_page";
import { amount, field, flag, half, needed, optional, rows, section, switched, when } from "../forms/rows";
import { purposes } from "../purposes";
import { restrictionRows, secureListeningRows } from "./listening";

const tabs: Tabs<Records["smtp"]> = {
    Service: secureListeningRows(purposes.smtp, "both"),
    "Relaying access": rows(
        section("SMTP authentication", "Who may send email through this server to others."),
        flag("enableSMTPAuth", "Enable SMTP authentication", {
            hint: "Without it and without a restriction below, anybody may relay.",
            check: (values) =>
                values.enableSMTPAuth &&
                !values.allowLogin &&
                !values.usePOPBeforeSMTP &&
                "No authentication method is enabled.",
        }),
        when(
            "enableSMTPAuth",
            switched(
                flag("allowLogin", "Allow login"),
                field(
                    "useSpecificAuthUser",
                    "Who may log in",
                    either("Allow only the following", "Allow any account’s login details"),
                ),
                when(
                    "useSpecificAuthUser",
                    needed(half("authUser", "Username", word)),
                    needed(half("authPass", "Password", secret)),
                ),
            ),
            optional(
                "usePOPBeforeSMTP",
                "popBeforeSMTPTimeMins",
                "Allow POP before SMTP",
                "minutes",
                "An address may relay for this long after a login from it.",
            ),
        ),
        section("Restrict relaying", "Other addresses may not relay, not even with a login."),
        switched(
            flag("useRelayAccessIPs", "Enable IP address range control"),
            field("relayAccessIPs", "Restrict relaying to these IP addresses", ipList),
            flag("blockLocalRelayIPs", "Block locally assigned IP addresses"),
        ),
        section("Safe IP addresses", "Always allowed relaying, without a login."),
        switched(
            flag("useRelaySafeIPs", "Enable safe IP addresses for relaying"),
            field("relaySafeIPs", "Addresses that may relay", ipList),
            flag("allowLocalRelaySafeIPs", "Allow locally assigned IP addresses"),
        ),
    ),
    Security: rows(
        section("Security limits"),
        optional("useMaxMailsPerIPPerDay", "maxMailsPerIPPerDay", "Maximum emails per IP address per day", "emails"),
        optional(
            "useMaxMailsKBPerIPPerDay",
            "maxMailsKBPerIPPerDay",
            "Maximum emails per IP address per day (KB)",
            "KB",
        ),
        amount("maxRecipientsPerMail", "Maximum recipients per email"),
        amount("maxHopCount", "Maximum hop count", "servers", "An email that has passed through more is in a loop."),
        flag("sendHopCountFailure", "Send hop count failure message", "Tells the sender of such an email."),
        flag(
            "acceptOnlyFromRelayClients",
            "Only accept email from clients with relaying access",
            "Other servers can then no longer deliver to your users.",
        ),
        section("Conversation and headers"),
        flag("disableAuthReporting", "Disable AUTH reporting", "The greeting does not tell that a login is possible."),
        flag(
            "hideIPInReceivedHeader",
            "Hide IP address in ‘Received’ header line",
            "Recipients do not learn from where an email was sent.",
        ),
        flag(
            "insertForInReceivedHeader",
            "Insert ‘for’ text into received header line",
            "It names the first recipient.",
        ),
        flag(
            "convertBareLFs",
            "Convert bare LFs into CRLF pairs during email transfer",
            "For programs that end their lines wrongly.",
        ),
    ),
    "IP restrictions": restrictionRows,
};

export const Smtp = () => <SettingsPage title="SMTP" name="smtp" tabs={tabs} />;
