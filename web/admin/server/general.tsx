import { Problem } from "../../common/api";
import { Button } from "../../common/controls";
import { confirm } from "../../common/dialog";
import { address, choice, word } from "../../common/kinds";
import type { Records } from "../../records";
import { api, keysOf, pick } from "../api";
import { ipLines, ipList } from "../forms/ip_kinds";
import { addresses, domainName, either, folderPath, secret } from "../forms/kinds";
import { RecordPage, type Tabs } from "../forms/record_page";
import { amount, buttons, field, flag, half, needed, optional, rows, section, switched, when } from "../forms/rows";
import { asJsonText } from "../forms/transport";
import { storeSettings } from "../status/server_state";
import { runQuickTest } from "../tools/quick_test";

type Settings = Records["general"];
export type Identity = Pick<Settings, "primaryDomain" | "adminEmail">;

export const identityRows = rows<Identity>(
    needed(field("primaryDomain", "Primary domain", domainName, "The name by which the server greets other servers.")),
    needed(field("adminEmail", "Admin email address", address, "The server’s own notices come from this address.")),
);

const odbcOf = (values: Settings) =>
    pick(
        values,
        keysOf(values).filter((key) => key.startsWith("odbc")),
    );

async function createTable(values: Settings) {
    const text = `This will attempt to create the table “${values.odbcTable}” in the ODBC database.`;
    if (await confirm({ title: "Create the table?", text, action: "Create" }))
        await runQuickTest(
            "odbc/createtables",
            odbcOf(values),
            "ODBC database table created successfully.",
            "Creating the table",
        );
}

const tabs: Tabs<Settings> = {
    General: rows(
        section("Identity", "Who the server says it is."),
        identityRows,
        section("Sizes", "For all accounts. A group can set smaller ones."),
        amount("maxMailSizeKB", "Maximum email size", "KB"),
        amount("maxAccountSizeKB", "Maximum account size", "KB"),
        section("Connections", "For every service that does not say otherwise."),
        switched(
            flag("useBindIPs", "Listen only on certain IP addresses", "Otherwise on all that this machine has."),
            field("bindIPs", "IP addresses", ipLines),
        ),
        optional(
            "useMaxConnectionsPerIP",
            "maxConnectionsPerIP",
            "Maximum simultaneous connections per IP address",
            "connections",
        ),
        section("Start"),
        flag(
            "startupAutoInit",
            "Initialise on load",
            "Otherwise a server that is not run as a service stays offline, and so do these pages.",
        ),
        flag("startupAutoHide", "Hide on load", "The desktop program starts without its window."),
        amount("ntServiceStartDelaySecs", "Start delay", "seconds", "As a service, for a network that comes up late."),
    ),
    Administrator: rows(
        section("Login", "For these pages and for the desktop program."),
        needed(half("adminUser", "Username", word)),
        needed(half("adminPass", "Password", secret)),
        flag("requireAdminLogin", "Login required to access the desktop program"),
        section("Skeleton password", "One password that opens every account."),
        switched(
            flag("useSkeletonPass", "Enable skeleton password"),
            needed(field("skeletonPass", "Skeleton password", secret)),
        ),
    ),
    "Anti-hammering": rows(
        section(
            "Failed logins",
            "An address that guesses passwords is blocked for a time, in each service that has anti-hammering on. Whoever has logged in there within a month is blocked alone.",
        ),
        amount("antiHammerMaxFailedAttempts", "Maximum failed login attempts", "", "From one IP address."),
        amount(
            "antiHammerStoreFailedLoginTimeSecs",
            "Stored failure timeout",
            "seconds",
            "How long a failed login counts.",
        ),
        amount("antiHammerBlockLoginTimeSecs", "Block time", "seconds", "How long the address is then shut out."),
        section("Exceptions"),
        switched(
            flag("useAntiHammerSafeIPs", "Enable anti-hammering safe IP addresses", "These are never blocked."),
            field("antiHammerSafeIPs", "Safe IP addresses", ipList),
        ),
    ),
    "Loop protection": rows(
        section("Loops", "Stops two automatic responders from answering each other for ever."),
        flag("useMailLoopProtection", "Enable email loops / infinite bounce protection"),
        when(
            "useMailLoopProtection",
            amount(
                "maxSimilarMails",
                "Maximum similar emails per day",
                "",
                "From one sender to one recipient, with subjects that differ only in digits.",
            ),
            amount(
                "maxMailsPerPair",
                "Maximum emails per sender / recipient pair per day",
                "",
                "From one sender to one recipient, whatever the subject.",
            ),
            field(
                "useMailLoopFailure",
                "When the maximum is reached",
                either("Delete email and insert a failure notice if possible", "Silently delete email"),
            ),
            switched(
                flag("useInsertCopyOfLoopedMailsInto", "Insert first failed email into account"),
                field("insertCopyOfLoopedMailsInto", "Accounts", asJsonText(addresses({ admin: true }))),
            ),
        ),
    ),
    ODBC: rows(
        section("Where users are kept", "Changing this moves no user: that is done under Tools › Transfers."),
        field("useODBC", "Users are kept in", either("An ODBC database", "The file system")),
        section("Database"),
        field("odbcConnectString", "Connection text", word, "Such as DSN=users;UID=mail;PWD=secret."),
        field("odbcTable", "Table", word),
        half("odbcDomainColumn", "Domain column", word),
        half("odbcUserColumn", "User column", word),
        half("odbcPassColumn", "Password column", word),
        half("odbcInGroupColumn", "In group column", word),
        half("odbcEnabledColumn", "Enabled column", word),
        half("odbcDirColumn", "Directory column", word),
        buttons(({ values }) => (
            <>
                <Button
                    label="Test database"
                    onClick={() =>
                        runQuickTest(
                            "odbc/testdatabase",
                            odbcOf(values),
                            "ODBC database connection tested successfully.",
                        )
                    }
                />
                <Button label="Create table" onClick={() => createTable(values)} />
            </>
        )),
    ),
    Advanced: rows(
        section("Accounts"),
        needed(
            field(
                "accountPath",
                "Accounts directory",
                folderPath,
                "The server looks for its domains and users here. Nothing is moved.",
            ),
        ),
        field(
            "useOnlyEmailLogin",
            "Permitted usernames during login",
            either("Only the email address", "Either the ‘user’ or email address (recommended)"),
            "With addresses alone, users of different domains may share name and password.",
        ),
        flag("encryptPasswords", "Encrypt passwords when saving to file or ODBC"),
        section("System"),
        amount(
            "autoReloadMins",
            "Settings auto-reload interval",
            "minutes",
            "How often the server looks for changed settings files.",
        ),
        amount("threadPoolSize", "Thread pool size", "threads", "From 50 to 1000."),
        field(
            "ipLookupMode",
            "Addresses of other servers",
            choice([
                ["ip4", "IPv4 only"],
                ["ip6", "IPv6 only"],
                ["ip4ip6", "IPv4 and IPv6 (IPv4 preferred)"],
                ["ip6ip4", "IPv4 and IPv6 (IPv6 preferred)"],
            ]),
        ),
    ),
};

async function save(_: Settings, changes: Partial<Settings>, shown: Settings) {
    if (changes.useOnlyEmailLogin !== undefined) {
        const text = changes.useOnlyEmailLogin
            ? "Users will only be able to access their accounts with the email address as the username."
            : "The same user and password pair can only exist once. If accounts share one, all but one of them will be disabled.";
        if (!(await confirm({ title: "Change the permitted usernames?", text, action: "Change", danger: true })))
            throw new Problem("Nothing was stored.", ["useOnlyEmailLogin"]);
    }
    return storeSettings("general", changes, shown);
}

export const General = () => (
    <RecordPage title="General" tabs={tabs} load={() => api.get<Settings>("general")} save={save} />
);
