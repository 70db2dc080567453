#include "records/delivery/out_mail_settings.h"

#include <gmock/gmock.h>

#include <functional>

#include "core/settings/settings_store.h"

using namespace ovx;
using ::testing::ElementsAre;

namespace {

OutMailSettings read(std::string_view text) {
    SettingsFileIni file(true);
    file.parse(text);
    return SettingsStoreIni<OutMailSettings>::read(file);
}
OutgoingRoute relayTo(std::string_view host) {
    OutgoingRoute route;
    route.method.value = OutgoingRoute::toRelay;
    route.relayHost = host;
    return route;
}
StaticRoute routeOf(std::string_view domain, OutgoingRoute route = {}) {
    StaticRoute entry;
    entry.domain = domain;
    entry.route = std::move(route);
    return entry;
}
// What adding or updating came to; nothing when it worked.
std::optional<MessageId> refusal(const Status& status) { return status ? std::nullopt : std::optional(status.error()); }

TEST(OutMailSettings, KeepsEverythingInOneFile) {
    OutMailSettings s;
    s.enabled = s.useSendWarningMails = s.useDefaultLocalIp = true;
    s.route.useDns = true;
    s.route.dns = ExtensionList("10.0.0.1;10.0.0.2");
    s.defaultLocalIp = "10.0.0.9";
    auto route = routeOf("partner.example", relayTo("relay.example"));
    route.route.relayPass.text = "secret word";
    route.route.useSsl = route.route.requireSsl = route.useQueueLifeMins = true;
    ASSERT_TRUE(s.staticRoutes.add(route));
    ASSERT_TRUE(s.localIps.add({"b.example", "10.0.0.3"}));
    ASSERT_TRUE(s.localIps.add({"A.example", "10.0.0.2"}));
    ASSERT_TRUE(s.dkim.add({true, "b.example", "mail"}));
    s.dkimDefaultDomain = "b.example";

    SettingsFileIni file(true);
    writeFields(file, s, {.encryptPasswords = true});
    EXPECT_EQ(file.text().find("secret word"), std::string::npos);
    EXPECT_EQ(read(file.text()), s);
    EXPECT_EQ(file.getSection("route")->getValue("dns"), "10.0.0.1;10.0.0.2");
    EXPECT_EQ(file.getSection("localips")->getSectionAt(0).getValue("domain"), "A.example");  // in their order
    EXPECT_EQ(file.getSection("staticroutes")->getSectionNameAt(0), "-");

    SettingsFileIni plain(true);
    writeFields(plain, s, {.encryptPasswords = false});
    EXPECT_NE(plain.text().find("secret word"), std::string::npos);
    EXPECT_EQ(read(plain.text()), s);
}

TEST(OutMailSettings, ReadsOlderFilesAndLeavesOutWhatIsInvalid) {
    struct Case {
        std::string_view keys;
        bool useSsl, requireSsl;
    };
    for (const auto& [keys, useSsl, requireSsl] :
         {Case{"sslmode=2\r\n", true, true}, Case{"sslmode=2\r\nusessl=0\r\n", false, true},
          Case{"sslmode=5\r\n", true, false}, Case{"sslversion=3\r\nsslmode=0\r\n", false, false},
          Case{"sslversion=3\r\n", true, false}, Case{"sslversion=6\r\nsslmode=7\r\n", false, false}}) {
        SettingsFileIni section(true);
        section.parse(keys);
        OutgoingRoute route;
        readRecord(section, route);
        EXPECT_EQ(std::pair(route.useSsl, route.requireSsl), std::pair(useSsl, requireSsl)) << keys;
    }
    SettingsFileIni file(true);
    file.addSection("route")->setInt("method", 2);
    SettingsFileIni* bindings = file.addSection("localips");
    for (const auto& [domain, ip] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
             {"one.example", "10.0.0.1"}, {"two.example", ""}, {"ONE.example", "10.0.0.2"}, {"..", "10.0.0.3"}}) {
        SettingsFileIni* binding = bindings->addSection("-");
        binding->setValue("domain", domain);
        binding->setValue("ip", ip);
    }
    const OutMailSettings s = read(file.text());
    EXPECT_FALSE(s.route.isRelay());
    ASSERT_EQ(s.localIps.size(), 1u);
    EXPECT_EQ(s.localIps[0], (DomainLocalIp{"ONE.example", "10.0.0.2"}));
}

TEST(OutMailSettings, NamesTheFirstFault) {
    using Change = std::function<void(OutMailSettings&)>;
    const auto withRoute = [](OutgoingRoute route) { return [=](OutMailSettings& s) { s.route = route; }; };
    const std::pair<std::optional<MessageId>, Change> cases[] = {
        {{}, [](auto&) {}},
        {{}, [](auto& s) { s.route = relayTo(""), s.resendDelayMins = 0, s.enabled = false; }},
        {{}, [](auto& s) { s.route.relayPort = 0; }},
        {MessageId::noOutMailDNS, [](auto& s) { s.route.useDns = true, s.resendDelayMins = 0; }},
        {MessageId::noRelayHost, withRoute(relayTo(""))},
        {MessageId::invalidRelayPort, [](auto& s) { s.route = relayTo("a"), s.route.relayPort = 65536; }},
        {MessageId::invalidImplicitSSLPort, [](auto& s) { s.route = relayTo("a"), s.route.implicitSslPort = 0; }},
        {MessageId::queueLifeTooShort, [](auto& s) { s.queueLifeMins = s.resendDelayMins = 0; }},
        {MessageId::resendDelayTooShort, [](auto& s) { s.resendDelayMins = s.maxQueueSize = 0; }},
        {MessageId::maxQueueSizeIsZero, [](auto& s) { s.maxQueueSize = s.maxRcptPerTransaction = 0; }},
        {MessageId::maxRecipientsPerTransactionIsZero,
         [](auto& s) { s.maxRcptPerTransaction = 0, s.useDefaultLocalIp = true; }},
        {MessageId::invalidDefaultLocalIP, [](auto& s) { s.useDefaultLocalIp = true; }},
    };
    for (const auto& [fault, change] : cases) {
        OutMailSettings s;
        s.enabled = true;
        change(s);
        EXPECT_EQ(refusal(s.validate()), fault);
    }
}

TEST(OutMailSettings, KeepsOneValidEntryForEachDomain) {
    OutMailSettings s;
    StaticRoute impatient = routeOf("a.example");
    impatient.useResendDelayMins = true;
    impatient.resendDelayMins = 0;
    StaticRoute brief = routeOf("a.example");
    brief.useQueueLifeMins = true;
    brief.queueLifeMins = 0;
    StaticRoute off = routeOf("c.example", relayTo(""));
    off.enabled = false;
    EXPECT_EQ(refusal(s.staticRoutes.add(routeOf("not a domain"))), MessageId::invalidStaticRouteDomain);
    EXPECT_EQ(refusal(s.staticRoutes.add(routeOf("c.example", relayTo("")))), MessageId::noRelayHost);
    EXPECT_EQ(refusal(s.staticRoutes.add(impatient)), MessageId::staticRouteResendDelayTooShort);
    EXPECT_EQ(refusal(s.staticRoutes.add(brief)), MessageId::staticRouteLifeTooShort);
    EXPECT_EQ(refusal(s.dkim.add({true, "", "mail"})), MessageId::invalidDkimDomain);
    EXPECT_EQ(refusal(s.dkim.add({true, "a.example", ""})), MessageId::invalidDkimSelector);
    EXPECT_EQ(refusal(s.localIps.add({"a b", "10.0.0.1"})), MessageId::invalidLocalIPDomain);
    EXPECT_EQ(refusal(s.localIps.add({"a.example", ""})), MessageId::invalidLocalIP);

    ASSERT_TRUE(s.staticRoutes.add(off));
    ASSERT_TRUE(s.staticRoutes.add(routeOf("b.example", relayTo("b"))));
    EXPECT_EQ(refusal(s.staticRoutes.add(routeOf("B.Example"))), MessageId::staticRouteAlreadyExists);
    EXPECT_EQ(refusal(s.staticRoutes.update("b.example", routeOf("C.example"))), MessageId::staticRouteAlreadyExists);
    EXPECT_TRUE(s.staticRoutes.update("b.example", routeOf("B.Example", relayTo("new"))));  // another spelling
    EXPECT_TRUE(s.staticRoutes.update("c.example", routeOf("A.example", relayTo("a"))));    // another place
    EXPECT_EQ(s.staticRoutes[0].domain, "A.example");
    EXPECT_EQ(s.staticRoutes[1].route.relayHost, "new");
    s.staticRoutes.remove("b.EXAMPLE");
    s.staticRoutes.remove("missing.example");
    EXPECT_EQ(s.staticRoutes.size(), 1u);
}

TEST(OutMailSettings, FindsWhatAppliesToADomain) {
    OutMailSettings s;
    StaticRoute off = routeOf("off.example", relayTo("off"));
    off.enabled = false;
    ASSERT_TRUE(s.staticRoutes.add(off) && s.staticRoutes.add(routeOf("on.example", relayTo("on"))));
    ASSERT_NE(s.findStaticRoute("ON.example"), nullptr);
    EXPECT_EQ(s.findStaticRoute("ON.example")->relayHost, "on");
    EXPECT_EQ(s.findStaticRoute("off.example"), nullptr);
    s.useStaticRoutes = false;
    EXPECT_EQ(s.findStaticRoute("on.example"), nullptr);

    ASSERT_TRUE(s.dkim.add({false, "default.example", ""}) && s.dkim.add({true, "own.example", "mail"}));
    EXPECT_EQ(s.findDkim("other.example"), nullptr);
    s.dkimDefaultDomain = "Default.example";
    EXPECT_EQ(s.findDkim("own.example")->selector, "mail");
    EXPECT_EQ(s.findDkim("other.example")->domain, "default.example");
}

TEST(OutMailSettings, DescribesItself) {
    OutMailSettings s;
    EXPECT_THAT(s.describe(), ElementsAre("Disabled", "Queue Life (Minutes): 180", "Resend Delay (Minutes): 10",
                                          "Maximum Queue Size: 5000", "Maximum Connections: 20", "Method: Independent",
                                          "Use DNSs: Auto-detect", "Static Routes: 0", "DKIM Domains: 0"));
    s.enabled = true;
    s.route = relayTo("relay.example");
    s.useStaticRoutes = s.useDkim = false;
    EXPECT_THAT(s.describe(), ElementsAre("Enabled", "Queue Life (Minutes): 180", "Resend Delay (Minutes): 10",
                                          "Maximum Queue Size: 5000", "Maximum Connections: 20", "Method: Relay",
                                          "Relay Host: relay.example:25", "Static Routes: Disabled", "DKIM: Disabled"));
}

}  // namespace
