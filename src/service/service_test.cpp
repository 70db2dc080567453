#include "service/service.h"

#include <gmock/gmock.h>

#include "service/sasl.h"
#include "testing/service/test_systems.h"
#include "testing/test_folder.h"

using namespace ovx;
using ::testing::ElementsAre;

namespace {

struct Shown {
    bool initialised = true;
    std::optional<Service::Traffic> traffic = {};
    std::optional<unsigned> queued = {};
    std::optional<std::string> action = {};
    std::string_view text;
};
class ShownService : public WithSettings<Service, ServiceSettings> {
public:
    ShownService(GenSystems& systems, Shown shown)
        : WithSettings({"shown", "Show", MessageId::smtpSettingsNotLoaded, MessageId::smtpSettingsNotSaved}, systems),
          shown_(std::move(shown)) {}
    Status init() override { return {}; }
    void requestStop() override {}
    void deinit() override {}
    bool isInitialised() const override { return shown_.initialised; }
    bool hasTraffic() const override { return shown_.traffic.has_value(); }
    Traffic getTraffic() const override { return *shown_.traffic; }
    bool hasQueue() const override { return shown_.queued.has_value(); }
    unsigned queuedCount() const override { return *shown_.queued; }
    std::optional<std::string> currentActionText() const override { return shown_.action; }

private:
    Shown shown_;
};

TEST(Service, TellsItsStatus) {
    TestSystems systems;
    const Shown cases[] = {
        {.initialised = false, .traffic = {{1, 2, 3}}, .text = "Offline."},
        {.text = "Online."},
        {.traffic = {{12, 10241, 3}}, .text = "3 connections - 12 KB in and 10 MB out."},
        {.traffic = {{10239, 10752, 0}}, .text = "0 connections - 10239 KB in and 11 MB out."},
        {.traffic = {{1, 0, 2}}, .queued = 5, .text = "2 connections - 1 KB in and 0 KB out. 5 entries in queue."},
        {.queued = 5, .text = "5 entries in queue."},
        {.traffic = {{1, 0, 2}}, .action = "Compiling", .text = "Compiling"},
    };
    for (const Shown& shown : cases) EXPECT_EQ(ShownService(systems, shown).statusText(), shown.text);
}

TEST(Service, KeepsItsSettingsInAFileOfItsName) {
    TestSystems systems;
    TestFolder folder;
    ShownService service(systems, {});
    service.setBaseFolder(folder.path());
    EXPECT_FALSE(service.settingsFileExists());
    EXPECT_TRUE(service.loadSettings());
    EXPECT_THAT(service.describeSettings(), ElementsAre("Show", "****", "", "Disabled"));

    ServiceSettings on;
    on.enabled = true;
    service.applySettings(on);
    EXPECT_TRUE(service.saveSettings(true));
    EXPECT_TRUE(platform::fileExists(folder / "shown.ini"));
    ShownService again(systems, {});
    again.setBaseFolder(folder.path());
    EXPECT_TRUE(again.loadSettings());
    EXPECT_THAT(again.describeSettings(), ElementsAre("Show", "****", "", "Enabled"));
}

TEST(Sasl, ComputesThePublishedDigests) {
    EXPECT_EQ(hmacMd5Hex("Jefe", "what do ya want for nothing?"), "750C783E6AB0B503EAA86E310A5DB738");
    EXPECT_EQ(hmacMd5Hex(std::string(80, '\xAA'), "Test Using Larger Than Block-Size Key - Hash Key First"),
              "6B1AB7FE4BD7BF8F0B62E6CE61B9D0CD");
    EXPECT_EQ(hmacSha1Hex("Jefe", "what do ya want for nothing?"), "EFFCDF6AE5EB2FA2D27416D5F184DF9C259A7C79");
}

TEST(Sasl, AcceptsTheDigestOfAPasswordInAnyCaseButNeverOfAnEmptyOne) {
    const auto find = [](std::string_view used) {
        const CramResponse response{"ann", toLowerCase(hmacMd5Hex(used, "<1@x>"))};
        return findCramPassword(DigestType::md5, response, "<1@x>", {"", "first", "second"});
    };
    EXPECT_EQ(find("second"), "second");
    EXPECT_EQ(find("third"), std::nullopt);
    EXPECT_EQ(find(""), std::nullopt);
}

TEST(Sasl, SplitsAPlainResponse) {
    using namespace std::string_view_literals;
    const auto login = readPlainResponse("who\0ann\0secret"sv);
    ASSERT_TRUE(login);
    EXPECT_EQ(login->user, "ann");
    EXPECT_EQ(login->password, "secret");
    EXPECT_TRUE(readPlainResponse("\0ann\0"sv));
    for (const auto wrong : {"ann"sv, "\0ann"sv, "\0ann\0secret\0more"sv}) EXPECT_FALSE(readPlainResponse(wrong));
}

}  // namespace
