import type { Server } from "../server";
import { Script, type Values } from "./admin";

// A server on which every switch is on and every list has entries of every kind. It is not re-initialised, so it goes
// on listening as it did.

const switchedOn = (record: Values): Values =>
    Object.fromEntries(
        Object.entries(record)
            .filter(([, value]) => typeof value === "boolean")
            .map(([key]) => [key, true]),
    );

const ips = "192.0.2.7\n192.0.2.10-192.0.2.99\n2001:db8::1\nh=mail.example.net\nr=*.example.net\nlocalip";
const patterns = `${ips}\ns=*@example.net\nd=sales@*\nn=*.example.com`;
const twoLines = "Grüße & <more>\r\nfrom all of us";
const match = (matchType: string, value: string) => ({
    match: { matchType, value, caseSensitive: matchType === "matches" },
});
const ofTypes = (types: string, more: Values = {}) => types.split(" ").map((type) => ({ type, ...more }));
const mail = { from: "####ADMINEMAIL####", subject: "About ####SUBJECT####", body: twoLines };

const mailFromFile = { type: "sendMailToRecipients", ...mail, bodyFromFile: true, bodyFile: "/bin/true" };

const everyCondition = [
    { type: "headerLine", headerName: "Subject", openBrackets: 2, not: true, ...match("matches", "Invoice") },
    { type: "spam", joiner: "or", closeBrackets: 1 },
    { type: "accountExists", who: "allRecipients", accountExists: true, closeBrackets: 1 },
    ...ofTypes("all containsAttachments"),
    ...ofTypes("smtpSender smtpRecipients hostname ipAddress rdns customEvent", match("startsWith", "one")),
    ...ofTypes("attachmentName charset header xHeader body message", match("endsWith", ".exe\n.bat")),
    ...ofTypes("size bayesScore", { larger: true, size: 80 }),
    { type: "application", application: "/bin/true", arguments: "%s", returnValue: "1,3:5" },
];

const everyAction = [
    ...ofTypes("redirectTo addRecipients sendCopyTo", { addresses: ["bob@example.org", "####ADMINEMAIL####"] }),
    ...ofTypes("renameRecipients renameAttachments", { renameTo: "bob@example.org", ...match("contains", "x") }),
    ...ofTypes("removeRecipients removeCustomEvent stripAttachments", match("doesNotContain", "y")),
    ...ofTypes("removeAllRecipients markAsSpam unmarkAsSpam stripAllAttachments convertToHtml deleteMail"),
    { type: "renameSender", sender: "ann@example.org" },
    { type: "addCustomEvent", event: "SEEN" },
    ...ofTypes("placeInDirectory copyAllAttachmentsToDir", { directory: "config" }),
    { type: "editHeader", headerLine: "Subject", value: "[seen] ####SUBJECT####" },
    { type: "addSignature", textSignature: twoLines, htmlSignature: "<p>Grüße</p>" },
    { type: "sendMailTo", recipients: ["bob@example.org"], ...mail },
    mailFromFile,
    { type: "replyWith", ...mail },
    { type: "addTextToFile", file: "seen.txt", text: `${twoLines}\r\n` },
    { type: "executeApplication", application: "/bin/true", parameters: "a b" },
    { type: "stopFiltering" },
];

async function fillAccounts(script: Script) {
    await script.post("domain", { domain: "example.net" });
    await script.post("domain", { domain: "example.com", mode: "alias", convertDomain: "example.org" });
    const details = {
        firstName: "Cleo",
        surname: "Märtens",
        company: "Example Ltd",
        country: "DE",
        telephone: "+49 30 123",
    };
    await script.post("sharedaddressbook", {
        name: "Customers",
        entries: [
            { commonName: "Cleo Märtens", email: "cleo@example.net", ...details },
            { commonName: "Dan Okafor", email: "dan@example.net" },
        ],
        groups: [{ commonName: "Buyers", description: "Who orders", members: ["Cleo Märtens"] }],
    });
    await script.post("group", {
        ...switchedOn(await script.get("group")),
        group: "Staff",
        sharedAddressBooks: ["Customers"],
    });
    await script.addUser("bob", "example.org", {
        ...switchedOn(await script.get("user?domain=example.org")),
        inGroup: "Staff",
        aliasAddresses: ["info@example.org", "robert@example.org"],
        redirectionAddresses: ["bob@example.net"],
        autoResponseMessageIsFile: false,
        autoResponseMessageText: twoLines,
        autoResponseReplyTo: "ann@example.org",
        newEmailSignature: twoLines,
        webMailReplyTo: "info@example.org",
        webMailDefaultFrom: "robert@example.org",
        passwordResetQuestion: "First pet?",
        passwordResetAnswer: "Rex",
        sendReadReceiptMode: 2,
        commonName: "Bob Lindqvist",
        country: "SE",
        customFilters: [
            { ifSubjectContains: true, subjectContains: "Invoice", useIntoDir: true, intoDir: "Archive" },
            { fromAddress: "news@" },
        ],
        signupOptions: [{ name: "shoeSize", value: "44" }],
        addressBookEntries: [{ displayName: "Cleo Märtens", emailAddress: "cleo@example.net", ...details }],
        addressBookGroups: [{ displayName: "Friends", names: ["Cleo Märtens"] }],
    });
    await script.post("domain", {
        ...switchedOn(await script.get("domain")),
        originalDomain: "example.org",
        maxUsers: 500,
        maxMailingLists: 20,
        maxAliasesPerUser: 10,
        catchallUser: "ann",
        domainAdmins: ["ann", "bob"],
        multiDomainAdmin: ["example.net"],
    });
    const list = await script.get("mailinglist?domain=example.org");
    await script.post("mailinglist", {
        ...list,
        ...switchedOn(list),
        user: "team",
        triggerText: "TEAM",
        addresses: ["ann@example.org", "cleo@example.net"],
        groups: ["Staff"],
        domains: ["example.net"],
        triggeredReplyTo: "team@example.org",
        triggeredFrom: "team@example.org",
        notifyAddresses: ["ann@example.org"],
        addedMessageBodyIsFilePath: false,
        notifyBodyIsFilePath: false,
        removedMessageBodyFilePath: "/bin/true",
    });
}

export async function fillServer(server: Server): Promise<Script> {
    const script = await Script.logIn(server);
    const set = async (name: string, values: Values) =>
        script.post(name, { ...switchedOn(await script.get(name)), ...values });
    await fillAccounts(script);
    await script.post("certificatescreate", {
        name: "mail",
        commonName: "mail.example.org",
        organisation: "Example",
        department: "Mail",
        city: "Bonn",
        state: "NRW",
        country: "DE",
        days: 365,
        bits: 2048,
    });
    await script.post("outmailgeneratedkimkey", { domain: "example.org" });

    const listening = {
        sslCertificate: "mail",
        bindMethod: "ips",
        bindIPs: "127.0.0.1\n::1",
        blockedIPs: "198.51.100.0-198.51.100.255",
        safeIPs: "127.0.0.1\n192.0.2.7",
    };
    for (const name of ["pop3", "imap4", "remoteadmin"]) await set(name, listening);
    await set("smtp", { ...listening, authUser: "printer", authPass: "toner", relayAccessIPs: ips, relaySafeIPs: ips });
    await set("general", {
        useODBC: false,
        useOnlyEmailLogin: false,
        useMaxConnectionsPerIP: false,
        skeletonPass: "bones",
        antiHammerSafeIPs: ips,
        insertCopyOfLoopedMailsInto: ["ann@example.org"],
        odbcConnectString: "DSN=users;PWD=hidden",
    });
    await set("logging", { services: [{ serviceName: "ldap", depth: "normal-debug" }] });
    await script.post("messages", { messages: [{ id: "mailWebmailWelcome", text: twoLines }] });
    await set("webmail", {
        ...listening,
        cloneUser: "ann@example.org",
        adminAddresses: ["ann@example.org"],
        domainTemplates: [{ domain: "mail.example.net", dir: "webmail\\default\\" }],
        signupDomains: [
            { domain: "example.net", useOnlyVisibleOnDomain: true, onlyVisibleOnDomain: "mail.example.net" },
        ],
    });
    await set("ldap", {
        ...listening,
        defaultDatabase: "staff",
        databases: [
            {
                enabled: true,
                name: "staff",
                usePassword: true,
                password: "open",
                outputFilePath: "config\\ldap\\staff.ldap",
                domains: ["example.org"],
                groups: ["Staff"],
                sharedAddressBooks: ["Customers"],
            },
        ],
    });
    const relay = {
        method: "relay",
        relayHost: "smtp.example.net",
        relayPort: 587,
        relayUser: "us",
        relayPass: "pass",
        implicitSSLPort: 465,
        dns: "192.0.2.53",
    };
    const switches = switchedOn(await script.get("outmail"));
    await set("outmail", {
        ...relay,
        recipientFailApplicationPath: "/bin/true",
        defaultLocalIP: "127.0.0.1",
        localIPs: [{ domain: "example.net", ip: "127.0.0.2" }],
        dkims: [{ enabled: true, domain: "example.org", selector: "mail" }],
        dkimDefaultDomain: "example.org",
        staticRoutes: ["relay", "independent"].map((method) => ({
            enabled: true,
            domain: `${method}.example`,
            useQueueLifeMins: true,
            queueLifeMins: 600,
            useResendDelayMins: true,
            resendDelayMins: 20,
            route: { ...switches, ...relay, method },
        })),
    });
    const lists = (await script.get("spam/rblpresets")).presets.slice(0, 3).map(({ rbl }: Values) => ({
        ...rbl,
        useAddCustomEvent: true,
        useIP6: true,
        ip6DnsLookupStr: rbl.dnsLookupStr,
    }));
    await set("spam", {
        dns: "192.0.2.53",
        spamWhiteList: patterns,
        spamBlackList: patterns,
        spfWhiteList: ips,
        greyListWhiteIPs: ips,
        spamRBLs: lists,
        spamTrapAddresses: "trap@example.org\nold-*@example.org",
        bayesLearnFromGroups: "Staff",
        bayesLearnFromUsers: "ann@example.org",
        bayesObtainGoodFromDirs: "Archive",
    });
    await set("pop3retrievals", {
        autos: [
            {
                connection: {
                    enabled: true,
                    host: "pop.example.net",
                    port: 995,
                    user: "all",
                    password: "pass",
                    useSSL: true,
                    destinationFolder: "Inbox",
                    useLeaveCopyOnServer: true,
                    useDeleteAfterDays: true,
                    deleteAfterDays: 7,
                    deleteAfterCount: 50,
                },
                addresses: ["ann@example.org"],
                useHeaderAddresses: true,
                checkHeaders: "To\nCc",
                domains: [{ domain: "example.net", useConvertDomain: true, convertDomain: "example.org" }],
            },
        ],
    });
    const presets = (await script.get("contentfiltering/catalog")).presets;
    await set("contentfiltering", {
        rules: [
            presets[0].rule,
            presets[1].ruleNotify,
            { enabled: false, name: "One of each", conditions: everyCondition, actions: everyAction },
        ],
    });
    const [{ scanner, actionsNotify }] = (await script.get("antivirusfiltering/catalog")).presets;
    const actions = [...actionsNotify, { type: "copyAllInfectedPartsToDir", directory: "config" }, mailFromFile];
    await set("antivirusfiltering", {
        scanners: [{ ...scanner, enabled: true, name: "Scanner", application: "/bin/true", arguments: "%s", actions }],
    });
    return script;
}

/** Each form by its address, with the path of its record. */
export const forms: Record<string, string> = {
    "/general": "general",
    "/logging": "logging",
    "/messages": "messages",
    "/smtp": "smtp",
    "/pop3": "pop3",
    "/imap4": "imap4",
    "/webmail": "webmail",
    "/ldap": "ldap",
    "/remote-admin": "remoteadmin",
    "/outgoing": "outmail",
    "/retrievals": "pop3retrievals",
    "/spam": "spam",
    "/rules": "contentfiltering",
    "/antivirus": "antivirusfiltering",
    "/domains/edit?name=example.org": "domain?domain=example.org",
    "/groups/edit?name=Staff": "group?group=Staff",
    "/users/edit?name=bob&domain=example.org": "user?user=bob&domain=example.org",
    "/lists/edit?name=team&domain=example.org": "mailinglist?mailinglist=team&domain=example.org",
    "/books/edit?name=Customers": "sharedaddressbook?name=Customers",
};
