#include "core/catalogue/languages.h"

#include <utility>

#include "platform/ascii.h"

namespace ovx {
namespace {

struct Language {
    std::string_view code, name;
};

// clang-format off
constexpr Language languages[languageCount] = {
    {"af", "Afrikaans"},
    {"sq", "Albanian"},
    {"am", "Amharic"},
    {"ar", "Arabic"},
    {"hy", "Armenian"},
    {"as", "Assamese"},
    {"az", "Azerbaijani"},
    {"bn", "Bangla"},
    {"ba", "Bashkir"},
    {"eu", "Basque"},
    {"bho", "Bhojpuri"},
    {"brx", "Bodo"},
    {"bs", "Bosnian"},
    {"bg", "Bulgarian"},
    {"yue", "Cantonese (Traditional)"},
    {"ca", "Catalan"},
    {"hne", "Chhattisgarhi"},
    {"lzh", "Chinese (Literary)"},
    {"zh-Hans", "Chinese Simplified"},
    {"zh-Hant", "Chinese Traditional"},
    {"hr", "Croatian"},
    {"cs", "Czech"},
    {"da", "Danish"},
    {"prs", "Dari"},
    {"dv", "Divehi"},
    {"doi", "Dogri"},
    {"nl", "Dutch"},
    {"en", "English"},
    {"et", "Estonian"},
    {"fo", "Faroese"},
    {"fj", "Fijian"},
    {"fil", "Filipino"},
    {"fi", "Finnish"},
    {"fr", "French"},
    {"fr-CA", "French (Canada)"},
    {"gl", "Galician"},
    {"lug", "Ganda"},
    {"ka", "Georgian"},
    {"de", "German"},
    {"el", "Greek"},
    {"gu", "Gujarati"},
    {"ht", "Haitian Creole"},
    {"ha", "Hausa"},
    {"he", "Hebrew"},
    {"hi", "Hindi"},
    {"mww", "Hmong Daw"},
    {"hu", "Hungarian"},
    {"is", "Icelandic"},
    {"ig", "Igbo"},
    {"id", "Indonesian"},
    {"ikt", "Inuinnaqtun"},
    {"iu", "Inuktitut"},
    {"iu-Latn", "Inuktitut (Latin)"},
    {"ga", "Irish"},
    {"it", "Italian"},
    {"ja", "Japanese"},
    {"kn", "Kannada"},
    {"ks", "Kashmiri"},
    {"kk", "Kazakh"},
    {"km", "Khmer"},
    {"rw", "Kinyarwanda"},
    {"gom", "Konkani"},
    {"ko", "Korean"},
    {"ku", "Kurdish (Central)"},
    {"kmr", "Kurdish (Northern)"},
    {"ky", "Kyrgyz"},
    {"lo", "Lao"},
    {"lv", "Latvian"},
    {"ln", "Lingala"},
    {"lt", "Lithuanian"},
    {"dsb", "Lower Sorbian"},
    {"mk", "Macedonian"},
    {"mai", "Maithili"},
    {"mg", "Malagasy"},
    {"ms", "Malay"},
    {"ml", "Malayalam"},
    {"mt", "Maltese"},
    {"mni", "Manipuri"},
    {"mi", "Maori"},
    {"mr", "Marathi"},
    {"mn-Cyrl", "Mongolian (Cyrillic)"},
    {"mn-Mong", "Mongolian (Traditional)"},
    {"my", "Myanmar (Burmese)"},
    {"ne", "Nepali"},
    {"nb", "Norwegian"},
    {"nya", "Nyanja"},
    {"or", "Odia"},
    {"ps", "Pashto"},
    {"fa", "Persian"},
    {"pl", "Polish"},
    {"pt", "Portuguese (Brazil)"},
    {"pt-PT", "Portuguese (Portugal)"},
    {"pa", "Punjabi"},
    {"otq", "Querétaro Otomi"},
    {"ro", "Romanian"},
    {"run", "Rundi"},
    {"ru", "Russian"},
    {"sm", "Samoan"},
    {"sr-Cyrl", "Serbian (Cyrillic)"},
    {"sr-Latn", "Serbian (Latin)"},
    {"st", "Sesotho"},
    {"nso", "Sesotho sa Leboa"},
    {"tn", "Setswana"},
    {"sn", "Shona"},
    {"sd", "Sindhi"},
    {"si", "Sinhala"},
    {"sk", "Slovak"},
    {"sl", "Slovenian"},
    {"so", "Somali"},
    {"es", "Spanish"},
    {"sw", "Swahili"},
    {"sv", "Swedish"},
    {"ty", "Tahitian"},
    {"ta", "Tamil"},
    {"tt", "Tatar"},
    {"te", "Telugu"},
    {"th", "Thai"},
    {"bo", "Tibetan"},
    {"ti", "Tigrinya"},
    {"to", "Tongan"},
    {"tr", "Turkish"},
    {"tk", "Turkmen"},
    {"uk", "Ukrainian"},
    {"hsb", "Upper Sorbian"},
    {"ur", "Urdu"},
    {"ug", "Uyghur"},
    {"uz", "Uzbek (Latin)"},
    {"vi", "Vietnamese"},
    {"cy", "Welsh"},
    {"xh", "Xhosa"},
    {"yo", "Yoruba"},
    {"yua", "Yucatec Maya"},
    {"zu", "Zulu"},
};
// clang-format on

}  // namespace

std::string_view getLanguageCode(unsigned index) { return languages[index].code; }
std::string_view getLanguageName(unsigned index) { return languages[index].name; }

std::optional<unsigned> findLanguageCode(std::string_view code) {
    for (unsigned i = 0; i < languageCount; ++i)
        if (equalsNoCase(languages[i].code, code)) return i;
    return {};
}
std::string_view normalizeLanguageCode(std::string_view code) {
    static constexpr std::pair<std::string_view, std::string_view> renamed[] = {
        {"bs-Latn", "bs"}, {"zh-CHS", "zh-Hans"}, {"zh-CHT", "zh-Hant"}, {"en-GB", "en"},
        {"en-US", "en"},   {"de-CH", "de"},       {"no", "nb"},
    };
    for (const auto& [older, today] : renamed)
        if (code == older) return today;
    return code;
}

}  // namespace ovx
