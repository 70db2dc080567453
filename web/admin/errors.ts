import type { ErrorTable } from "../common/api";
import { outdatedKey, outdatedSentence } from "../common/outdated";

type Entry = [sentence: string, ...fields: string[]];

const positive = (...fields: string[]): Entry => ["This must be greater than 0.", ...fields];
const badPort = (field: string): Entry => ["Only ports from 1 to 65535 are permitted.", field];
const badAddress = (...fields: string[]): Entry => ["Enter an address like name@example.org.", ...fields];
const badDomain = (...fields: string[]): Entry => ["Enter a domain like example.org.", ...fields];
const missing = (...fields: string[]): Entry => ["This is needed.", ...fields];
const atLeastOne = (field: string): Entry => ["At least one is needed.", field];
const percentage = (field: string): Entry => ["A score is from 0 to 100.", field];
const longDelay = (field: string): Entry => ["The longest delay is 30 seconds.", field];
const longReply = (field: string): Entry => ["A reply has at most 152 characters.", field];
const noEvent = (check: string): Entry => ["Give the custom event a name.", `${check}AddCustomEvent`];
const badName = "Enter what stands before the “@”: letters, digits, dots and hyphens, and no dot at an end.";
const seeLog = (what: string) => `${what} The log of Remote Admin tells why.`;

/** The same faults under several names: each beginning is put before each key. */
const under = (beginnings: string[], table: ErrorTable): ErrorTable =>
    Object.fromEntries(
        beginnings.flatMap((start) => Object.entries(table).map(([end, entry]) => [start + end, entry])),
    );

/** The same fault under several names. */
const each = (keys: string[], entry: Entry | string): ErrorTable => Object.fromEntries(keys.map((key) => [key, entry]));

const listening = under(["errorSmtp", "errorPop3", "errorImap4", "errorWebMail", "errorLdap", "errorRemoteAdmin"], {
    ...each(["Port", "PortInvalid"], badPort("ports")),
    ...each(["SSLPort", "SslPortInvalid"], badPort("sslPorts")),
    ...each(["MaxConnections", "MaxConnectionsTooLow"], positive("maxConnections")),
    ...each(["Timeout", "TimeoutInvalid"], ["Only 5 seconds or more are permitted.", "idleTimeoutSecs"]),
    ...each(["NoBindIPs", "NoBindIps"], atLeastOne("bindIPs")),
    ...each(["BadBindIPs", "BadBindIps"], ["One of these is no IP address.", "bindIPs"]),
    ...each(["SSLCert", "SslCertInvalid"], ["TLS needs a certificate.", "sslCertificate"]),
});

const odbcNames = {
    ConnectStr: "odbcConnectString",
    Table: "odbcTable",
    ColumnDomain: "odbcDomainColumn",
    ColumnUser: "odbcUserColumn",
    ColumnPass: "odbcPassColumn",
    ColumnDir: "odbcDirColumn",
    ColumnInGroup: "odbcInGroupColumn",
    ColumnEnabled: "odbcEnabledColumn",
};
const odbc: ErrorTable = Object.assign(
    {},
    ...Object.entries(odbcNames).map(([name, field]) => {
        const what = name.startsWith("Column")
            ? "name of a column"
            : name === "Table"
              ? "table’s name"
              : "connection text";
        return each(
            [`errorOdbc${name}Invalid`, `errorOdbcInvalid${name}`],
            [`The ${what} is missing or invalid.`, field],
        );
    }),
);

// prettier-ignore
const users = under(["errorUser", "errorWizardUser"], {
    ...each(["MaxReachedForDomain", "MaxUsersForDomain"], "The domain has as many users as it may have."),
    ...each(["MaxAliasesReached", "MaxAliasesForUser"], ["The domain does not allow so many aliases.", "aliasAddresses"]),
    ...each(["NoneExistsDomain", "DomainNotExist"], ["That domain does not exist, or cannot have users.", "domain"]),
    ...each(["NoneExistsGroup", "GroupNotExist"], ["That group no longer exists.", "inGroup"]),
    ...each(["InvalidName", "InvalidUser"], [badName, "user"]),
    AlreadyExists: ["There is a user of this name already.", "user"],
    AlreadyExistsAsMailingList: ["A mailing list has this address.", "user"],
    AlreadyExistsAsAlias: ["This address is an alias, perhaps of this user. Remove it there and save first.", "user"],
    AliasAlreadyExistsAsUser: ["One of these is the address of a user.", "aliasAddresses"],
    AliasAlreadyExistsAsMailingList: ["One of these is the address of a mailing list.", "aliasAddresses"],
    AliasOfAnother: ["One of these is an alias of another user.", "aliasAddresses"],
    InvalidPass: ["Use up to 50 letters, digits and common signs, without a slash.", "password"],
    InvalidDir: ["This directory cannot be used.", "userDirectory"],
    InvalidWebMailDefaultFrom: ["This must be one of the user’s aliases.", "webMailDefaultFrom"],
});

// prettier-ignore
const routes = under(["errorOutMail", "errorWizardStaticRoute"], {
    NoDNS: ["A route that uses DNS hosts of its own needs at least one.", "dns"],
    NoRelayHost: ["A route in relay mode needs a relay host.", "relayHost"],
    BadRelayPort: badPort("relayPort"),
    BadImplicitSSLPort: badPort("implicitSSLPort"),
});

// prettier-ignore
const staticRoutes = under(["errorOutMailStaticRoute", "errorWizardStaticRoute"], {
    AlreadyExists: ["A static route for that domain already exists.", "staticRoutes", "domain"],
    InvalidDomain: ["The domain of a static route is invalid.", "staticRoutes", "domain"],
    QueueLifeTooShort: ["The lifetime of a static route is too short.", "staticRoutes"],
    ResendDelayTooShort: ["The resend delay of a static route is too short.", "staticRoutes"],
});

const filter = (sentence: string): Entry => [sentence, "rules", "scanners"];

// prettier-ignore
const filters = under(["errorContentFilter", "errorAntivirus"], {
    ...each(["FileNotExist", "FileNoExist"], filter("An action names a file or an application that is not on the server.")),
    ...each(["DirNotExist", "DirNoExist"], filter("An action names a directory that is not on the server.")),
    ...each(["ApplicationNotExist", "ApplicationNoExist"], filter("An application that is named here is not on the server.")),
    ...each(["InvalidApplicationReturnValue", "InvalidReturnValue"], filter("The return values of an application are invalid.")),
    ...each(["RuleNoActions", "NoActions"], filter("Each one needs at least one action.")),
    ...each(["RuleAlreadyExists", "ScannerAlreadyExists"], filter("Two of them have the same name.")),
    ...each(["ConditionNotSet", "RuleNoConditions"], filter("Each rule needs at least one condition.")),
    BracketsMismatch: filter("The brackets of a rule do not match."),
    BracketsTooNested: filter("The brackets of a rule are nested too deeply."),
    NoAddresses: filter("An action lacks its addresses."),
    AddressInvalid: filter("An action has an invalid address."),
    IncorrectNumberOfAddresses: filter("An action that sends email lacks its sender or its recipients."),
    InvalidString: filter("A condition or an action lacks its text."),
    InvalidName: filter("Each one needs a name."),
});

// prettier-ignore
export const errors: ErrorTable = {
    ...listening, ...odbc, ...users, ...routes, ...staticRoutes, ...filters,

    // Login, and what any request may meet
    errorLoginFailed: "The name or the password is wrong.",
    errorMaxSessions: "Too many administrators are logged in just now. Try again in a few minutes.",
    errorAntiHammering: "This is not the right login, or there were too many failed tries from your address. Try again later.",
    errorLoadFailed: "The server could not read this. It may have been deleted or renamed.",
    errorInUse: "It cannot be deleted while it is in use here: {usedBy}.",
    errorListEntry: "“{entry}” cannot stand in this list.",
    [outdatedKey]: outdatedSentence,
    errorListFull: "There is no room for “{entry}”: this list is full.",
    errorSaveFailed: seeLog("The server could not store this."),
    errorDatabaseSilent:
        "The users' database does not answer, so nothing was changed. Meanwhile you can disable users and change their passwords: that counts at once.",
    errorReinitFailed: "Not everything could be started. A port may be in use: the overview shows what is offline, and the logs tell why.",
    errorReinitSettingsOpen: "On the server, somebody has the window “Settings” open. Have it closed, then try again.",
    errorText: "The test failed.",

    // General and logging
    errorPrimaryDomainInvalid: badDomain("primaryDomain"),
    errorAdminEmailInvalid: badAddress("adminEmail"),
    errorMaxAccountSmallerThanMaxMail: ["This is smaller than the maximum email size.", "maxAccountSizeKB"],
    errorMaxAccountSizeTooSmall: positive("maxAccountSizeKB"),
    errorMaxMailSizeTooSmall: positive("maxMailSizeKB"),
    errorNtStartDelayInvalid: ["Only 300 seconds or less are permitted.", "ntServiceStartDelaySecs"],
    ...each(["errorAccountDirInvalid", "errorOdbcInvalidDir"], ["The accounts directory is not specified.", "accountPath"]),
    errorAutoReloadTooSmall: ["This interval is too short.", "autoReloadMins"],
    errorSkeletonPassInvalid: ["This cannot be used as a password.", "skeletonPass"],
    errorBindIpInvalid: ["Enter at least one IP address of this machine.", "bindIPs"],
    errorMaxLoginFailsTooSmall: positive("antiHammerMaxFailedAttempts"),
    errorConnectionsPerIpTooSmall: positive("maxConnectionsPerIP"),
    errorMaxSimilarMailsTooLow: positive("maxSimilarMails"),
    errorMaxMailsPerPairTooLow: positive("maxMailsPerPair"),
    errorMailLoopCopyToInvalid: badAddress("insertCopyOfLoopedMailsInto"),
    errorThreadPoolInvalid: ["Only 50 to 1000 threads are permitted.", "threadPoolSize"],
    createErrorText: "The table could not be created.",
    errorLoggingAutoDeleteTooShort: positive("autoDeleteAfterDays"),
    errorLoggingAutoCleanupTooShort: positive("autoCleanupLogsTimeMins"),
    errorLoggingFileSizeTooShort: positive("fileSizeKB"),

    // SMTP
    errorSmtpAuthUserInvalid: ["This cannot be used as a name.", "authUser"],
    errorSmtpAuthPassInvalid: ["This cannot be used as a password.", "authPass"],
    errorSmtpPopBeforeTooShort: positive("popBeforeSMTPTimeMins"),
    errorSmtpMaxMailsPerIpPerDayTooShort: positive("maxMailsPerIPPerDay"),
    errorSmtpMaxMailsKbPerIpPerDayTooShort: positive("maxMailsKBPerIPPerDay"),
    errorSmtpMaxRecipientsTooShort: positive("maxRecipientsPerMail"),
    ...each(["errorSmtpMaxHopCountTooShort", "errorPop3RetrMaxHopCountTooShort"], ["This must be greater than 1.", "maxHopCount"]),

    // WebMail
    errorWebMailMaxSessionsTooSmall: positive("maxSessions"),
    errorWebMailIdleSessionTimeout: positive("idleSessionTimeoutMins"),
    errorWebMailMaxMailsPerPageTooSmall: positive("maxMailsPerPage"),
    errorWebMailInvalidArchiveFolder: missing("archiveToDir"),
    errorWebMailInvalidJunkFolder: missing("junkToDir"),
    errorWebMailNoDefaultTemplate: ["This directory is not on the server.", "defaultTemplateDir"],
    errorWebMailInvalidDomain: "A sign-up domain or the domain of a template is invalid.",
    errorWebMailInvalidTemplateDir: ["The directory of one of these is not on the server.", "domainTemplates"],
    errorWebMailInvalidNoticeAddress: badAddress("adminAddresses"),
    errorWebMailInvalidPlaceInGroup: missing("placeInGroup"),
    errorWebMailInvalidCloneUser: badAddress("cloneUser"),
    errorWebMailMaxSignupsPerDayTooSmall: positive("maxSignupsPerDay"),
    errorWebMailMaxSignupsPerIPPerDayTooSmall: positive("maxSignupsPerIPPerDay"),
    errorWebMailInvalidRequiredFields: atLeastOne("requiredFields"),
    errorWebMailAutoSignupsNoDomains: atLeastOne("signupDomains"),
    errorWebMailInvalidOnlyVisibleDomain: ["The host name via which a sign-up is allowed is invalid.", "signupDomains"],

    // LDAP
    errorLdapDatabaseInvalidName: ["A database has an invalid name.", "databases"],
    errorLdapDatabaseInvalidFilePath: ["A database has no file, or one that the server uses otherwise.", "databases"],
    errorLdapDatabaseAlreadyExists: ["Two databases have the same name.", "databases"],
    errorLdapInvalidFilePath: missing("databasesPath"),
    errorLdapDefaultNotExist: ["Choose one of the databases.", "defaultDatabase"],
    errorLdapAutoCompileIntervalTooSmall: positive("autoCompileIntervalMins"),

    // Outgoing email and retrievals
    errorOutMailQueueLifeTooShort: positive("queueLifeMins"),
    errorOutMailResendDelayTooShort: ["The resend delay is too short.", "resendDelayMins"],
    ...each(["errorOutMailMaxQueueSizeTooShort", "errorPop3RetrMaxQueueSizeTooShort"], positive("maxQueueSize")),
    errorOutMailMaxRecipientsPerTransactionTooShort: positive("maxRecipientsPerTransaction"),
    errorOutMailDefaultLocalIPInvalidIP: ["This is no IP address.", "defaultLocalIP"],
    errorOutMailLocalIPAlreadyExists: ["A domain stands here twice.", "localIPs"],
    errorOutMailLocalIPInvalidDomain: ["One of the domains is invalid.", "localIPs"],
    errorOutMailLocalIPInvalidIP: ["One of the IP addresses is invalid.", "localIPs"],
    errorOutMailDKIMAlreadyExists: ["A domain stands here twice.", "dkims"],
    errorOutMailDKIMInvalidDomain: ["One of the domains is invalid.", "dkims"],
    errorOutMailDKIMInvalidSelector: ["One of the selectors is invalid.", "dkims"],
    errorGenerateDKIMKeyFailed: seeLog("No key could be generated for this domain."),
    errorClearQueueFailed: seeLog("The queue could not be cleared."),
    errorPop3RetrNoHost: ["A retrieval has no host.", "autos"],
    errorPop3RetrInvalidPort: ["A retrieval has an invalid port.", "autos"],
    errorPop3RetrDeleteAfterDaysInvalid: ["The days after which a retrieval deletes must be greater than 0.", "autos"],
    errorPop3RetrDeleteAfterCountInvalid: ["The number above which a retrieval deletes must be greater than 0.", "autos"],
    errorPop3RetrNoCheckHeaders: ["A retrieval that delivers by header lines names none.", "autos"],
    errorPop3RetrInvalidAddress: ["A retrieval delivers to something that is no email address.", "autos"],
    errorPop3RetrNoDeliverySet: ["A retrieval does not say who gets its email.", "autos"],
    errorPop3RetrAlreadyExists: ["Two retrievals are for the same remote account.", "autos"],
    errorPop3RetrPollPeriodTooShort: ["This is too often.", "pollFreqMins"],
    errorPop3RetrMaxMailsPerConnectionTooShort: ["This must be greater than 4.", "maxEmailsPerConnection"],
    warningPop3RetrBayesNotAvailable: "The Bayesian filter is disabled, so it does not check retrieved email. Switch it on under Anti-spam.",

    // Anti-spam
    errorSpamNoDNS: atLeastOne("dns"),
    errorSpamRblTriggerCount: positive("spamRBLTriggerCount"),
    errorSpamRblBlockTime: positive("spamRBLBlockTimeMins"),
    errorSpamWhiteListCustomEvent: noEvent("spamWhiteList"),
    ...Object.fromEntries([
        ...["PASS", "FAIL", "PERMERROR", "TEMPERROR", "SOFTFAIL", "NONE", "NEUTRAL"].flatMap((result) => [
            [`Dkim${result}`, `dkim${result}`],
            [`Spf${result}`, `spf${result}`],
        ]),
        ["BlackList", "spamBlackList"], ["SenderDomain", "senderDomainCheck"], ["Trap", "spamTrap"], ["Bayes", "bayesSPAMDetected"],
    ].flatMap(([name, check]) => [
        [`errorSpam${name}CustomEvent`, noEvent(check!)],
        [`errorSpam${name}RejectMsg`, longReply(`${check}RefuseMailMsg`)],
    ])),
    errorSpamGreyFailTime: ["Only 1 to 240 minutes are permitted.", "greyListTempFailTimeMins"],
    errorSpamGreyAllowTime: ["Only 30 minutes or more are permitted.", "greyListTempAllowTimeMins"],
    errorSpamGreyRejectMsg: longReply("greyListTempRefuseMailMsg"),
    errorSpamTarpitTriggerCount: positive("tarpittingTriggerCount"),
    errorSpamSenderDomainNoChecks: ["Switch on at least one of the two checks.", "senderDomainCheckAuthReq"],
    errorSpamDelayOnConnect: longDelay("transactionDelaySecsConnect"),
    errorSpamDelayOnHELO: longDelay("transactionDelaySecsHELO"),
    errorSpamDelayOnMAIL: longDelay("transactionDelaySecsMAIL"),
    errorSpamDelayOnRCPT: longDelay("transactionDelaySecsRCPT"),
    errorSpamHostNoHosts: atLeastOne("hostNames"),
    errorSpamTrapFilePath: missing("spamTrapFilePath"),
    errorSpamTrapAddresses: atLeastOne("spamTrapAddresses"),
    errorSpamBayesScore: percentage("bayesSPAMDetectedScore"),
    errorSpamBayesMaxTokens: ["Only 5,000 to 1,500,000 tokens are permitted.", "bayesMaxTokens"],
    errorSpamBayesTokenExpireTime: positive("bayesTokenExpireTime"),
    errorSpamBayesSpamLearnScore: percentage("bayesLearnSPAMByScore"),
    errorSpamBayesGoodLearnScore: percentage("bayesLearnGoodByScore"),
    errorSpamBayesGoodScoreTooHigh: ["This must be below the score for spam.", "bayesLearnGoodByScore"],
    errorSpamBayesPollTime: ["Enter a time like 02:30.", "bayesPollTimeHHMM"],
    errorSpamBayesPollInterval: ["Only 5 minutes or more are permitted.", "bayesPollIntervalMins"],
    errorSpamBayesNoUsersOrGroups: ["Name at least one group or user to learn from.", "bayesLearnFromGroups"],
    errorSpamBayesSpamAccountDirs: atLeastOne("bayesObtainSPAMFromDirs"),
    errorSpamBayesIgnoreGoodAccountDirs: atLeastOne("bayesIgnoreGoodDirs"),
    errorSpamBayesGoodAccountDirs: atLeastOne("bayesObtainGoodFromDirs"),
    errorBayesActionFailed: "The Bayesian filter is busy, or not in force yet. It must be switched on and saved, and the server re-initialised.",

    // Virus scanners
    errorAntivirusMaxScansTooLow: positive("maxSimultaneousScans"),
    errorAntivirusScannerNotEnoughResources: "The server lacks the memory or disk space for the test.",
    errorAntivirusScannerAccessFailed: "The scanner could not be run, or the test file could not be written.",
    errorAntivirusScannerNoDetect: "The scanner ran, but did not report the test virus. Check its arguments and return values.",
    errorAntivirusScannerNoApplication: "This application is not on the server.",

    // Domains, groups, mailing lists and address books
    errorDomainAlreadyExists: ["This domain exists already.", "domain"],
    errorDomainInvalidName: badDomain("domain"),
    errorDomainHasAccounts: ["Only a standard domain has users and mailing lists. Move or delete them first.", "mode"],
    errorDomainHasAliases: [
        "Somebody has an alias there that is an address of this domain, too. The log of Remote Admin names it.",
        "domain",
    ],
    errorDomainNoDir: missing("domainDir"),
    errorDomainInvalidConvertDomain: badDomain("convertDomain"),
    errorDomainInvalidConvertAddress: badAddress("convertAddress"),
    errorDomainInvalidCatchallUser: missing("catchallUser"),
    errorDomainInvalidDomainAdmins: atLeastOne("domainAdmins"),
    errorDomainInvalidMultiDomainAdmin: ["Choose at least one further domain, or switch that off.", "multiDomainAdmin"],
    errorDomainInvalidDomainAdminGroup: missing("domainAdminPutInGroup"),
    errorDomainNoBackupUsersFile: missing("backupAllowUsersFile"),
    errorGroupAlreadyExists: ["There is a group of this name already.", "group"],
    errorGroupCannotRenameDefault: ["The default group cannot be renamed.", "group"],
    errorGroupInvalidName: ["A group's name has only letters, digits and !#$%&'+-.=@^_`{}~ without blanks.", "group"],
    errorGroupInvalidWebmailDomain: "The WebMail domain in this group’s file is invalid.",
    errorMailingListMaxReachedForDomain: "The domain has as many mailing lists as it may have.",
    errorMailingListAlreadyExists: ["There is a mailing list of this name already.", "user"],
    errorMailingListAlreadyExistsAsUser: ["A user has this address.", "user"],
    errorMailingListAlreadyExistsAsAlias: ["This address is an alias of a user.", "user"],
    errorMailingListNoneExistsDomain: "That domain does not exist, or cannot have mailing lists.",
    errorMailingListInvalidName: [badName, "user"],
    errorMailingListInvalidFile: ["This file cannot be used for the list.", "filePath"],
    errorMailingListNoTrigger: ["A list that people can join by email needs a trigger text.", "triggerText"],
    errorMailingListMaxTriggersPerDay: positive("maxTriggersPerDay"),
    errorMailingListNoRemoveSubject: missing("autoRemoveSubject"),
    errorMailingListInvalidNotifyAddress: badAddress("notifyAddresses"),
    errorMailingListInvalidTriggerReplyTo: badAddress("triggeredReplyTo"),
    errorMailingListInvalidTriggerFrom: badAddress("triggeredFrom"),
    errorSharedAddressBookAlreadyExists: ["There is an address book of this name already.", "name"],
    errorSharedAddressBookInvalidName: ["This cannot be the name of an address book.", "name"],
    errorSharedAddressBookInvalidEmail: ["A contact has an invalid address.", "entries"],
    errorSharedAddressBookInvalidCommonName: ["A contact has no display name.", "entries"],

    // Files
    errorFile: ["Choose a file whose name ends in “.csv”.", "file"],
    errorFileInvalid: ["This file cannot be read as CSV.", "file"],
    errorFileUpload: "The file could not be uploaded. Try again.",
    errorImport: "No contacts could be read from this file.",
    errorExport: seeLog("The contacts could not be exported."),
    errorImportUsersCSVFailed: seeLog("No users could be imported from this file."),
    errorImportUsersCSVUtf16: "This file is saved as UTF-16, also called Unicode text. Save it as “CSV UTF-8”, then import that.",
    errorExportUsersCSVFailed: seeLog("The users could not be exported."),
    errorCreateCertificateFailed: seeLog("The certificate could not be created."),
    errorImportCertificateFailed: "These files could not be imported. The key must be unencrypted and belong to the certificate.",
    errorBlockedIPsDownloadFailed: seeLog("The list could not be written."),
    errorConfigurationReportFailed: seeLog("The report could not be written."),
    errorLogFileUnavailable: "This log is gone, or cannot be read.",
    errorAccountLogsUnknownAccount: "There is no such user.",
    "Access denied": "The server may not look into this folder.",
    "Path not found": "There is no such folder.",

    // Jobs
    errorTestStartFailed: seeLog("The test could not be started."),
    errorBackupExportFailed: seeLog("The backup could not be started."),
    errorBackupExportInvalidPath: missing("path"),
    errorTooLarge: ["This is too large, or too much at a time.", "file"],
    errorBackupRestoreFailed: "This could not be opened. An archive’s name ends in “.ovx”.",
    errorBackupRestoreInvalidPath: missing("path"),
    errorBackupRestoreFileNotFound: ["The archive is not on the server, or no longer.", "path"],
    errorCleanupScanFailed: seeLog("The search could not be started."),
    errorCleanupDeleteFailed: seeLog("The cleanup could not be started."),
    errorOVXTransferFailed: seeLog("The transfer could not be started."),
    errorOVXTransferInvalidPath: missing("path"),
    errorOVXTransferDirNotFound: ["There is no such folder on the server.", "path"],
    errorODBCTransferFailed: "The transfer could not be started. Check the ODBC settings under General.",
};
