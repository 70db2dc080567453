// Every field of every page against the key that it stands for.
#include <filesystem>
#include <map>
#include <set>

#include "core/text/strings.h"
#include "records/access/imap4_settings.h"
#include "records/access/pop3_settings.h"
#include "records/delivery/out_mail_settings.h"
#include "records/remoteadmin/remote_admin_settings.h"
#include "records/webmail/web_mail_settings.h"
#include "testing/gui/test_settings_sheet.h"
#include "testing/test_records.h"
namespace ovx {
namespace {
using Values = std::map<std::string, std::string>;  // by "section/key"
using Keys = std::set<std::string>;

template <class Record>
Values valuesOf(const Record& record) {
    Values values;
    std::vector<std::string> sections{""};
    for (const std::string& indented : splitString(textOf(record), '\n')) {
        const std::string line(trimLeft(indented));
        if (line.starts_with("{ "))
            sections.push_back(sections.back() + (line == "{ -" ? "" : line.substr(2) + "/"));
        else if (line == "}")
            sections.pop_back();
        else if (const std::size_t mark = line.find('='); mark != line.npos)
            values[sections.back() + line.substr(0, mark)] += line.substr(mark + 1);
    }
    return values;
}

constexpr const char* deletesARow = "(a list)";
struct Change {
    std::string field, key;
    const char* value = nullptr;   // what is typed or picked; none for a check box; of a radio button what it stores
    const char* stored = nullptr;  // where that is not what was typed
};
using Changes = std::vector<Change>;

class Fields : public SettingsSheetTest {
protected:
    // It begins with every switch on, and each table turns a switch off after the fields that it would grey.
    template <class Record>
    void begin(const std::string& node, const std::string& file, const std::string& settings) {
        configure(file, settings);
        node_ = node;
        read_ = [this] { return valuesOf(inForce<Record>()); };
        for (const auto& [key, value] : read_()) untouched.insert(key);
    }
    template <class Record>
    void beginListening(const std::string& node, const std::string& file, const std::string& settings) {
        makeCertificate("first");
        makeCertificate("second");
        begin<Record>(node, file,
                      "enabled=1\nbindmethod=2\nbindips=127.0.0.1\nusesslexplicit=1\nusesslimplicit=1\n"
                      "sslcertificate=first\nusesafeips=1\nsafeips=10.0.0.1;10.0.0.2\nuseblockedips=1\n"
                      "blockedips=10.0.1.1-10.0.1.9;h=spam.example\n" +
                          settings);
    }

    // With `list`, the fields are those of the dialog that edits its first entry.
    void saveEach(const std::string& tab, const Changes& changes, const std::string& list = {}) {
        for (const Change& each : changes) {
            SCOPED_TRACE(tab + ": " + each.field);
            goTo(node_, tab);
            const Values before = read_();
            if (!list.empty()) editFirstOf(list);
            if (pictured_.insert(tab + list).second)
                person.screenshot(node_ + " - " + tab + (list.empty() ? "" : " - entry"));
            make(each);
            if (!list.empty()) person.press("OK");
            answerQuestions();
            person.press("Save");
            awaitSheet();
            answerQuestions();
            awaitSheet();
            ASSERT_EQ(person.title(), "Settings") << person.text();
            expectOnly(each, before, read_());
        }
    }
    // clang-format off
    void saveListening(bool hasSSL, bool hasExplicitSSL) {
        saveEach("IP restrictions", {
            {"Enable blocked IP addresses", "blockedips", deletesARow},
            {"Enable blocked IP addresses", "useblockedips"},
            {"Enable safe IP addresses",    "safeips", deletesARow},
            {"Enable safe IP addresses",    "usesafeips"},
        });
        saveEach(node_, {
            {"Ports",                              "ports", "2500\n 2501 \n\n2500", "2500;2501"},
            {"Maximum connections",                "maxconnections", "7"},
            {"Idle timeout (seconds)",             "idletimeout", "77"},
            {"Listen only on IP addresses",        "bindips", "::1"},
            {"Bind to all available IP addresses", "bindmethod", "1"},
            {"Use server default (recommended)",   "bindmethod", "0"},
            {"Listen only on IP addresses",        "bindmethod", "2"},
            {"Enable anti-hammering",              "useantihammering"},
        });
        if (hasSSL) saveEach(node_, {
            {"SSL ports",        "sslports", "4650"},
            {"Certificate",      "sslcertificate", "second"},
            {"Use implicit SSL", "usesslimplicit"},
        });
        if (hasExplicitSSL) saveEach(node_, {{"Use Explicit SSL", "usesslexplicit"}});
        saveEach(node_, {{"Enable service", "enabled"}});
    }
    static Changes routeChanges(const std::string& in) {
        return {
            {"Use DNS hosts",                                 in + "dns", "192.0.2.53, ::1", "192.0.2.53;::1"},
            {"Auto-detect DNS hosts (recommended)",           in + "usedns", "0"},
            {"Try only first MX host that connects",          in + "tryonlyfirstmxhostthatconnects"},
            {"Try parent domain's MX records if no MX found", in + "tryparentdomainifnomxfound"},
            {"Try auto-detect if specified DNS fails",        in + "tryautodetectifgivendnsfail"},
            {"Try domain if no MX found",                     in + "trydomainifnomxfound"},
            {"Relay mode",                                    in + "method", "1"},
            {"SMTP relay host",                               in + "relayhost", "other.example \n", "other.example"},
            {"SMTP relay port",                               in + "relayport", "587"},
            {"User",                                          in + "relayuser", "me"},
            {"Password",                                      in + "relaypass", " mine\n", " mine"},
            {"Use SMTP authentication",                       in + "userelaysmtpauth"},
            {"Try implicit SSL port",                         in + "implicitsslport", "4650"},
            {"Try implicit SSL port",                         in + "useimplicitssl"},
            {"Only allow secure connections",                 in + "requiressl"},
            {"Use SSL",                                       in + "usessl"},
        };
    }
    // clang-format on

    Keys untouched;

private:
    void editFirstOf(const std::string& list) {
        person.select(list, {0});
        person.press("Edit");
    }
    // A radio button and the field below it go by one name: numbers of one digit are what radio buttons store.
    void make(const Change& change) {
        if (change.value == deletesARow) {
            person.select(change.field, {0});
            return person.open([&] { Person::find<ListCtrlEx>(change.field).onDeleteKey(); });
        }
        const bool isRadio = change.value && std::strlen(change.value) == 1 &&
                             person.ask([&] { return Person::find<QWidget>(change.field).inherits("QRadioButton"); });
        !change.value || isRadio ? person.press(change.field) : person.type(change.field, change.value);
    }
    void answerQuestions() {
        const Values answers{{"Warning", "OK"},
                             {"Permitted usernames during login", "OK"},
                             {"Mail Server Settings Reload Failed", "OK"},
                             {"Compile LDAP database", "No"},
                             {"Generate DKIM key", "No"}};
        for (auto box = answers.end(); (box = answers.find(person.title())) != answers.end();)
            person.press(box->second);
    }
    void expectOnly(const Change& change, Values before, Values after) {
        Keys changed;
        for (const Values* values : {&before, &after})
            for (const auto& [key, value] : Values(*values))
                if (before[key] != after[key]) changed.insert(key.starts_with(change.key + "/") ? change.key : key);
        EXPECT_EQ(changed, Keys{change.key});
        if (change.value && change.value != deletesARow) {
            EXPECT_EQ(after[change.key], change.stored ? change.stored : change.value);
        }
        std::erase_if(untouched, [&](const std::string& key) { return (key + "/").starts_with(change.key + "/"); });
    }

    std::string node_;
    std::function<Values()> read_;
    Keys pictured_;
};

// clang-format off
TEST_F(Fields, General) {
    ASSERT_TRUE(createFolderPath("config\\others\\"));
    write("config\\others\\domains.ini", "");  // somebody has moved the accounts there
    begin<MailServerSettings>("General", "mailserver", std::string(general) +
        "usemaxconnectionsperip=1\nusebindips=1\nbindips=127.0.0.1\nuseskeletonpass=1\nskeletonpass=bones\n"
        "useantihammersafeips=1\nantihammersafeips=10.0.0.1;localip\nusemailloopprotection=1\n"
        "useinsertcopyofloopedmailsinto=1\nodbcconnectstring=DSN=none\n");
    saveEach("General", {
        {"Primary domain",                                  "primarydomain", "example.net"},
        {"Admin email address",                             "adminemail", "root@example.net"},
        {"Maximum email size (KB)",                         "maxmailsizekb", "5000"},
        {"Maximum account size (KB)",                       "maxaccountsizekb", "6000"},
        {"Maximum simultaneous connections per IP address", "maxconnectionsperip", "12"},
        {"Maximum simultaneous connections per IP address", "usemaxconnectionsperip"},
        {"Listen only on IP addresses",                     "bindips", "::1\n10.0.0.1", "::1;10.0.0.1"},
        {"Bind to all available IP addresses",              "usebindips", "0"},
        {"Initialise on load",                              "startupautoinit"},
        {"Hide on load",                                    "startupautohide"},
    });
    saveEach("Admin", {
        {"Username",                                  "adminuser", "boss"},
        {"Password",                                  "adminpass", "other", "[[ovx]]ytbR1ek="},
        {"Login required to access dialog interface", "userequiresadminlogin"},
        {"Enable skeleton password",                  "skeletonpass", "skull"},
        {"Enable skeleton password",                  "useskeletonpass"},
    });
    saveEach("Anti-hammering", {
        {"Maximum failed login attempts",           "antihammermaxfailedattempts", "9"},
        {"Stored failure timeout (seconds)",        "antihammerstorefailedlogintimesecs", "10"},
        {"Block time (seconds)",                    "antihammerblocklogintimesecs", "11"},
        {"Enable anti-hammering safe IP addresses", "antihammersafeips", deletesARow},
        {"Enable anti-hammering safe IP addresses", "useantihammersafeips"},
    });
    saveEach("Loop protection", {
        {"Maximum similar emails per day",                     "maxsimilarmails", "12"},
        {"Maximum emails per sender / recipient pair per day", "maxmailsperpair", "13"},
        {"Insert first failed email into account",             "insertcopyofloopedmailsinto", deletesARow},
        {"Insert first failed email into account",             "useinsertcopyofloopedmailsinto"},
        {"Silently delete email",                              "usemailloopfailure", "0"},
        {"Enable email loops / infinite bounce protection",    "usemailloopprotection"},
    });
    saveEach("Advanced", {
        {"Accounts directory",                           "accountpath", "config/others", "config/others\\"},
        {"Settings auto-reload interval (minutes)",      "autoreloadandinittimemins", "14"},
        {"Thread pool size",                             "threadpoolsize", "60"},
        {"Encrypt passwords when saving to file or ODBC", "encryptpasswords"},
        {"Only the email address (allow same user and password pairs to be created)", "useonlyemaillogin", "1"},
        {"Perform antivirus filtering first",            "performantivirusfilterfirst", "1"},
        {"IPv6 only",                                    "iplookupmode", "1"},
        {"IPv4 and IPv6 (IPv4 preferred)",               "iplookupmode", "2"},
        {"IPv4 and IPv6 (IPv6 preferred)",               "iplookupmode", "3"},
        {"IPv4 only",                                    "iplookupmode", "0"},
    });
    saveEach("ODBC", {{"Use ODBC", "useodbc", "1"}});
    saveEach("ODBC", {
        {"Connection text",  "odbcconnectstring", "DSN=other"},
        {"Table",            "odbctable", "t"},
        {"Domain column",    "odbcdomainfield", "d"},
        {"User column",      "odbcuserfield", "u"},
        {"Password column",  "odbcpassfield", "p"},
        {"In group column",  "odbcingroupfield", "g"},
        {"Enabled column",   "odbcenabledfield", "e"},
        {"Directory column", "odbcdirfield", "r"},
    });
    // The delay is grey unless the machine starts the server, which no test may arrange.
    EXPECT_EQ(untouched, (Keys{"ntservicestartdelaysecs", "startupnontservicegui"}));
}

TEST_F(Fields, Logging) {
    begin<LoggingSettings>("Logging", "logging", "useautodeleteafterdays=1\n");
    for (const LogCategories::Entry& log : LogCategories().entries) {
        const std::string name(log.displayName), depth = std::string(log.name) + "/depth";
        saveEach("Logging", {{name, depth, "No logging", "1"}, {name, depth, "Normal and debug logging", "3"}});
        untouched.erase(std::string(log.name) + "/logno");  // the logs keep it themselves
    }
    saveEach("Logging", {
        {"Auto-delete after (days)",         "autodeleteafterdays", "5"},
        {"Auto-cleanup log check (minutes)", "autocleanuplogstimemins", "6"},
        {"Auto-delete after (days)",         "useautodeleteafterdays"},
        {"Cache size (KB)",                  "cachesizekb", "7"},
        {"File size (KB)",                   "filesizekb", "8"},
        {"Enable logging",                   "enabled"},
    });
    EXPECT_EQ(untouched, Keys{});
}

TEST_F(Fields, SMTP) {
    beginListening<SMTPSettings>("SMTP", "smtp",
        "usesmtpauth=1\nusesmtpauthlogin=1\nusesmtpauthlogindetails=1\nsmtpauthloginuser=relay\n"
        "smtpauthloginpass=secret\nusesmtpauthpopbefore=1\nuserestrictrelaytoips=1\n"
        "restrictrelaytoips=10.0.0.0-10.0.0.255\nuserelaysafeips=1\nrelaysafeips=r=*.example.org\n"
        "usemaxmailsperipperday=1\nusemaxmailskbperipperday=1\n");
    saveEach("Relaying access", {
        {"Username",                                   "smtpauthloginuser", "other"},
        {"Password",                                   "smtpauthloginpass", "word"},
        {"Allow any account's login details",          "usesmtpauthlogindetails", "0"},
        {"Allow login",                                "usesmtpauthlogin"},
        {"Authentication time period (minutes)",       "smtpauthpopbeforetimemins", "3"},
        {"Allow POP before SMTP (pre-authentication)", "usesmtpauthpopbefore"},
        {"Enable SMTP authentication",                 "usesmtpauth"},
        {"Block locally assigned IP addresses",        "userestrictrelayblocklocal"},
        {"Enable IP address range control",            "restrictrelaytoips", deletesARow},
        {"Enable IP address range control",            "userestrictrelaytoips"},
        {"Allow locally assigned IP addresses",        "userelaysafeipsarelocal"},
        {"Enable safe IP addresses",                   "relaysafeips", deletesARow},
        {"Enable safe IP addresses",                   "userelaysafeips"},
    });
    saveEach("Security", {
        {"Disable AUTH reporting",                                 "usedisableauthreporting"},
        {"Hide IP address in 'Received' header line",              "usehideipinheader"},
        {"Insert 'for' text into received header line",            "useforinreceiveline"},
        {"Convert bare LFs into CRLF pairs during email transfer", "useconvertbarelfs"},
        {"Maximum emails per IP address per day",                  "maxmailsperipperday", "4"},
        {"Maximum emails per IP address per day",                  "usemaxmailsperipperday"},
        {"Maximum emails per IP address per day (KB)",             "maxmailskbperipperday", "5"},
        {"Maximum emails per IP address per day (KB)",             "usemaxmailskbperipperday"},
        {"Maximum recipients per email",                           "maxrcptpermail", "6"},
        {"Maximum hop count",                                      "maxhopcount", "7"},
        {"Send hop count failure message",                         "sendhopcountfailure"},
        {"Only accept email from clients with relaying access",    "useonlyallowauthconnections"},
    });
    saveListening(true, true);
    for (const auto& [key, value] : valuesOf(SPAMSettings())) untouched.erase(key);  // they are Remote Admin's
    EXPECT_EQ(untouched, Keys{});
}

TEST_F(Fields, POP3) {
    beginListening<POP3Settings>("POP3", "pop3", "");
    saveListening(true, true);
    EXPECT_EQ(untouched, Keys{});
}

TEST_F(Fields, IMAP4) {
    beginListening<IMAP4Settings>("IMAP4", "imap4", "");
    saveEach("Miscellaneous", {
        {"Subscribe new mailboxes automatically", "subscribeautomatically"},
        {"Automatically EXPUNGE deleted email",   "autoexpungedeletedmails"},
    });
    saveListening(true, true);
    EXPECT_EQ(untouched, Keys{});
}

TEST_F(Fields, RemoteAdmin) {
    beginListening<RemoteAdminSettings>("Remote admin", "remoteadmin", "");
    saveListening(true, false);
    EXPECT_EQ(untouched, (Keys{"defaulttemplatedir", "usesslexplicit"}));
}

TEST_F(Fields, WebMail) {
    Group visitors;
    visitors.name = "visitors";
    edit([&](EditSession& session) { ASSERT_TRUE(session.addGroup(visitors)); });
    beginListening<WebMailSettings>("Webmail", "webmail",
        "usebasemessage=1\nenableautosignups=1\nusesendnoticemail=1\nusecloneuser=1\ncloneuser=ann@example.org\n"
        "userequiredsignupfields=1\n{ domaintemplates\n{ -\ndomain=example.org\ndir=webmail\\default\\\n}\n}\n"
        "{ signupdomains\n{ -\ndomain=example.net\nuseonlyvisibleondomain=1\nonlyvisibleondomain=mail.example.net\n}\n"
        "{ -\ndomain=example.org\nuseonlyvisibleondomain=0\nonlyvisibleondomain=\n}\n}\n");
    saveEach("Sessions", {
        {"Maximum sessions",                                    "maxsessions", "3"},
        {"Idle session timeout (minutes)",                      "idlesessiontimeoutmins", "4"},
        {"Default Webmail language",                            "defaultlanguage", "German", "de"},
        {"Maximum emails per page",                             "maxmailsperpage", "5"},
        {"Maximum recipients per email",                        "maxrecipientspermail", "", "0"},
        {"Enable domain option list during login",              "usedomainlistonlogin"},
        {"Enable anti-bot security code graphic during login",  "useantibotgraphiconlogin"},
        {"Enable password resetting",                           "usepasswordreset"},
        {"View emails in HTML first",                           "readhtmlfirst"},
        {"View emails in plain text only (disable HTML view)",  "disablehtmlreading"},
        {"Open next email after deleting",                      "opennextafterdelete"},
        {"Insert X-Originating-IP header into composed emails", "usexoriginatingip"},
        {"Allow rich-text / HTML composing",                    "allowhtmlcomposing"},
        {"Delete draft emails after sending",                   "usedeletedraftsaftersend"},
        {"Insert base message into composed emails",            "basemessage", "Sent from here"},
        {"Insert base message into composed emails",            "usebasemessage"},
        {"Enable archive button (move to directory)",           "archivebuttontodir", "Old"},
        {"Enable archive button (move to directory)",           "usearchivebutton"},
        {"Enable junk button (move to directory)",              "junkbuttontodir", "Spam"},
        {"Enable junk button (move to directory)",              "usejunkbutton"},
    });
    saveEach("Templates", {
        {"Default template",          "defaulttemplatedir", "webmail/"},
        {"Domain specific templates", "domaintemplates", deletesARow},
    });
    saveEach("Automatic sign-ups", {
        {"Send welcome email",                                   "usesendwelcomemail"},
        {"Send notification email to admin",                     "sendnoticemailaddress", deletesARow},
        {"Send notification email to admin",                     "usesendnoticemail"},
        {"Place in group",                                       "placeingroup", "visitors"},
        {"Clone user",                                           "usecloneuser"},
        {"Maximum sign-ups per day",                             "maxsignupsperday", "6"},
        {"Maximum sign-ups per IP address per day",              "maxsignupsperdayperip", "7"},
        {"Required options to be completed",                     "requiredsignupfields", "city\nstate", "city;state"},
        {"Required options to be completed",                     "userequiredsignupfields"},
        {"Obtain password resetting question",                   "requiredsignuppasswordresetquestion"},
        {"Enable anti-bot security code graphic during sign-up", "useantibotgraphiconsignup"},
        {"Allowed sign-up domains",                              "signupdomains", deletesARow},
        {"Enable automatic sign-ups",                            "enableautosignups"},
    });
    saveListening(true, false);
    EXPECT_EQ(untouched, (Keys{"cloneuser", "usesslexplicit"}));  // the first is picked, never typed
}

TEST_F(Fields, LDAP) {
    beginListening<LDAPSettings>("LDAP", "ldap",
        "usedefault=1\ndefault=all\nuseautocompile=1\n{ dbs\n{ -\nname=all\nusepass=1\npass=secret\n"
        "domains=example.org\ngroups=<Default>\nsharedaddressbooks=Customers\nfilepath=all.ldap\n}\n"
        "{ -\nname=staff\nenabled=0\nfilepath=staff.ldap\n}\n}\n");
    saveEach("LDAP databases", {
        {"Database directory",              "databasespath", "config/books", "config\\books\\"},
        {"Default database",                "default", "staff"},
        {"Default database",                "usedefault"},
        {"Auto-compile interval (minutes)", "autocompileintervalmins", "5"},
        {"Auto-compile interval (minutes)", "useautocompile"},
    });
    saveEach("LDAP databases", {  // the values of both databases stand in a row
        {"Name",                                       "dbs/name", "everybody", "everybodystaff"},
        {"Use password",                               "dbs/pass", "other"},
        {"Use password",                               "dbs/usepass"},
        {"Output file path",                           "dbs/filepath", "new.ldap", "new.ldapstaff.ldap"},
        {"Compile records from: domains",              "dbs/domains", deletesARow},
        {"Compile records from: groups",               "dbs/groups", deletesARow},
        {"Compile records from: shared address books", "dbs/sharedaddressbooks", deletesARow},
        {"Enable LDAP database",                       "dbs/enabled"},
    }, "LDAP databases");
    saveListening(false, false);
    EXPECT_EQ(untouched, (Keys{"sslcertificate", "sslports", "usesslexplicit", "usesslimplicit"}));
}

TEST_F(Fields, OutgoingEmail) {
    const std::string route =
        "{ route\nusedns=1\ndns=192.0.2.1\nrelayhost=relay.example\nuserelaysmtpauth=1\nusessl=1\nuseimplicitssl=1\n}\n";
    begin<OutMailSettings>("Outgoing email", "outmail", "enabled=1\n" + route +
        "usesendwarningmails=1\nuserecipientfailapplication=1\nusedefaultlocalip=1\ndefaultlocalip=10.0.0.1\n"
        "{ localips\n{ -\ndomain=example.org\nip=10.0.0.2\n}\n}\n"
        "{ staticroutes\n{ -\ndomain=example.net\nusequeuelifemins=1\nuseresenddelaymins=1\n" + route + "}\n}\n"
        "{ dkim\n{ -\ndomain=example.org\nselector=mail\n}\n}\ndkimdefaultdomain=Example.org\n");
    saveEach("Advanced", {
        {"Lifetime (minutes)",                                "queuelifemins", "2"},
        {"Resend delay (minutes)",                            "resenddelaymins", "3"},
        {"Maximum queue size",                                "maxqueuesize", "4"},
        {"Maximum outbound connections",                      "maxoutboundconnections", "5"},
        {"Maximum recipients per transaction",                "maxrcptpertransaction", "6"},
        {"Send warning to sender after (minutes)",            "sendwarningmailsaftermins", "7"},
        {"Attach original email",                             "attachoriginalmailtowarningmail"},
        {"Send warning to sender after (minutes)",            "usesendwarningmails"},
        {"Attach original email to the failure",              "attachoriginalmailtofailuremail"},
        {"Send failure to sender",                            "usesendfailuremails"},
        {"Send transmission confirmation",                    "usesendtransmissionconfirmation"},
        {"Application path",                                  "recipientfailapplicationpath", "/bin/true"},
        {"Parameters",                                        "recipientfailapplicationparameters", "-r %s"},
        {"Execute application on recipient delivery failure", "userecipientfailapplication"},
    });
    saveEach("IP binding", {
        {"Default bind to local IP address", "defaultlocalip", "any text"},
        {"Default bind to local IP address", "usedefaultlocalip"},
    });
    saveEach("IP binding", {
        {"Domain",           "localips/domain", "example.com"},
        {"Local IP address", "localips/ip", "10.0.0.3"},
    }, "Bind to local IP address when sending from domain");
    saveEach("Static routes", routeChanges("staticroutes/route/"), "Static routes");
    saveEach("Static routes", {
        {"Domain",                 "staticroutes/domain", "example.com"},
        {"Lifetime (minutes)",     "staticroutes/queuelifemins", "8"},
        {"Lifetime (minutes)",     "staticroutes/usequeuelifemins"},
        {"Resend delay (minutes)", "staticroutes/resenddelaymins", "9"},
        {"Resend delay (minutes)", "staticroutes/useresenddelaymins"},
        {"Enable static route",    "staticroutes/enabled"},
    }, "Static routes");
    saveEach("Static routes", {{"Enable static routes", "usestaticroutes"}});
    saveEach("DKIM", {{"Remove default", "dkimdefaultdomain"}});
    saveEach("DKIM", {
        {"Domain",             "dkim/domain", "example.com"},
        {"Selector",           "dkim/selector", "post"},
        {"Enable DKIM domain", "dkim/enabled"},
    }, "DKIM domains");
    saveEach("DKIM", {{"Enable DKIM signing", "usedkim"}});
    saveEach("Outgoing email", routeChanges("route/"));
    saveEach("Outgoing email", {{"Enable outgoing email", "enabled"}});
    EXPECT_EQ(untouched, Keys{"recipientfailapplicationhidewindow"});
}

TEST_F(Fields, POP3Retrievals) {
    begin<POP3RetrSettings>("POP3 retrievals", "pop3retr",
        "enabled=1\n{ retrievals\n{ -\nuseheaderaddresses=1\n"
        "{ retrieval\nhost=pop.example.net\nuser=all\npassword=secret\nusessl=1\nuseleavecopyonserver=1\n}\n"
        "{ foraddresses\n-=ann@example.org\n-=bob@example.org\n}\n"
        "{ domains\n{ -\ndomain=example.com\nuseconvertdomain=1\nconvertdomain=example.org\n}\n"
        "{ -\ndomain=example.org\n}\n}\n}\n}\n");
    const std::string automatic = " emails received by automatic POP3 retrievals",
                      perUser = " emails received by per user POP3 retrievals", remote = "retrievals/retrieval/";
    saveEach("SPAM filtering", {
        {"Enable SPAM white list for" + automatic,          "usespamwhitelistforautos"},
        {"Enable SPAM white list for" + perUser,            "usespamwhitelistforusers"},
        {"Enable SPAM black list for" + automatic,          "usespamblacklistforautos"},
        {"Enable SPAM black list for" + perUser,            "usespamblacklistforusers"},
        {"Enable DKIM for" + perUser,                       "usedkimforusers"},
        {"Enable DKIM for" + automatic,                     "usedkimforautos"},
        {"Enable Bayesian filtering of" + automatic,        "usebayesforautos"},
        {"Enable Bayesian filtering of" + perUser,          "usebayesforusers"},
    });
    saveEach("Automatic POP3 retrievals", {{"Poll frequency (minutes)", "pollfrequencymins", "15"}});
    saveEach("Automatic POP3 retrievals", {
        {"Host",                                          remote + "host", "mail.example.net"},
        {"Port",                                          remote + "port", "995"},
        {"User",                                          remote + "user", "everybody"},
        {"Password",                                      remote + "password", "other"},
        {"Destination folder",                            remote + "destinationfolder", "Fetched"},
        {"Only allow secure connections",                 remote + "requiressl"},
        {"Use SSL",                                       remote + "usessl"},
        {"Delete after (days)",                           remote + "deleteafterdays", "3"},
        {"Delete after (days)",                           remote + "usedeleteafterdays"},
        {"Delete if number of emails exceeds",            remote + "deleteaftercount", "4"},
        {"Delete if number of emails exceeds",            remote + "usedeleteaftercount"},
        {"Leave a copy of emails on the server",          remote + "useleavecopyonserver"},
        {"Always deliver to email addresses",             "retrievals/foraddresses", deletesARow},
        {"Only deliver to email addresses for domains",   "retrievals/domains", deletesARow},
        {"Use headers",                                   "retrievals/checkheaders", "To;;X-For;To", "To;X-For"},
        {"Ignore email addresses for non-existent users", "retrievals/useonlydelivertoexistentusers"},
        {"Enable email header delivery",                  "retrievals/useheaderaddresses"},
        {"Enable POP3 retrieval",                         remote + "enabled"},
    }, "POP3 retrievals");
    saveEach("POP3 retrievals", {
        {"Maximum outbound connections",                           "maxconnections", "2"},
        {"Maximum queue size",                                     "maxqueuesize", "3"},
        {"Maximum user retrievals per day",                        "maxtriggersperday", "4"},
        {"Maximum user retrievals per IP address per day",         "maxtriggersperdayperip", "5"},
        {"Maximum hop count",                                      "maxhopcount", "6"},
        {"Maximum emails per connection",                          "maxmailsperconnection", "7"},
        {"Reconnect immediately if maximum reached",               "ifmaxmailsreachedreconnect"},
        {"Maximum emails per connection",                          "usemaxmailsperconnection"},
        {"Convert bare LFs into CRLF pairs during email transfer", "useconvertbarelfs"},
        {"Insert 'for' text into received header line",            "insertforfieldinreceivedline"},
        {"Add received header line",                               "insertreceivedline"},
        {"Enable POP3 retrievals",                                 "enabled"},
    });
    // They do nothing: the sender of collected mail may be anybody.
    EXPECT_EQ(untouched, (Keys{"sendhopcountfailure", "usesendbayesfailure", "usesenddkimfailure",
                               "usesendspamblacklistfailure"}));
}
// clang-format on

Values settingsFiles() {
    Values files;
    for (const auto& file : std::filesystem::recursive_directory_iterator("config"))
        if (const std::string path = file.path(); file.is_regular_file() && !path.starts_with("config/logs"))
            files[path] = TestInstallation::read(path);
    return files;
}

TEST_F(Fields, LookingAtOddValuesChangesNothing) {
    const std::string listening = "ports= 25x;25X\nmaxconnections=4294967295\nbindips=a b\nsslcertificate=gone\n";
    for (const char* file : {"smtp", "pop3", "imap4", "remoteadmin"}) configure(file, listening);
    configure("mailserver", std::string(general) + "skeletonpass=\xE4\\n\nodbcconnectstring=DSN=a;PWD={b;c}\n");
    configure("webmail", listening + "defaultlanguage=tlh\nplaceingroup=gone\nbasemessage=a\\nb\\rc\xE4\xC2\xA0\n");
    configure("ldap", listening + "usedefault=1\ndefault=gone\nautocompileintervalmins=-5\n");
    configure("outmail", "defaultlocalip=\xFF\n{ route\nmethod=7\ndns= a ;A\n}\n");
    configure("logging", "enabled=0\n{ smtp\ndepth=9\n}\n");
    for (int number = 0; number < 30; number += 2)
        write("config\\messages\\" + std::string(MessageStore::getTemplateName(MessageId(number))) + ".txt",
              "bare\nreturn\rLatin \xE4, no-break\xC2\xA0 and \xE2\x80\xA8 ends\r\n\n");
    const Values before = settingsFiles();

    for (const std::string node :
         {"General", "Services", "SMTP", "POP3", "IMAP4", "Webmail", "LDAP", "Remote admin", "Outgoing email",
          "POP3 retrievals", "Filters", "Accounts", "SSL certificates", "Logging", "Tools", "Messages"}) {
        goTo(node);
        ASSERT_EQ(person.node(), node);
        QTabWidget* tabs = person.ask([] { return Person::window().findChild<QTabWidget*>(); });
        for (int i = person.ask([=] { return tabs->count(); }); i-- > 0;) {
            const std::string tab = person.ask([=] { return tabs->tabText(i).toStdString(); });
            person.showTab(tab);
            person.screenshot(node + " - " + tab + " - grey");
            EXPECT_FALSE(person.isEnabled("Save")) << node << ", " << tab;
        }
        if (node == "Webmail") {
            person.showTab("Sessions");
            EXPECT_EQ(person.value("Default Webmail language"), "English");
        }
        ASSERT_FALSE(
            person.ask([] { return dynamic_cast<DlgSettings&>(Person::window()).currentNode()->needsSave(); }));
    }
    for (int number = 0; number < 30; ++number)
        person.type("Message", std::string(MessageStore::getTemplateName(MessageId(number))));
    EXPECT_FALSE(person.isEnabled("Save"));
    person.press("Close");
    person.await("");
    EXPECT_EQ(settingsFiles(), before);
}

}  // namespace
}  // namespace ovx
