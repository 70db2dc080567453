#include <gtest/gtest.h>

#include "core/settings/password.h"
#include "core/text/base64.h"
#include "core/text/charsets.h"
namespace ovx {
namespace {

std::string allBytes() {
    std::string bytes;
    for (int i = 0; i < 256; ++i) bytes += char(i);
    return bytes;
}

TEST(Base64, EncodesAndDecodes) {
    const std::pair<std::string, std::string> pairs[] = {
        {"", ""}, {"a", "YQ=="}, {"ab", "YWI="}, {"abc", "YWJj"}, {"\xFB\xFF\xBF", "+/+/"}};
    for (const auto& [plain, encoded] : pairs) {
        EXPECT_EQ(base64Encode(plain), encoded);
        EXPECT_EQ(base64DecodeBytes(encoded), plain);
    }
    EXPECT_EQ(base64DecodeBytes(base64Encode(allBytes())), allBytes());
    EXPECT_EQ(base64DecodeBytes("YWJjY"), std::nullopt);
    EXPECT_EQ(base64DecodeBytes("====YWJj"), "abc");
    EXPECT_EQ(base64DecodeText("AGEA"), "#a#");
}

TEST(Base64, DecodesAStreamInAnyPieces) {
    const std::string text = "YW\r\nJ jY\tWJj====YWI=YWJj";
    for (std::size_t size = 1; size <= text.size(); ++size) {
        Base64Decoder decoder;
        std::string out;
        for (std::size_t i = 0; i < text.size(); i += size) decoder.decodeChunk(text.substr(i, size), out);
        EXPECT_EQ(out, "abcabcababc");
    }
}

TEST(Charsets, KnowsTheirNames) {
    const std::pair<std::string_view, unsigned> names[] = {
        {" \"ISO-8859-1\" ", 28591},
        {"Windows-1252", 1252},
        {"cp437", 437},
        {"iso-8859-16", 28606},
        {"iso-8859-17", 0},
        {"iso8859-2", 28592},
        {"eucgb2312_cn", 936},
        {"UTF8", 65001},
        {"ks_c_5601-1987", 949},
        {"latin9", 28605},
        {"cpx", 0},
        {"", 0},
        {"tis-620", 874},
        {"gb18030", 54936},
        {"Windows-31J", 932},
    };
    for (const auto& [name, codePage] : names) EXPECT_EQ(charsetToCodePage(name), codePage) << name;
}

TEST(Charsets, ConvertsOnlyWhatNeedsIt) {
    std::string text = "caf\xE9 \x80";
    EXPECT_FALSE(convertCharsetToUtf8(text, "utf-8"));
    EXPECT_FALSE(convertCharsetToUtf8(text, "unheard-of"));
    EXPECT_TRUE(ensureUtf8(text));
    EXPECT_EQ(text, "caf\xC3\xA9 \xE2\x82\xAC");
    EXPECT_FALSE(ensureUtf8(text));
    text = "\xCF\xD2\xC9";
    EXPECT_TRUE(convertCharsetToUtf8(text, "KOI8-R"));
    EXPECT_EQ(text, "\xD0\xBE\xD1\x80\xD0\xB8");
    text =
        "\x84"
        "5 \x80\x93";
    EXPECT_TRUE(convertCharsetToUtf8(text, "ISO-8859-1"));
    EXPECT_EQ(text, "„5 €“");
}

TEST(Charsets, OneBrokenByteChangesNothingElse) {
    const std::tuple<std::string, std::string_view, std::string_view> cases[] = {
        {"Gr\xC3\xBC\xC3\x9F"
         "e \xC3",
         "utf-8", "Grüße \uFFFD"},
        {"\xE2\x82 \xE2\x82\xAC", "", "\uFFFD €"},
        {"\xC3\xBC\xFF", "unheard-of", "ü\uFFFD"},
        {"Gr\xFC\xDF"
         "e \x84MEN\xDC\x93",
         "utf-8", "Grüße „MENÜ“"},  // which it is not
        {"\x1B$BF|K\\\x1B(B", "ISO-2022-JP", "日本"},
    };
    for (auto [text, charset, expected] : cases) {
        makeUtf8(text, charset);
        EXPECT_EQ(text, expected);
    }
}

TEST(Charsets, TellsValidUtf8) {
    for (const std::string_view good :
         {"", "plain ascii text", "\xC3\xA9", "\xE2\x82\xAC", "\xF4\x8F\xBF\xBF", "\xED\x9F\xBF"})
        EXPECT_TRUE(isValidUtf8(good)) << good;
    // Cut, overlong, a surrogate, beyond the last character, a stray byte behind eight good ones.
    for (const std::string_view bad : {"\xC3", "\xC0\xAF", "\xE0\x9F\xBF", "\xED\xA0\x80", "\xF4\x90\x80\x80",
                                       "\xF5\x80\x80\x80", "12345678\x80", "\xE2\x82"})
        EXPECT_FALSE(isValidUtf8(bad)) << bad;
}

// Files of all installations depend on this form.
TEST(Password, StoredFormNeverChanges) {
    EXPECT_EQ(encodePassword("secret"), "[[ovx]]zsfM4tzy");
    EXPECT_EQ(decodePassword("[[ovx]]zsfM4tzy"), "secret");
    EXPECT_EQ(encodePassword(""), "");
}

TEST(Password, ReadsEveryStoredForm) {
    EXPECT_EQ(decodePassword(encodePassword(allBytes())), allBytes());
    for (const std::string_view asItIs : {"", "plain", "[[OVX]]YWJj", "[[ovx]]damaged"})
        EXPECT_EQ(decodePassword(asItIs), asItIs);
    EXPECT_EQ(decodePassword("[[ovx]]"), "");
}

}  // namespace
}  // namespace ovx
