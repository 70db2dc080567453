#include "address/email_address.h"

#include <gtest/gtest.h>

#include "address/notice_addresses.h"

namespace ovx {
namespace {

TEST(AddressRules, JudgeAddresses) {
    const std::pair<std::string_view, bool> cases[] = {
        {"me@example.com", true},
        {"a=b~{}!@x_y", true},
        {".a..b.@.x..y.", true},
        {"me@[192.0.2.1]", true},
        {"", false},
        {"me", false},
        {"@example.com", false},
        {"me@", false},
        {"a@b@example.com", false},
        {"me@[]", false},
        {"me@[1.2.3.4", false},
        {"me@[1[2]", false},
        {"me@[::1]", false},
        {"me@a=b", false},
        {"m e@x", false},
        {"\"m e\"@x", true},
        {"\"m\"e\"@x", false},
        {"\"m;e\"@x", false},
        {"\"../m\"@x", false},
        {"\"\"@x", false},
        {"m*@x", false},
        {"m\xC3\xA9@x", false},
        {"a/b@x", false},
        {"a\\b@x", false},
        {"..@example.com", false},
        {"me@..", false},
        {".@x", false},
        {"me@.", false},
        {"me@[..]", false},
        {std::string_view("m\0@x", 4), false},
    };
    for (const auto& [address, valid] : cases) EXPECT_EQ(isValidEmailAddress(address), valid) << address;
    EXPECT_TRUE(isValidEmailAddress("*@*", "*"));
    EXPECT_FALSE(isValidMailDomain("[*]", "*"));
}

TEST(EmailAddress, ComesApartAtItsLastAtSign) {
    EmailAddress address("a@b@Example.com");
    EXPECT_EQ(address.getLocalPart(), "a@b");
    EXPECT_EQ(address.getDomain(), "Example.com");
    EXPECT_TRUE(address.hasDomain("example.COM"));
    EXPECT_EQ(EmailAddress("me@example.com..").getDomain(), "example.com");
    address.setDomain("x");
    EXPECT_EQ(address.getAddress(), "a@b@x");
    EmailAddress name("me");
    EXPECT_EQ(name.getLocalPart(), "");
    EXPECT_EQ(name.getDomain(), "");
    name.setDomain("x");
    EXPECT_EQ(name.getAddress(), "me@x");
}

TEST(EmailAddress, ComparesMailboxesWithoutLetterCase) {
    EmailAddress a("Me@Example.com"), b("me@example.COM");
    b.setPersonalName("Me");
    EXPECT_TRUE(a.isSameAddress(b));
    EXPECT_FALSE(a == b);
    const EmailAddress quoted("\"ME\"@example.com"), spaced("\"m e\"@example.com");
    EXPECT_TRUE(quoted.isSameAddress(a) && quoted.isValid());
    EXPECT_EQ(quoted.getLocalPart(), "ME");
    EXPECT_EQ(spaced.getLocalPart(), "\"m e\"");
    EXPECT_FALSE(spaced.isSameAddress(a) || EmailAddress("me").isSameAddress(EmailAddress("you")));
}

TEST(EmailAddress, CannotBreakOutOfItsHeader) {
    struct Case {
        std::string_view address, name;
        bool encode;
        std::string_view header;
    };
    const Case cases[] = {
        {"", "", true, ""},
        {"me@x", "", true, "<me@x>"},
        {"", "Me", true, "\"Me\" <>"},
        {"me@x", "Me", true, "\"Me\" <me@x>"},
        {"me@x", R"(M"e\)", false, R"("M\"e\\" <me@x>)"},
        {"me@x", "\xC3\xA9\"", true, "\"=?utf-8?B?w6lcIg==?=\" <me@x>"},
        {"me@x", "\xC3\xA9", false, "\"\xC3\xA9\" <me@x>"},
        {"<me@x>\r\nBcc: you@x\n", "M\re\nBcc: z", true, "\"MeBcc: z\" <me@xBcc: you@x>"},
    };
    for (const Case& c : cases) {
        EmailAddress address(c.address);
        address.setPersonalName(c.name);
        EXPECT_EQ(address.formatForHeader(c.encode), c.header);
    }
}

TEST(EmailAddress, KeepsItsLimitsInSettings) {
    SettingsFileIni file;
    file.setValue("address", std::string(256, 'a'));
    EmailAddress address("old");
    address.setPersonalName(std::string(101, 'n'));
    address.load(file);
    EXPECT_EQ(address.getAddress().size(), 255u);
    EXPECT_EQ(address.getPersonalName().size(), 100u);
    EXPECT_FALSE(address.loadAddress(file, "other"));

    std::vector<EmailAddress> list{EmailAddress("a@x"), address}, read{EmailAddress("gone@x")};
    writeValue(file, "addresses", list, {});
    readValue(file, "addresses", read);
    EXPECT_EQ(read, list);
}

TEST(NoticeAddresses, PutTheAdministratorInPlaceOfTheTag) {
    NoticeAddresses notice;
    const EmailAddress admin("admin@x");
    EXPECT_EQ(notice.resolve(admin), std::vector{admin});
    EXPECT_TRUE(notice.resolve(EmailAddress()).empty());
    EXPECT_FALSE(notice.add("nobody"));

    SettingsFileIni file;
    file.setValue("to", ";;me@x;####adminemail####;nobody;");
    readValue(file, "to", notice);
    EXPECT_TRUE(notice.isValid());
    EXPECT_EQ(notice.resolve(admin), (std::vector{EmailAddress("me@x"), admin}));
    writeValue(file, "to", notice, {});
    EXPECT_EQ(file.getValue("to"), "me@x;####ADMINEMAIL####");
}

}  // namespace
}  // namespace ovx
