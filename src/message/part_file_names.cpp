#include "message/part_file_names.h"

#include <algorithm>

#include "core/text/charsets.h"
#include "core/text/strings.h"
#include "message/mail_reader.h"
#include "message/mime/encoded_words.h"
#include "platform/random.h"

// What the parts of a message are called when they become files.
namespace ovx {
namespace {

struct TypeExtension {
    std::string_view type, subtype, extension;  // without a subtype: any other
};
// clang-format off
constexpr TypeExtension typeExtensions[] = {
    {"text",        "html",                       "html"},
    {"text",        "sgml",                       "sgml"},
    {"text",        "css",                        "css"},
    {"text",        "xml",                        "xml"},
    {"text",        "xml-external-parsed-entity", "xml"},
    {"text",        "rtf",                        "rtf"},
    {"text",        "calendar",                   "ics"},
    {"text",        "vcard",                      "vcf"},
    {"text",        "x-vcard",                    "vcf"},
    {"text",        "csv",                        "csv"},
    {"text",        "",                           "txt"},
    {"application", "rtf",                        "rtf"},
    {"application", "pdf",                        "pdf"},
    {"application", "zip",                        "zip"},
    {"application", "msword",                     "doc"},
    {"application", "sgml",                       "sgml"},
    {"application", "sgml-open-catalog",          "sgml"},
    {"application", "xml",                        "xml"},
    {"application", "xml-external-parsed-entity", "xml"},
    {"application", "xml-dtd",                    "xml"},
    {"image",       "jpeg",                       "jpg"},
    {"image",       "gif",                        "gif"},
    {"image",       "png",                        "png"},
    {"image",       "tiff",                       "tiff"},
    {"image",       "cgm",                        "cgm"},
    {"image",       "bmp",                        "bmp"},
    {"image",       "webp",                       "webp"},
    {"image",       "svg+xml",                    "svg"},
    {"audio",       "wav",                        "wav"},
    {"audio",       "mpeg",                       "mp3"},
    {"video",       "mpeg",                       "mpg"},
    {"video",       "quicktime",                  "mov"},
};
// clang-format on

std::string_view extensionFor(const MailHeader& header) {
    for (const auto& known : typeExtensions)
        if (header.isType(known.type) &&
            (known.subtype.empty() || equalsNoCase(header.getMediaSubtype(), known.subtype)))
            return known.extension;
    return "dat";
}

// "2_1_04711042": different at each call.
std::string makeStem(const MailPart& part) {
    std::string stem = part.id;
    replaceChar(stem, '.', '_');
    return stem + "_" + uintToString(platform::randomBelow(10000000), 8);
}
std::string makeName(const MailPart& part) { return makeStem(part).append(".").append(extensionFor(part.header)); }

// Some systems leave them out when they open the file.
std::string withoutDotsAndBlanksAtEnd(std::string name) {
    name.resize(name.find_last_not_of(". ") + 1);
    return name;
}

// The name that a sender gave, without what a file system could take amiss. When nothing but dots or an extension is
// left of it, the rest is made up.
std::string cleanName(const MailPart& part, std::string given) {
    (void)decodeEncodedWords(given);
    std::string name = toReadableFileName(given);
    std::erase_if(name, [](char c) { return (c & 0x80) == 0 && !isMadeOf({&c, 1}, " !$^()+={}~][',@_-.`"); });
    name = withoutDotsAndBlanksAtEnd(std::move(name));
    if (name.empty()) return makeName(part);
    const bool lostStem = name.starts_with('.') && !given.starts_with('.');
    return lostStem ? makeStem(part) + name : name;
}

// In the order in which they count; the first is the part's name. As for mail programs, the extended form of a
// parameter comes before the plain one.
std::vector<std::string> givenNames(const MailHeader& header) {
    std::vector<std::string> names;
    const auto add = [&](const std::vector<HeaderParameter>& parameters, std::string_view name) {
        if (auto extended = findExtendedParameter(parameters, name)) names.push_back(std::move(*extended));
        for (const HeaderParameter& parameter : parameters)
            if (equalsNoCase(parameter.name, name)) names.push_back(parameter.value);
    };
    add(header.getDispositionParameters(), "filename");
    add(header.getContentTypeParameters(), "name");
    add(header.getContentTypeParameters(), "filename");
    add(header.getDispositionParameters(), "name");
    // What is said again, since some programs go by that.
    for (const auto* fields : {&header.getDispositions(), &header.getContentTypes()})
        fields->forEach([&](const ContentValue& value) {
            for (const std::string_view name : {"filename", "name"}) {
                add(value.repeats, name);
                if (&value != &fields->first()) add(value.parameters, name);
            }
        });
    return names;
}

bool getsMadeUpName(const MailPart& part, PartNames names) {
    if (names == PartNames::given) return false;
    if (names == PartNames::all) return true;
    if (part.message || part.header.isType("multipart") || part.header.isType("message")) return false;
    return names == PartNames::attachmentsAndTexts || part.kind == MailPart::Kind::other;
}

}  // namespace

std::string toReadableFileName(std::string name) {
    (void)decodeEncodedWords(name);
    ensureUtf8(name);
    name = controlCharactersToBlanks(name);
    std::erase_if(name, [](char c) { return std::string_view("\\/:*?\"<>|").find(c) != std::string_view::npos; });
    // U+202A to U+202E and U+2066 to U+2069, which can make "fdp.exe" look like "exe.pdf".
    for (const char last : std::string_view("\xAA\xAB\xAC\xAD\xAE"))
        replaceAll(name, std::string("\xE2\x80") + last, "");
    for (const char last : std::string_view("\xA6\xA7\xA8\xA9")) replaceAll(name, std::string("\xE2\x81") + last, "");
    return withoutDotsAndBlanksAtEnd(std::move(name));
}

std::optional<std::string> findReadableFileName(const MailHeader& header) {
    const auto given = givenNames(header);
    if (given.empty()) return {};
    std::string name = toReadableFileName(given.front());
    if (name.empty()) return {};
    return name;
}

std::vector<std::string> MailReader::collectPartFileNames(int part, PartNames names) const {
    std::vector<std::string> out;
    for (std::string& given : givenNames(getPartHeader(part))) {
        (void)decodeEncodedWords(given);
        out.push_back(cleanName(parts_[part], given));
        if (trimRight(given).ends_with('.')) out.push_back(out.back() + ".");
        const auto controls = std::ranges::remove_if(given, [](unsigned char c) { return c < 32 || c == 127; });
        if (controls.empty()) continue;
        given.erase(controls.begin(), given.end());  // as some programs do
        out.push_back(cleanName(parts_[part], given));
    }
    if (out.empty() && getsMadeUpName(parts_[part], names)) out.push_back(makeName(parts_[part]));
    return out;
}
std::optional<std::string> MailReader::getPartFileName(int part, PartNames names) const {
    const auto given = givenNames(getPartHeader(part));
    if (!given.empty()) return cleanName(parts_[part], given.front());
    if (getsMadeUpName(parts_[part], names)) return makeName(parts_[part]);
    return {};
}
bool MailReader::partHasFileName(int part, PartNames names) const {
    return !givenNames(getPartHeader(part)).empty() || getsMadeUpName(parts_[part], names);
}
bool MailReader::hasAttachments(PartNames names, bool countNestedMessages) const {
    for (int i = 0; i < partCount_; ++i)
        if (partHasFileName(i, names) || (countNestedMessages && isPartNestedMessage(i))) return true;
    return false;
}

}  // namespace ovx
