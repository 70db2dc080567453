#include "ldap/directory/directory_file.h"

#include <gmock/gmock.h>

#include "core/text/hex.h"
#include "core/text/strings.h"
#include "ldap/directory/ldap_search.h"
#include "testing/ldap/test_ldap.h"
namespace ovx {
namespace {
using namespace directory;

TEST(DirectoryFile, KeepsItsFormat) {
    TestFolder folder;
    LDAPCompiler compiler;
    AddressBookEntry card = testCard("B", "Bee");
    card.state = "Ohio";
    ASSERT_TRUE(compiler.addEntry(card) && compiler.addEntry(testCard("a", "Ay")) && compiler.finish(folder / "x"));

    const std::string file = platform::readFile(folder / "x").value();
    const auto at = [&](std::size_t position, std::size_t size) { return bytesToHex(file.substr(position, size)); };
    EXPECT_EQ(at(0, 3), "010000");
    EXPECT_EQ(at(258, 8), "0E00000002000000");
    EXPECT_EQ(at(1290, 8), "8218000015000000");             // the first section: 21 bytes at 6274
    EXPECT_EQ(at(1290 + 9 * 264 + 4, 4), "14000000");       // that of the states
    EXPECT_EQ(at(1290 + 14 * 264, 8), "8719000041000000");  // the records: 65 bytes at 6535
    EXPECT_EQ(at(6274, 21), "0200000087190000" + bytesToHex("Ay") + "03000000A5190000" + bytesToHex("Bee"));
    EXPECT_EQ(at(6535, 100),
              "024179"
              "0161"
              "0B" +
                  bytesToHex("example.org") +
                  "0000000000000000"
                  "025553"
                  "0000" +
                  "03426565"
                  "0142"
                  "0B" +
                  bytesToHex("example.org") +
                  "000000000000"
                  "044F68696F"
                  "00"
                  "025553"
                  "0000");
    EXPECT_TRUE(LDAPCompiler().finish(folder / "x"));
    EXPECT_EQ(platform::getFileSize(folder / "x"), 6274u);
}

TEST(DirectoryFile, TakesOneCardForEachAddress) {
    LDAPCompiler compiler;
    AddressBookEntry noDomain = testCard("ann", "Ann");
    noDomain.domainComponent = "";
    EXPECT_TRUE(compiler.addEntry(testCard("ann", "Ann")));
    EXPECT_EQ(compiler.addEntry(testCard("ANN", "Other")).error(), MessageId::recordEmailAlreadyExists);
    EXPECT_EQ(compiler.addEntry(noDomain).error(), MessageId::invalidRecord);
    EXPECT_EQ(compiler.addEntry(testCard("bob", "Bob", "two\nlines")).error(), MessageId::invalidContactSurname);
    EXPECT_EQ(std::pair(compiler.entryCount(), compiler.conflictCount()), std::pair(1ul, 1ul));
}

TEST(DirectoryFile, StaysAsItWasWhenTheNextCannotBeWritten) {
    const TestDirectory old({testCard("ann", "Ann")});
    const auto before = platform::readFile(old.path());
    LDAPCompiler compiler(headerSize + 200);
    for (const char* user : {"bob", "cay"}) (void)compiler.addEntry(testCard(user, user));
    EXPECT_EQ(compiler.finish(old.path()).error(), MessageId::accessFailed);
    EXPECT_EQ(LDAPCompiler().finish(old.folder / "none\\x").cause(), "no such file or directory");
    EXPECT_EQ(platform::readFile(old.path()), before);
}

TEST(DirectoryFile, IsReadWholeByWhoeverOpenedItBeforeItWasReplaced) {
    constexpr unsigned count = 5000;  // many blocks
    std::vector<AddressBookEntry> cards;
    for (unsigned i = count; i-- > 0;) cards.push_back(testCard(uintToString(i, 4), "x", std::string(i % 256, 's')));
    for (const Fields wanted : {Fields().set(userId), Fields().set()}) {
        const TestDirectory directory(cards);
        LDAPSearch reader;
        ASSERT_TRUE(reader.open(directory.path(), wanted) && LDAPCompiler().finish(directory.path()));
        unsigned i = 0;
        for (; reader.next(); ++i) {
            ASSERT_EQ(reader.record()[userId], uintToString(i, 4));
            if (i % 1000 > 500) continue;  // some leaps, some steps
            ASSERT_TRUE(reader.loadRecord());
            ASSERT_EQ(reader.record()[surname], std::string(i % 256, 's'));
        }
        EXPECT_EQ(i, count);
        EXPECT_FALSE(reader.failure());
    }
}

TEST(DirectoryFile, IsNotBelieved) {
    const TestDirectory directory({testCard("ann", "Ann")});
    const std::string whole = platform::readFile(directory.path()).value();
    const auto with = [&](std::size_t position, char byte) { return std::string(whole).replace(position, 1, 1, byte); };
    for (const std::string& damaged :
         {whole.substr(0, 100), whole.substr(0, whole.size() - 1), with(0, 2), with(265, 1), with(1293, 1),
          with(6274, 100), with(6274 + 7, 1), with(whole.size() - 1, 1)}) {
        ASSERT_TRUE(platform::replaceFile(directory.path(), damaged));
        LDAPSearch reader;
        if (!reader.open(directory.path(), Fields().set(commonName))) continue;
        while (reader.next() && reader.loadRecord()) continue;
        EXPECT_TRUE(reader.failure());
    }
}

}  // namespace
}  // namespace ovx
