#include "core/catalogue/countries.h"

#include <gtest/gtest.h>

#include "core/catalogue/languages.h"

namespace ovx {
namespace {

TEST(Countries, KeepTheirIndices) {
    EXPECT_EQ(findCountryCode("UK"), 223u);
    EXPECT_EQ(findCountryCode("uk"), std::nullopt);
    EXPECT_EQ(findCountryCode("gb"), 223u);
    EXPECT_EQ(findCountryCode("US"), defaultCountry);
    EXPECT_EQ(findCountryName("Great Britain (UK)"), 223u);
    EXPECT_EQ(findCountryName("GERMANY"), 81u);
    EXPECT_EQ(getCountryCode(193), "SB");
    EXPECT_EQ(getCountryName(241), "Zambia");
}

TEST(Languages, KeepTheirIndices) {
    EXPECT_EQ(findLanguageCode("ZH-HANS"), 18u);
    EXPECT_EQ(findLanguageCode("pt"), 90u);
    EXPECT_EQ(findLanguageCode("en-US"), std::nullopt);
    EXPECT_EQ(getLanguageName(132), "Zulu");
}

}  // namespace
}  // namespace ovx
