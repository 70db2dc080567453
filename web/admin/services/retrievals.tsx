import { Button } from "../../common/controls";
import { text, word } from "../../common/kinds";
import type { Records } from "../../records";
import { pick } from "../api";
import { entries, flatEntries } from "../forms/entries";
import { addresses, domainName, ownDomain, port, secret, textLines } from "../forms/kinds";
import { SettingsPage, type Tabs } from "../forms/record_page";
import { amount, buttons, field, flag, half, needed, optional, rows, section, switched, when } from "../forms/rows";
import { runInDialog } from "../tools/job_view";
import { tests } from "../tools/jobs";

type Retrievals = Records["pop3retrievals"];
type Retrieval = Retrievals["autos"][number];

const deliveryDomains = entries<Retrieval["domains"][number]>({
    noun: "delivery domain",
    narrow: true,
    unique: "domain",
    table: rows(
        needed(field("domain", "Domain", ownDomain)),
        switched(
            flag("useConvertDomain", "Convert email addresses to another domain"),
            needed(field("convertDomain", "Convert to", domainName)),
        ),
    ),
    blank: () => ({ domain: "", useConvertDomain: false, convertDomain: "" }),
    title: (entry) => (entry.useConvertDomain ? `${entry.domain} → ${entry.convertDomain}` : entry.domain),
    none: "Add the domains whose addresses count.",
});

const testRetrieval = (values: Retrieval & Retrieval["connection"]) =>
    runInDialog(
        tests,
        "outmailtestretrievals/start",
        pick(values, ["host", "port", "user", "password", "useSSL", "requireSSL", "originalHost", "originalUser"]),
    );

const retrievals = flatEntries<Retrieval, "connection">("connection", {
    noun: "POP3 retrieval",
    table: rows(
        flag("enabled", "Enable POP3 retrieval"),
        needed(half("host", "Host", word)),
        half("port", "Port", port),
        half("user", "Username", word),
        half("password", "Password", secret),
        flag("useSSL", "Use SSL"),
        flag(
            "requireSSL",
            "Only allow secure connections",
            "The host’s certificate is verified, and the password never sent in the clear.",
        ),
        buttons(({ values }) => (
            <Button label="Test POP3 retrieval" icon="pulse" onClick={() => testRetrieval(values)} />
        )),
        section("Delivery"),
        field("addresses", "Always deliver to email addresses", addresses(), {
            check: (values) =>
                !values.useHeaderAddresses &&
                !values.addresses.join("").trim() &&
                "Say who gets the email, here or by its header.",
        }),
        switched(
            flag("useHeaderAddresses", "Deliver to email addresses in email header"),
            needed(field("domains", "Only deliver to email addresses for domains", deliveryDomains)),
            needed(field("checkHeaders", "Use headers", textLines)),
            flag("useOnlyDeliverToExistentUsers", "Ignore email addresses for non-existent users"),
        ),
        half("destinationFolder", "Destination folder", text),
        section("On server email deletion"),
        flag("useLeaveCopyOnServer", "Leave a copy of emails on the server"),
        when(
            "useLeaveCopyOnServer",
            optional("useDeleteAfterDays", "deleteAfterDays", "Delete after", "days"),
            optional("useDeleteAfterCount", "deleteAfterCount", "Delete if number of emails exceeds", "emails"),
        ),
    ),
    blank: () => ({
        connection: {
            enabled: true,
            host: "",
            port: 995,
            user: "",
            password: "",
            useSSL: true,
            requireSSL: true,
            destinationFolder: "Inbox",
            useLeaveCopyOnServer: false,
            useDeleteAfterDays: true,
            deleteAfterDays: 30,
            useDeleteAfterCount: true,
            deleteAfterCount: 500,
        },
        addresses: [],
        useHeaderAddresses: false,
        checkHeaders: "To\nCc\nBcc",
        useOnlyDeliverToExistentUsers: false,
        domains: [],
        originalHost: "",
        originalUser: "",
    }),
    title: ({ connection }) => `${connection.user} at ${connection.host}`,
    summary: (entry) =>
        `For ${[...entry.addresses, ...(entry.useHeaderAddresses ? ["the addresses in each header"] : [])].join(", ")}`,
    isOff: (entry) => !entry.connection.enabled,
    none: "Add a mailbox elsewhere whose email this server fetches.",
});

function check(name: "WhiteList" | "BlackList" | "Dkim" | "Bayesian", title: string, hint: string) {
    return rows<Retrievals>(
        section(title, hint),
        flag(`useSpam${name}ForAutos`, "For emails received by automatic POP3 retrievals"),
        flag(`useSpam${name}ForUsers`, "For emails received by per user POP3 retrievals"),
    );
}

const tabs: Tabs<Retrievals> = {
    Retrievals: rows(
        section("POP3 retrievals", "Retrieve email from other sources. Users set up their own in WebMail."),
        flag("isEnabled", "Enable POP3 retrievals"),
        section("Automatic POP3 retrievals", "Fetched by the clock, for an address or a whole domain."),
        field("autos", "Remote mailboxes", retrievals),
        amount("pollFreqMins", "Poll frequency", "minutes", "How often all of them are fetched."),
    ),
    Limits: rows(
        section("Limits", "For automatic retrievals and the users’ own together."),
        amount("maxOutboundConnections", "Maximum outbound connections"),
        amount("maxQueueSize", "Maximum queue size", "retrievals"),
        amount("maxUserRetrievalsPerDay", "Maximum user retrievals per day"),
        amount("maxUserRetrievalsPerIpPerDay", "Maximum user retrievals per IP address per day"),
        optional("maxEmailsPerConnectionEnabled", "maxEmailsPerConnection", "Maximum emails per connection", "emails"),
        flag("reconnectImmediatelyIfMaxReached", "Reconnect immediately if maximum reached", {
            enabled: "maxEmailsPerConnectionEnabled",
        }),
        amount("maxHopCount", "Maximum hop count", "servers"),
        section("Email modification"),
        switched(
            flag("addReceivedHeaderLine", "Add received header line"),
            flag("insertForTextInReceivedHeaderLine", "Insert ‘for’ text into received header line"),
        ),
        flag("useConvertBareLFs", "Convert bare LFs into CRLF pairs during email transfer"),
    ),
    "SPAM filtering": rows(
        check("WhiteList", "White list", "Exempts retrieved email. Like those below, it is set up under Anti-spam."),
        check("BlackList", "Black list", "Catches email of listed senders."),
        check("Dkim", "DKIM", "Verifies signatures."),
        check("Bayesian", "Bayesian filtering", "Scores email by its words."),
    ),
};

export const Retrievals = () => (
    <SettingsPage title="POP3 retrievals" name="pop3retrievals" tabs={tabs} needs={["domains"]} />
);
