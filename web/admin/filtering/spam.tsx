import { text, word } from "../../common/kinds";
import type { Records } from "../../records";
import { keysOf } from "../api";
import { entries } from "../forms/entries";
import { spamList } from "../forms/ip_kinds";
import { filePath, hostLines, textLines } from "../forms/kinds";
import { known } from "../forms/known";
import { SettingsPage, type Tabs } from "../forms/record_page";
import { amount, field, flag, needed, optional, rows, section, switched, when } from "../forms/rows";
import { bayesRows } from "./bayes";
import { type EventName, eventHint, eventRows, offNotice, verdictRows } from "./spam_rows";

const lookUp = "####REVERSEFROMIP####.";
const lookUpHint = `“${lookUp}” and then the list’s zone.`;

const blackLists = entries<Records["spam"]["spamRBLs"][number]>({
    noun: "RBL",
    unique: "name",
    ordered: true,
    table: rows(
        flag("enabled", "Ask this list"),
        needed(field("name", "Name", text)),
        switched(
            flag("useIP4", "Look up IPv4 addresses"),
            needed(field("dnsLookupStr", "Name to look up for IPv4", word, lookUpHint)),
        ),
        switched(
            flag("useIP6", "Look up IPv6 addresses"),
            needed(field("ip6DnsLookupStr", "Name to look up for IPv6", word, lookUpHint)),
        ),
        section("If the client is listed"),
        switched(
            flag("useRefuseMails", "Refuse the email"),
            field("rejectMsg", "Reply to the sender", text, "####FROMIP#### stands for the client’s address."),
        ),
        flag("useSetFlagSPAM", "Set the SPAM flag"),
        switched(
            flag("useAddCustomEvent", "Add a custom event", eventHint),
            needed(field("addCustomEvent", "Custom event", word)),
        ),
    ),
    blank: () => ({
        enabled: true,
        name: "",
        useIP4: true,
        dnsLookupStr: lookUp,
        useIP6: false,
        ip6DnsLookupStr: lookUp,
        rejectMsg: "Your IP is listed in one of our RBL servers.",
        useSetFlagSPAM: true,
        useRefuseMails: true,
        useAddCustomEvent: false,
        addCustomEvent: "SPAM-RBL",
    }),
    presets: () => known.blackLists.map(({ name, rbl }) => [name, () => rbl]),
    title: (entry) => entry.name,
    summary: (entry) =>
        `${(entry.useIP4 ? entry.dnsLookupStr : entry.ip6DnsLookupStr).replace(lookUp, "")} · ${entry.useRefuseMails ? "refuses" : entry.useSetFlagSPAM ? "flags" : "lets pass"}`,
    isOff: (entry) => !entry.enabled,
    none: "Begin with a preset: these are well-known public lists.",
});

type Result = Extract<EventName, `spf${string}` | `dkim${string}`>;

/** The results that can only be noted, for content rules to act on. */
const noted = (meanings: Partial<Record<Result, string>>) =>
    keysOf(meanings).flatMap((result) => {
        const label = `Add a custom event on ${result.replace(/^[a-z]+/, "")}`;
        return eventRows(result.toUpperCase() as Uppercase<Result>, result, label, meanings[result]);
    });

const tabs: Tabs<Records["spam"]> = {
    General: rows(
        section("Anti-spam", "A technique can refuse an email, or flag it for rules and filters to sort."),
        flag("useSPAM", "Enable SPAM filtering", "Without this, none of the techniques runs."),
        flag(
            "useNeverSPAMWhenRelaying",
            "Never check clients with relaying access",
            "Your own users are exempt once they have logged in.",
        ),
        section("DNS", "RBLs, SPF and DKIM all ask DNS."),
        switched(
            flag(
                "useDNS",
                "Use DNS hosts",
                "Otherwise those of this machine. Many RBLs do not answer public resolvers.",
            ),
            field("dns", "DNS hosts", hostLines),
        ),
    ),
    Lists: rows(
        offNotice,
        section("White list", "Email that matches is exempt from every check."),
        flag("useSPAMWhiteList", "Enable the white list", "It overrules the black list and all other techniques."),
        when(
            "useSPAMWhiteList",
            field("spamWhiteList", "White list", spamList),
            eventRows("SPAMWhiteList", "spamWhiteList"),
        ),
        section("Black list", "Clients, senders and recipients that you know to be bad."),
        flag("useSPAMBlackList", "Enable the black list", "Email that matches is treated as you choose below."),
        when(
            "useSPAMBlackList",
            field("spamBlackList", "Black list", spamList),
            verdictRows("SPAMBlackList", "spamBlackList"),
        ),
    ),
    RBL: rows(
        offNotice,
        section(
            "Real-time black lists",
            "Public lists of addresses that send spam, asked in this order for each client.",
        ),
        flag("useSPAMRBL", "Enable real-time black lists", "Each list says what happens to email from a client on it."),
        when(
            "useSPAMRBL",
            field("spamRBLs", "Lists", blackLists),
            amount(
                "spamRBLTriggerCount",
                "Trigger count",
                "lists",
                "A client counts as listed once it is on this many.",
            ),
            optional(
                "useSPAMRBLBlock",
                "spamRBLBlockTimeMins",
                "Block a listed client",
                "minutes",
                "It cannot connect for this long.",
            ),
        ),
    ),
    SPF: rows(
        offNotice,
        section("Sender Policy Framework", "Asks the sender’s domain whether this client may send its email."),
        flag("useSPF", "Enable SPF", "Stops forged senders of domains that publish a record."),
        when(
            "useSPF",
            switched(
                flag("useSPFWhiteList", "Exempt some clients", "Such as servers that forward email to you."),
                field("spfWhiteList", "Not checked by SPF", spamList),
            ),
            section("On FAIL", "The domain says that this client may not send for it."),
            verdictRows("SPFFAIL", "spfFAIL"),
            section("On PERMERROR", "The domain or its record is invalid."),
            verdictRows("SPFPERMERROR", "spfPERMERROR"),
            section("Other results", eventHint),
            noted({
                spfPASS: "The client may send for the domain.",
                spfSOFTFAIL: "The domain doubts the client.",
                spfNEUTRAL: "The domain does not say.",
                spfNONE: "The domain has no record.",
                spfTEMPERROR: "DNS did not answer.",
            }),
        ),
    ),
    DKIM: rows(
        offNotice,
        section(
            "DomainKeys Identified Mail",
            "Verifies the signatures of incoming email. Signing is set up under Services › Outgoing email.",
        ),
        flag(
            "useDKIM",
            "Enable DKIM",
            "Tells whose email is genuine. A broken signature counts as none, unless you choose more.",
        ),
        when(
            "useDKIM",
            section(
                "On FAIL",
                "The signature does not fit: a mailing list has added a footer, or the email is forged.",
            ),
            verdictRows("DKIMFAIL", "dkimFAIL"),
            section("On PERMERROR", "The signature or its key is invalid."),
            verdictRows("DKIMPERMERROR", "dkimPERMERROR"),
            section("Other results", eventHint),
            noted({
                dkimPASS: "The signature is good.",
                dkimNONE: "The email is not signed.",
                dkimTEMPERROR: "DNS did not answer.",
            }),
        ),
    ),
    "Grey list": rows(
        offNotice,
        section("Grey list", "Asks an unknown sender to try again. Real servers do, most spammers do not."),
        flag("useGreyList", "Enable the grey list", "The first email of each new sender comes some minutes late."),
        when(
            "useGreyList",
            amount(
                "greyListTempFailTimeMins",
                "Refuse for",
                "minutes",
                "A sender that tries again sooner is refused again.",
            ),
            amount(
                "greyListTempAllowTimeMins",
                "Then wait for the next try",
                "minutes",
                "A sender that comes later starts over.",
            ),
            amount("greyListLifeTimeDays", "Remember a sender for", "days", "Its email then passes without delay."),
            field("greyListTempRefuseMailMsg", "Reply to the sender", text, "Sent with the temporary refusal."),
            switched(
                flag(
                    "useGreyListWhiteIPs",
                    "Exempt some clients",
                    "Such as providers that try again from another address.",
                ),
                field("greyListWhiteIPs", "Not grey listed", spamList),
            ),
        ),
    ),
    Behaviour: rows(
        offNotice,
        section("Sender domain check", "Against strangers who pose as one of your own domains."),
        flag(
            "useSenderDomainCheck",
            "Check senders of local domains",
            "Email that fails a check is treated as you choose below.",
        ),
        when(
            "useSenderDomainCheck",
            flag(
                "senderDomainCheckAuthReq",
                "The client must be authenticated",
                "Catches a client without relaying access.",
            ),
            flag(
                "senderDomainCheckUserExistReq",
                "The sender must exist",
                "Catches an address that the domain does not have.",
            ),
            verdictRows("SenderDomainCheck", "senderDomainCheck"),
        ),
        section("Tarpitting", "Against clients that guess addresses."),
        flag("useTarpitting", "Enable tarpitting", "A client that names too many unknown recipients is blocked."),
        when(
            "useTarpitting",
            amount(
                "tarpittingTriggerCount",
                "Trigger count",
                "recipients",
                "Only those that do not exist are counted.",
            ),
            amount("tarpittingBlockTimeMins", "Then block the client for", "minutes"),
        ),
        section("Transaction delays", "Spammers give up on a slow server. At most 30 seconds each."),
        flag("useTransactionDelays", "Enable transaction delays", "The server waits before it answers."),
        when(
            "useTransactionDelays",
            amount("transactionDelaySecsConnect", "On connecting", "seconds", "Before the greeting."),
            amount("transactionDelaySecsHELO", "On HELO", "seconds", "When the client names itself."),
            amount("transactionDelaySecsMAIL", "On MAIL FROM", "seconds", "When it names the sender."),
            amount("transactionDelaySecsRCPT", "On RCPT TO", "seconds", "When it names a recipient."),
        ),
        section("Host names", "Some spam programs always greet with the same name."),
        flag("useHost", "Block clients by the name they greet with", "The name in HELO or EHLO is compared."),
        when(
            "useHost",
            field("hostNames", "Host names", textLines),
            amount("hostBlockTimeMins", "Block the client for", "minutes"),
        ),
        section("SPAM trap", "Addresses that nobody uses. A client that writes to one is a spammer from then on."),
        flag("useSPAMTrap", "Enable the SPAM trap", "Email from a trapped client is treated as you choose below."),
        when(
            "useSPAMTrap",
            field("spamTrapAddresses", "Trap addresses", textLines, "“*” stands for any text."),
            field(
                "spamTrapFilePath",
                "File of the trapped clients",
                filePath,
                "The server notes their addresses here.",
            ),
            verdictRows("SPAMTrap", "spamTrap"),
        ),
    ),
    Bayesian: rows(offNotice, bayesRows),
};

export const AntiSpam = () => (
    <SettingsPage title="Anti-spam" name="spam" tabs={tabs} needs={["blackLists", "groups"]} />
);
