import { text } from "../../common/kinds";
import { personFields } from "../../common/person_fields";
import type { Records } from "../../records";
import { entries } from "../forms/entries";
import {
    addresses,
    domainForAccounts,
    domainName,
    folderPath,
    messageText,
    textLines,
    userAddress,
} from "../forms/kinds";
import { groupChoice, languageChoice } from "../forms/known";
import { SettingsPage, type Tabs } from "../forms/record_page";
import { amount, field, flag, half, needed, optional, rows, section, switched, when } from "../forms/rows";
import { asJsonText } from "../forms/transport";
import { purposes } from "../purposes";
import { restrictionRows, secureListeningRows } from "./listening";

type WebMailSettings = Records["webmail"];

const templates = entries<WebMailSettings["domainTemplates"][number]>({
    noun: "template",
    narrow: true,
    unique: "domain",
    table: rows(
        needed(field("domain", "Host name", domainName, "As browsers call the server.")),
        needed(field("dir", "Directory", folderPath)),
    ),
    blank: () => ({ domain: "", dir: "" }),
    title: (entry) => entry.domain,
    summary: (entry) => entry.dir,
    none: "Every host name shows the default template.",
});

const signUpDomains = entries<WebMailSettings["signupDomains"][number]>({
    noun: "sign-up domain",
    narrow: true,
    table: rows(
        needed(field("domain", "Domain", domainForAccounts)),
        switched(
            flag("useOnlyVisibleOnDomain", "Only allow sign-up via one host name"),
            needed(field("onlyVisibleOnDomain", "Host name", domainName)),
        ),
    ),
    blank: () => ({ domain: "", useOnlyVisibleOnDomain: false, onlyVisibleOnDomain: "" }),
    title: (entry) => entry.domain,
    summary: (entry) =>
        entry.useOnlyVisibleOnDomain ? `Only via ${entry.onlyVisibleOnDomain}` : "Via every host name",
    none: "Add the domains in which visitors may choose an address.",
});

const tabs: Tabs<WebMailSettings> = {
    Service: secureListeningRows(purposes.webmail, "implicit"),
    Sessions: rows(
        section("Session limits"),
        amount("maxSessions", "Maximum sessions"),
        amount("idleSessionTimeoutMins", "Idle session timeout", "minutes"),
        amount("maxMailsPerPage", "Maximum emails per page"),
        amount("maxRecipientsPerMail", "Maximum recipients per email"),
        section("Login"),
        half("defaultLanguage", "Default WebMail language", languageChoice),
        flag("useDomainList", "Enable domain option list during login"),
        flag("useAntiBotLogin", "Enable anti-bot security code graphic during login"),
        flag(
            "usePasswordReset",
            "Enable password resetting",
            "Users who have set a question can answer it for a new password.",
        ),
        section("Reading"),
        flag("disableHTMLView", "View emails in plain text only (disable HTML view)"),
        flag("viewMailsInHTMLFirst", "View emails in HTML first", { enabled: (values) => !values.disableHTMLView }),
        flag("openNextMailAfterDeleting", "Open next email after deleting"),
        optional(
            "useArchiveButton",
            "archiveToDir",
            "Enable archive button",
            text,
            "It moves an email to this folder.",
        ),
        optional("useJunkButton", "junkToDir", "Enable junk button", text, "It moves an email to this folder."),
        section("Composing"),
        flag("useHTMLComposing", "Allow rich-text / HTML composing"),
        flag("deleteDrafts", "Delete draft emails after sending"),
        flag(
            "insertXOriginatingIP",
            "Insert X-Originating-IP header into composed emails",
            "Recipients can then see the sender’s IP address.",
        ),
        switched(
            flag("useBaseMessage", "Insert base message into composed emails"),
            field("baseMessage", "Base message", messageText(3)),
        ),
    ),
    "Automatic sign-ups": rows(
        section("Sign-ups", "Visitors make themselves an account on the login page."),
        flag("enableAutoSignups", "Enable automatic sign-ups"),
        when(
            "enableAutoSignups",
            field("signupDomains", "Allowed sign-up domains", signUpDomains),
            amount("maxSignupsPerDay", "Maximum sign-ups per day"),
            amount("maxSignupsPerIPPerDay", "Maximum sign-ups per IP address per day"),
            section("What is asked"),
            flag("useSignupCode", "Enable anti-bot security code graphic during sign-up"),
            flag("usePasswordResetting", "Obtain password resetting question"),
            switched(
                flag("useRequiredFields", "Required options to be completed"),
                field(
                    "requiredFields",
                    "Required options",
                    textLines,
                    `Any of ${personFields.map(({ key }) => key).join(", ")}, or a name of your own.`,
                ),
            ),
            section("The new account"),
            half(
                "placeInGroup",
                "Place in group",
                groupChoice,
                "Its rights and limits are the group’s. Anybody may sign up, so choose one without SMTP.",
            ),
            switched(
                flag("useCloneUser", "Clone user", "The account begins as a copy of this one."),
                field("cloneUser", "User to clone", userAddress),
            ),
            flag("useWelcomeEmail", "Send welcome email"),
            switched(
                flag("useEmailAdmin", "Send notification email to admin"),
                field("adminAddresses", "Send it to", asJsonText(addresses({ admin: true }))),
            ),
        ),
    ),
    Templates: rows(
        section("Templates", "The directories from which WebMail’s pages are served."),
        needed(field("defaultTemplateDir", "Default template", folderPath)),
        field("domainTemplates", "Domain specific templates", templates),
    ),
    "IP restrictions": restrictionRows,
};

export const WebMail = () => (
    <SettingsPage title="WebMail" name="webmail" tabs={tabs} needs={["domainsForAccounts", "groups", "languages"]} />
);
