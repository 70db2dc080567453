#include "records/webmail/web_mail_settings.h"

#include <gmock/gmock.h>

#include <functional>

#include "core/settings/edited_record.h"
#include "testing/test_folder.h"
#include "testing/test_records.h"

using namespace ovx;
using ::testing::ElementsAre;

namespace {

TEST(WebMailSettings, ReadingDropsWhatIsOfNoUse) {
    TestFolder folder;
    WebMailSettings written;
    written.defaultTemplateDir = "pages/blue";
    written.defaultLanguage = "zh-CHT";
    written.domainTemplates = {{"z.example", folder.path()},
                               {"gone.example", folder / "none"},
                               {"no domain", folder.path()},
                               {"hidden.example", folder / "hidden\\"},
                               {"A.example", folder.path()}};
    written.signupDomains = {{"b.example", true, "mail.example"}, {"b.example", true, ""}, {"a.example", false, ""}};
    const UnreachableFolder hidden(folder / "hidden");

    const auto read = recordFrom<WebMailSettings>(textOf(written));
    EXPECT_EQ(read.defaultLanguage, "zh-Hant");
    EXPECT_EQ(read.getTemplateDirForHost("a.EXAMPLE"), folder.path());
    EXPECT_EQ(read.getTemplateDirForHost("hidden.example"), folder / "hidden\\");
    EXPECT_EQ(read.getTemplateDirForHost("gone.example"), "pages\\blue\\");
    EXPECT_EQ(read.domainTemplates.size(), 3u);
    EXPECT_THAT(read.getVisibleSignupDomains("other.example"), ElementsAre("a.example"));
    EXPECT_THAT(read.getVisibleSignupDomains("MAIL.example"), ElementsAre("a.example", "b.example"));
    EXPECT_EQ(recordFrom<WebMailSettings>(textOf(read)), read);
}

TEST(WebMailSettings, AFullListStillReplaces) {
    WebMailSettings settings;
    for (int i = 0; i < 1000; ++i) ASSERT_TRUE(*settings.storeSignupDomain({"d" + std::to_string(i), false, ""}));
    EXPECT_FALSE(*settings.storeSignupDomain({"d7", true, "www.example"}));
    EXPECT_TRUE(*settings.storeSignupDomain({"D7", false, ""}));
    EXPECT_EQ(settings.storeSignupDomain({"d7", true, ""}).error(), MessageId::invalidVisibleToDomain);
    EXPECT_EQ(settings.signupDomains.size(), 1000u);
}

TEST(WebMailSettings, ListsStayInOrderWhenTwoAddToThem) {
    WebMailSettings now;
    now.domainTemplates = {{"a.example", "a\\"}};
    now.signupDomains = {{"a.example", true, "mail.example"}};
    EditedRecord<WebMailSettings> edited(now);
    edited.made.domainTemplates.push_back({"b.example", "b\\"});
    edited.made.signupDomains.push_back({"a.example", true, "www.example"});
    now.domainTemplates.push_back({"c.example", "c\\"});
    now.signupDomains.push_back({"c.example", false, ""});
    edited.putInto(now);
    for (const char* name : {"a", "b", "c"})
        EXPECT_EQ(now.getTemplateDirForHost(std::string(name) + ".example"), std::string(name) + "\\");
    EXPECT_EQ(recordFrom<WebMailSettings>(textOf(now)).signupDomains, now.signupDomains);
    EXPECT_EQ(now.signupDomains.size(), 3u);
}

TEST(WebMailSettings, SignUpRulesHoldOnlyWhileVisitorsMaySignUp) {
    TestFolder folder;
    WebMailSettings valid;
    valid.enabled = valid.enableAutoSignups = true;
    valid.setDefaultTemplateDir(folder.path());
    valid.signupDomains = {{"example.org", false, ""}};
    ASSERT_TRUE(valid.validate());

    struct Case {
        std::function<void(WebMailSettings&)> change;
        int error;
        bool ofSignups;
    };
    const Case cases[] = {
        {[](auto& s) { s.ports.clear(); }, 116, false},
        {[](auto& s) { s.maxSessions = 0; }, 473, false},
        {[](auto& s) { s.junkButtonToDir = ""; }, 479, false},
        {[](auto& s) { s.defaultTemplateDir += "none\\"; }, 465, false},
        {[](auto& s) {
             s.domainTemplates.push_back({"example.org", ""});
         },
         466, false},
        {[](auto& s) { s.useCloneUser = true; }, 477, true},
        {[](auto& s) { s.maxSignupsPerDayPerIP = 0; }, 476, true},
        {[](auto& s) { s.signupDomains.clear(); }, 482, true},
    };
    for (const Case& c : cases) {
        WebMailSettings settings = valid;
        c.change(settings);
        ASSERT_FALSE(settings.validate()) << c.error;
        EXPECT_EQ(int(settings.validate().error()), c.error);
        settings.enableAutoSignups = false;
        EXPECT_EQ(bool(settings.validate()), c.ofSignups) << c.error;
        settings.enabled = false;
        EXPECT_TRUE(settings.validate());
    }
}

}  // namespace
