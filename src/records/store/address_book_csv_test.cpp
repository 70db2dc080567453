#include <gmock/gmock.h>

#include "records/store/address_book.h"
#include "testing/test_folder.h"
using namespace ovx;
using ::testing::ElementsAre;

namespace {

struct CsvFile : ::testing::Test {
    void open(std::string_view text) {
        csv.close();
        ASSERT_TRUE(platform::replaceFile(path, text));
        ASSERT_TRUE(csv.openRead(path));
    }
    bool match(unsigned layout) {
        buildAddressBookCsvLayout(layout, map);
        return matchAddressBookCsvHeader(layout, map, csv);
    }
    TestFolder folder;
    const std::string path = folder / "contacts.csv";
    SettingsFileCSV csv;
    CsvColumnMap map;
    AddressBook book;
};
using AddressBookCsv = CsvFile;

TEST_F(AddressBookCsv, ImportsWhatItExported) {
    AddressBookEntry entry;
    entry.commonName = "Lee, \"Ann\"";
    entry.userId = "ann";
    entry.domainComponent = "example.com";
    entry.locality = "Köln";
    entry.countryCode = "DE";
    entry.description = "two; parts";
    ASSERT_TRUE(book.addEntry(entry));
    entry.commonName = "Bea";
    entry.countryCode = "XX";  // no country: comes back as the default one
    ASSERT_TRUE(book.addEntry(entry));
    ASSERT_TRUE(book.exportCsv(path));
    ASSERT_TRUE(csv.openRead(path));
    EXPECT_TRUE(match(0));

    AddressBook read;
    auto result = read.importCsv(csv, map, false);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->imported, 2u);
    entry.countryCode = "US";
    ASSERT_TRUE(book.updateEntry("Bea", entry));
    EXPECT_EQ(read, book);
    EXPECT_FALSE(book.exportCsv(folder / "missing\\contacts.csv"));
}

TEST_F(AddressBookCsv, FindsColumnsUnderOtherTitles) {
    open("Name,E-Mail Address,Phone,Country\r\nAnn,ann@example.com,12,Great Britain (UK)\r\nBea,nowhere,,\r\n");
    EXPECT_FALSE(match(9));
    EXPECT_FALSE(map.positional);
    EXPECT_THAT(map.columns,
                ElementsAre("", "E-Mail Address", "Name", "", "", "", "", "", "", "", "Country", "Phone", ""));
    auto result = book.importCsv(csv, map, false);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->imported, 1u);
    EXPECT_THAT(result->tellRefusals(MessageStore()), ElementsAre(::testing::StartsWith("Row 3 (Bea): ")));
    ASSERT_TRUE(book.findEntry("Ann"));
    EXPECT_EQ(book.findEntry("Ann")->telephoneNumber.str(), "12");
    EXPECT_EQ(book.findEntry("Ann")->countryCode.str(), "GB");
}

TEST_F(AddressBookCsv, ImportsFilesWithoutHeaderByPosition) {
    open("Annie,ann@example.com,,Ann,Lee\r\nAnnie,second@example.com\r\n");
    EXPECT_FALSE(match(5));  // it lacks most columns
    ASSERT_TRUE(book.importCsv(csv, map, true));
    ASSERT_EQ(book.entries().size(), 2u);
    EXPECT_EQ(book.findEntry("Annie")->surname.str(), "Lee");
}

TEST_F(AddressBookCsv, TakesNobodyForATitle) {
    for (const unsigned layout : {1, 9}) {  // that of a program which writes titles, and any other
        open("Ann,ann@example.com\r\nBea,bea@example.com\r\n");
        EXPECT_FALSE(match(layout));
        EXPECT_TRUE(map.positional);
        open("Name,E-mail Address,\r\nAnn,ann@example.com,\r\n");
        EXPECT_FALSE(match(layout));
        EXPECT_FALSE(map.positional);
    }
}

TEST_F(AddressBookCsv, KeepsNamesakesAndCountsWhoIsThere) {
    AddressBookEntry old;
    old.setEmailAddress(EmailAddress("old@example.com"));
    for (const std::string name : {"Ann Lee", "Bea"}) {
        old.commonName = name;
        ASSERT_TRUE(book.addEntry(old));
    }
    const auto import = [&](bool overwrite) {
        open(
            "First Name,Last Name,E-mail Address\r\nAnn,Lee,ann@example.com\r\nAnn,Ray,ray@example.com\r\n"
            "Ann,Ray,ray2@example.com\r\nAnn,Ray,ray@example.com\r\n,,only@example.com\r\n");
        match(1);
        const auto counts = book.importCsv(csv, map, overwrite);
        std::string all = std::to_string(counts->imported) + "+" + std::to_string(counts->failed);
        for (const AddressBookEntry& entry : book.entries())
            all += ", " + entry.commonName.str() + ": " + entry.userId.str();
        return all;
    };
    EXPECT_EQ(import(false),
              "3+2, Ann Lee: old, Ann Ray: ray, Bea: old, only@example.com: only, ray2@example.com: ray2");
    EXPECT_EQ(import(true),
              "4+1, Ann Lee: ann, Ann Ray: ray, Bea: old, only@example.com: only, ray2@example.com: ray2");
}

TEST_F(AddressBookCsv, RefusesFilesThatCannotWork) {
    EXPECT_EQ(book.importCsv(csv, map, false).error(), MessageId::addressBookCsvNotOpen);
    open("");
    EXPECT_EQ(book.importCsv(csv, map, false).error(), MessageId::csvNotEnoughData);
    open("just one column\r\n");
    EXPECT_FALSE(match(9));
    EXPECT_TRUE(map.positional);
    EXPECT_EQ(book.importCsv(csv, map, false).error(), MessageId::csvMapIncomplete);
}

}  // namespace
