#include "records/service/service_settings_listening.h"

#include <gmock/gmock.h>

#include "core/settings/settings_store.h"

using namespace ovx;
using ::testing::Contains;

namespace {

struct Pop3Like : ServiceSettingsListening {
    Pop3Like() : ServiceSettingsListening({.index = 1, .ports = "110", .sslPorts = "995"}) {}
    bool operator==(const Pop3Like&) const = default;
    Status validate() const { return firstFault(*this); }
};

TEST(ServiceSettingsListening, ReadsBothFormsOfThePortsAndDropsNonsense) {
    SettingsFileIni file(true);
    file.setValue("port", "2525");
    file.setValue("maxconnections", "abc");
    file.setValue("bindmethod", "7");
    auto s = SettingsStoreIni<Pop3Like>::read(file);
    EXPECT_EQ(s.ports.join(), "2525");
    EXPECT_EQ(s.sslPorts.join(), "995");
    EXPECT_EQ(s.maxConnections, 200u);
    EXPECT_EQ(s.bindMethod.value, 0u);
    file.setValue("ports", "110;111");
    EXPECT_EQ(SettingsStoreIni<Pop3Like>::read(file).ports.join(), "110;111");
}

TEST(ServiceSettingsListening, NamesTheFirstFaultInTheServicesOwnText) {
    const std::pair<MessageId, void (*)(Pop3Like&)> cases[] = {
        {MessageId::invalidPop3Port, [](auto& s) { s.ports = ExtensionList("110;0"); }},
        {MessageId::invalidPop3Port, [](auto& s) { s.ports = ExtensionList("110,111"); }},
        {MessageId::invalidPop3Port, [](auto& s) { s.ports.clear(); }},
        {MessageId::pop3MaxConnectionsIsZero, [](auto& s) { s.maxConnections = 0; }},
        {MessageId::invalidPop3Timeout, [](auto& s) { s.idleTimeout = 4; }},
        {MessageId::invalidPop3BindIP, [](auto& s) { s.bindMethod.value = s.ownAddresses; }},
        {MessageId::invalidPop3SSLCertificate, [](auto& s) { s.useSSLExplicit = true; }},
        {MessageId::illegalCharactersInPop3BindIP, [](auto& s) { s.bindIPs.add("10.0.0.1/8"); }},
    };
    for (const auto& [error, spoil] : cases) {
        Pop3Like s;
        s.enabled = true;
        s.bindIPs.clear();
        EXPECT_TRUE(s.validate());
        spoil(s);
        const Status status = s.validate();
        ASSERT_FALSE(status) << int(error);
        EXPECT_EQ(status.error(), error);
        s.enabled = false;
        EXPECT_TRUE(s.validate());
    }
}

TEST(ServiceSettingsListening, DescribesItself) {
    Pop3Like s;
    s.enabled = s.useBlockedIPs = true;
    EXPECT_THAT(s.describe(), Contains("Listen on IP: Same as General"));
    EXPECT_THAT(s.describe(), Contains("IP Restrictions: None"));
    s.blockedIPs.loadFromText("10.0.0.1");
    EXPECT_THAT(s.describe(), Contains("IP Restrictions: Enabled"));
}

}  // namespace
