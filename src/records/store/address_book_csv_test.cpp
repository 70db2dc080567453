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
    EXPECT_EQ(result->failed, 1u);
    ASSERT_TRUE(book.findEntry("Ann"));
    EXPECT_EQ(book.findEntry("Ann")->telephoneNumber.str(), "12");
    EXPECT_EQ(book.findEntry("Ann")->countryCode.str(), "GB");
}

TEST_F(AddressBookCsv, ImportsFilesWithoutHeaderByPosition) {
    open("Annie,ann@example.com,,Ann,Lee\r\nAnnie,second@example.com\r\n");
    EXPECT_FALSE(match(5));  // it lacks most columns
    ASSERT_TRUE(book.importCsv(csv, map, true));
    ASSERT_EQ(book.entries().size(), 1u);
    EXPECT_EQ(book.entries()[0].getEmailAddress(), EmailAddress("second@example.com"));

    open("Annie,ann@example.com,,Ann,Lee\r\nAnnie,second@example.com\r\n");
    auto again = book.importCsv(csv, map, false);
    ASSERT_TRUE(again);
    EXPECT_EQ(again->failed, 2u);
}

TEST_F(AddressBookCsv, RefusesFilesThatCannotWork) {
    EXPECT_EQ(book.importCsv(csv, map, false).error(), MessageId::addressBookCsvNotOpen);
    open("");
    EXPECT_EQ(book.importCsv(csv, map, false).error(), MessageId::csvNotEnoughData);
    open("just one column\r\n");
    EXPECT_TRUE(match(9));  // an empty map has nothing to lose
    EXPECT_TRUE(map.positional);
    EXPECT_EQ(book.importCsv(csv, map, false).error(), MessageId::csvMapIncomplete);
}

}  // namespace
