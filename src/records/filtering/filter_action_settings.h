#pragma once
#include <concepts>
#include <string>
#include <string_view>
#include <vector>

#include "address/email_address.h"
#include "address/string_compare.h"
#include "core/result.h"
#include "core/settings/settings_fields.h"
#include "records/filtering/missing_files.h"
namespace ovx {

// What an action does, by its stored code, and what the fields of its settings mean to it. Lists show the types in an
// order of their own, the display index.
// clang-format off
enum class FilterActionType : unsigned {
    deleteEmail                   = 0,
    redirectTo                    = 1,    // addresses
    addRecipients                 = 2,    // addresses
    renameRecipients              = 3,    // match; addresses: the new recipient
    removeRecipients              = 4,    // match
    removeAllRecipients           = 5,
    addTextToFile                 = 6,    // text1: file, text2: text
    sendEmail                     = 7,    // addresses: From, then every To; the texts of a mail
    replyToEmail                  = 8,    // addresses: From; the texts of a mail
    sendEmailToRecipients         = 9,    // addresses: From; the texts of a mail
    editHeaderLine                = 10,   // text1: header field, text2: its text
    executeApplication            = 11,   // text1: program, text2: arguments, flag: hide its window
    placeInAccountDirectory       = 12,   // text1: folder of the account
    stopFiltering                 = 13,
    setSpamFlag                   = 14,
    copyAllAttachmentsToDirectory = 15,   // text1: folder
    stripAttachments              = 16,   // match: file name; flag: leave a notice
    renameAttachments             = 17,   // match: file name; text1: new name
    stripAllAttachments           = 18,   // flag: leave a notice
    sendCopyTo                    = 19,   // addresses
    addCustomEvent                = 20,   // text1: event
    addSignature                  = 21,   // text1: as plain text, text2: as HTML
    removeSpamFlag                = 22,
    removeCustomEvent             = 23,   // match
    renameSender                  = 24,   // text1: address
    convertTextContentToHtml      = 25,
    invalidAction                 = 26,   // none chosen yet
    // Of scanners alone.
    copyAllInfectedPartsToDirectory = 200,  // text1: folder
    stripAllInfectedParts           = 201,  // flag: leave a notice
};
// clang-format on
void readValue(const SettingsFileIni& file, std::string_view key, FilterActionType& value);
void writeValue(SettingsFileIni& file, std::string_view key, FilterActionType value, const WriteOptions&);

// One action. Only what belongs to its type counts; the rest is kept and stored. The texts of a mail are text1:
// subject, text2: body, text3: the file that holds the body when flag is set. Texts and addresses may hold tags.
struct FilterActionSettings {
    FilterActionType type = FilterActionType::invalidAction;
    MultiLineText text1, text2, text3;
    std::vector<EmailAddress> addresses;
    bool flag = false;
    StringCompare match;

    bool operator==(const FilterActionSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("type", r.type);
        field("text1", r.text1);
        field("text2", r.text2);
        field("text3", r.text3);
        field("addresses", r.addresses);
        field("bool", r.flag);
        StringCompare::eachField(r.match, field);
    }
    void readValues(const SettingsFileIni& section);         // brings actions of older files to today's form
    static bool isReadable(const SettingsFileIni& section);  // an older one may lack what it is about

    Status validate(MissingFiles missing = MissingFiles::refused) const;
    std::string describe() const;  // a sentence for lists and logs

    unsigned displayIndex() const;  // behind the list for a type that is not in it
    void setTypeFromDisplayIndex(unsigned index);
    void applyTypeDefaults();  // after another type was chosen in an editor
};

// An action of a content filter rule.
struct ContentFilterActionSettings : FilterActionSettings {
    bool operator==(const ContentFilterActionSettings&) const = default;
};

// An action of a virus scanner: two types more, for what the scanner found.
struct AntivirusFilterActionSettings : FilterActionSettings {
    bool operator==(const AntivirusFilterActionSettings&) const = default;

    bool isAboutInfectedParts() const {
        return type == FilterActionType::copyAllInfectedPartsToDirectory ||
               type == FilterActionType::stripAllInfectedParts;
    }
    Status validate(MissingFiles missing = MissingFiles::refused) const;
    std::string describe() const;
    unsigned displayIndex() const;
    void setTypeFromDisplayIndex(unsigned index);
    void applyTypeDefaults();
};

inline constexpr unsigned filterActionCount = 26, antivirusActionCount = 28;  // that can be chosen
std::string_view getFilterActionName(unsigned displayIndex);
std::string_view getAntivirusActionName(unsigned displayIndex);
FilterActionType filterActionTypeFromDisplayIndex(unsigned displayIndex);
FilterActionType antivirusActionTypeFromDisplayIndex(unsigned displayIndex);

template <class Action>
concept FilterActionRecord = SettingsRecord<Action> && std::derived_from<Action, FilterActionSettings>;
template <FilterActionRecord Action>
void readValue(const SettingsFileIni& file, std::string_view key, std::vector<Action>& list) {
    const SettingsFileIni* section = file.getSection(key);
    if (!section) return;
    list.clear();
    for (std::size_t i = 0; i < section->getSectionCount(); ++i)
        if (Action::isReadable(section->getSectionAt(i))) readRecord(section->getSectionAt(i), list.emplace_back());
}

}  // namespace ovx
