#include "ldap/protocol/ldap_session.h"

#include <gmock/gmock.h>

#include "core/text/hex.h"
#include "core/text/strings.h"
#include "testing/ldap/test_ldap.h"
namespace ovx {
namespace {
using namespace ldap_request;
using ldap_request::bind;
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not;

std::vector<AddressBookEntry> cards() {
    AddressBookEntry odd = testCard("zed", "Z\xE9\x01 Müller");
    odd.description = std::string_view("cut\0off", 7);
    return {odd, testCard("Bob", "bob smith", "Jones"), testCard("ann", "Ann", "Smith")};
}

class LDAPSessionTest : public testing::Test, protected TestDirectory {
protected:
    LDAPSessionTest() : TestDirectory(cards()) {
        log.setBaseName(folder / "ldap_");
        log.setLevel(LogFile::Level::debug);
    }
    // Each reply in words: "1:49" is a response with its tag and result, an entry is its name and attributes.
    std::vector<std::string> ask(std::string_view bytes) {
        session.handleBytes(bytes);
        const std::string all = std::exchange(sent, {});
        std::vector<std::string> replies;
        std::string_view rest = all;
        for (BerElement reply; takeBerElement(rest, reply) == BerParsed::element;)
            replies.push_back(inWords(reply.children.at(1)));
        EXPECT_THAT(rest, IsEmpty());
        return replies;
    }
    static std::string inWords(const BerElement& operation) {
        const BerElement& first = operation.children.at(0);
        if (operation.tag != 4) return intToString(operation.tag) + ":" + intToString(first.readEnumerated().value());
        std::string words(first.value);
        for (const BerElement& attribute : operation.children.at(1).children) {
            words.append(" ").append(attribute.children.at(0).value);
            for (const BerElement& value : attribute.children.at(1).children) words.append("=").append(value.value);
        }
        return words;
    }
    std::string usersFoundBy(const Search& wanted) {
        std::string users;
        for (const std::string& reply : ask(search(wanted)))
            users += reply == "5:0" ? "." : reply.substr(reply.rfind('=') + 1) + " ";
        return users;
    }
    std::string logText() const { return platform::readFile(folder / "ldap_0.txt").value_or(""); }

    LDAPSession session = connect();
};

TEST_F(LDAPSessionTest, BindsByTheNameOfADatabase) {
    const auto bindWith = [](int version, std::string_view name, const std::string& authentication) {
        return message(element(0x60, number(version) + text(name) + authentication));
    };
    const std::string sasl = element(0xA3, text("PLAIN"));
    const std::pair<std::string, const char*> cases[] = {{bind("STAFF", "anything"), "1:0"},
                                                         {bindWith(2, "staff", sasl), "1:0"},
                                                         {bind("board", "sécret"), "1:0"},
                                                         {bind("board", "Sécret"), "1:49"},
                                                         {bind("nobody"), "1:49"},
                                                         {bindWith(3, "board", sasl), "1:7"},
                                                         {bindWith(3, "board", text("sécret")), "1:2"},
                                                         {bindWith(0, "staff", sasl), "1:2"},
                                                         {bindWith(128, "staff", sasl), "1:2"},
                                                         {message(element(0x60, number(3))), "1:2"}};
    for (const auto& [request, reply] : cases) {
        ask(bind("staff"));
        EXPECT_THAT(ask(request), ElementsAre(reply)) << bytesToHex(request);
        EXPECT_EQ(ask(search({})).back(), reply == std::string("1:0") ? "5:0" : "5:2");
    }
    EXPECT_EQ(punished, 1u);
    EXPECT_THAT(logText(), HasSubstr("Success: Action=[Bind Request], Details=[user=Staff]"));
    EXPECT_THAT(logText(),
                HasSubstr("Failed: Action=[Bind Request], Details=[user=board: Invalid credentials provided.]"));
    EXPECT_THAT(logText(), HasSubstr("Failed: Action=[Search Request], Details=[Protocol error.: Not logged in.]"));
    EXPECT_THAT(logText(), Not(HasSubstr("cret")));
}

TEST_F(LDAPSessionTest, FallsBackOnTheDefaultButNeverBindsToADisabledDatabase) {
    settings.useDefault = true;
    settings.defaultDatabase = "staff";
    settings.databases[0].enabled = false;
    EXPECT_THAT(ask(bind("") + bind("board", "sécret")), ElementsAre("1:0", "1:49"));
    settings.databases[1].enabled = false;
    EXPECT_THAT(ask(bind("")), ElementsAre("1:49"));
}

TEST_F(LDAPSessionTest, Filters) {
    const auto compared = [](int tag, std::string_view name, std::string_view value) {
        return element(0xA0 + tag, text(name) + text(value));
    };
    const auto parts = [](const std::string& all) { return element(0xA4, text("sn") + element(0x30, all)); };
    std::string manyFields;
    for (const char* name : {"l", "st", "o", "ou", "street", "givenName", "sn"}) manyFields += has(name);
    const std::pair<std::string, const char*> cases[] = {
        {has("OBJECTCLASS"), "ann Bob zed ."},
        {has("sn"), "ann Bob ."},
        {has("unknown"), "."},
        {element(0xA1, holds("cn", "SMITH") + holds("sn", "smith")), "ann Bob ."},
        {element(0xA1, manyFields), "ann Bob ."},
        {element(0xA0, has("sn") + element(0xA2, holds("mail", "b@ex"))), "ann ."},
        {element(0xA0), "."},
        {element(0xA2, has("l") + has("l")), "."},
        {compared(3, "sn", "smith"), "ann ."},
        {compared(3, "mail", "BOB@Example.org"), "Bob ."},
        {compared(3, "sn", "smit"), "."},
        {compared(3, "objectClass", "dcObject"), "ann Bob zed ."},
        {compared(3, "objectClass", "Person"), "ann Bob zed ."},
        {compared(3, "objectClass", "group"), "."},
        {compared(8, "sn", "smith"), "ann ."},
        {compared(5, "sn", "A"), "."},
        {compared(6, "sn", "JONES"), "Bob ."},
        {parts(element(0x80, "sm") + element(0x82, "TH")), "ann ."},
        {parts(element(0x80, "smi") + element(0x82, "ith")), "."},
        {parts(element(0x80, "sm") + element(0x82, "xyz")), "."},
        {parts(element(0x81, "o") + element(0x81, "e") + element(0x81, "S")), "Bob ."},
        {parts(element(0x81, "e") + element(0x81, "o")), "."},
        {parts(element(0x81, "m") + element(0x80, "sm")), "."},
        {parts(""), "."},
        {holds("cn", "müller"), "zed ."},
        {holds("cn", "MÜLLER"), "zed ."},
        {holds("cn", "z\\E9"), "zed ."}};
    ask(bind("staff"));
    for (const auto& [filter, users] : cases)
        for (const int limit : {0, 100})
            EXPECT_EQ(usersFoundBy({.filter = filter, .sizeLimit = limit}), users) << bytesToHex(filter);
}

TEST_F(LDAPSessionTest, SendsTheAttributesAskedFor) {
    ask(bind("staff"));
    const std::string name = R"(mail="zed@example.org", dc="Staff")";
    const auto entry = [&](std::vector<std::string> attributes, bool typesOnly = false) {
        return ask(search({.filter = holds("uid", "zed"), .attributes = attributes, .typesOnly = typesOnly})).front();
    };
    EXPECT_EQ(entry({"1.1", "*"}), name +
                                       " objectClass=inetOrgPerson=dcObject mail=zed@example.org "
                                       "displayName=Z\\E9\\01 Müller cn=Z\\E9\\01 Müller uid=zed c=US description=cut");
    EXPECT_EQ(entry({}), entry({"*"}));
    EXPECT_EQ(entry({"UID", "UID", "sn", "photo", "c", "UID"}), name + " UID=zed c=US UID=zed");
    EXPECT_EQ(entry({"cn", "1.1"}), name);
    EXPECT_EQ(entry({"cn", "mail"}, true), name + " cn mail");
}

TEST_F(LDAPSessionTest, HeedsScopeAndSizeLimit) {
    ask(bind("staff"));
    EXPECT_THAT(ask(search({.filter = has("none"), .attributes = {}, .scope = 0})),
                ElementsAre(R"(dc="Staff" objectClass=inetOrgPerson=dcObject)", "5:0"));
    EXPECT_EQ(usersFoundBy({.base = R"(MAIL="bob@example.org", dc="staff")", .scope = 0}), "Bob .");
    EXPECT_EQ(usersFoundBy({.base = "o=elsewhere", .scope = 1, .sizeLimit = 2}), "ann Bob .");
    EXPECT_EQ(usersFoundBy({.filter = element(0xA1, has("mail") + holds("cn", "bob")), .sizeLimit = 1}), "Bob .");
    EXPECT_THAT(ask(search({.scope = 3}) + search({.filter = text("cn")})), ElementsAre("5:2", "5:2"));
    for (const char* details : {"[Root Entry Search.]", "[1 of 3 records matched and sent.]", "[2 of 3 records"})
        EXPECT_THAT(logText(), HasSubstr(details));
}

TEST_F(LDAPSessionTest, AFileThatCannotBeReadToItsEndIsAnError) {
    ask(bind("staff"));
    std::string file = platform::readFile(path()).value();
    file[262] = 4;  // one record more than there are
    ASSERT_TRUE(platform::replaceFile(path(), file));
    EXPECT_EQ(usersFoundBy({}), "ann Bob zed 5:1 ");
    ASSERT_TRUE(platform::removeFile(path()));
    EXPECT_THAT(ask(search({})), ElementsAre("5:1"));
    EXPECT_THAT(logText(), HasSubstr("Details=[Internal server error. (no such file or directory)]"));
}

TEST_F(LDAPSessionTest, RefusesChangesAndGoesOn) {
    std::string requests;
    for (const int tag : {6, 8, 10, 12, 14, 16}) requests += message(element(0x40 + tag, "x"));
    EXPECT_THAT(ask(requests + message(element(0x42, "x"))), ElementsAre("7:2", "9:2", "11:2", "13:2", "15:2"));
    EXPECT_FALSE(closed);
    EXPECT_THAT(ask(message(element(0x42)) + bind("staff")), IsEmpty());
    EXPECT_TRUE(closed);
}

TEST_F(LDAPSessionTest, AnswersARequestWithItsLastByte) {
    const std::string request = bind("staff");
    EXPECT_THAT(ask(request + request.substr(0, 1)), ElementsAre("1:0"));
    for (const char c : request.substr(1, request.size() - 2)) EXPECT_THAT(ask({&c, 1}), IsEmpty());
    EXPECT_THAT(ask(request.substr(request.size() - 1)), ElementsAre("1:0"));
}

TEST_F(LDAPSessionTest, DisconnectsWhereNothingCouldFollow) {
    const auto nested = [](int levels) {  // of the whole message
        std::string filter = has("cn");
        for (int level = 3; level < levels; ++level) filter = element(0xA1, filter);
        return search({filter});
    };
    EXPECT_THAT(ask(bind("staff") + nested(64)), testing::SizeIs(5));
    const std::string endless = hexToBytes("3083100000") + std::string(102396, 'x');
    for (const std::string& request : {nested(65), message(element(0x77)), message(element(0x61)), text("x"),
                                       hexToBytes("3085"), hexToBytes("30020405"), endless}) {
        LDAPSession one = connect();
        one.handleBytes(request.substr(0, request.size() - 1));
        EXPECT_FALSE(closed);
        one.handleBytes(request.substr(request.size() - 1));
        EXPECT_TRUE(closed);
        EXPECT_EQ(sent, hexToBytes("3024020100781F0A0102040004008A16") + "1.3.6.1.4.1.1466.20036");
    }
}

}  // namespace
}  // namespace ovx
