#pragma once
#include <cstddef>
#include <string>
#include <string_view>

#include "address/string_compare.h"
#include "core/result.h"
#include "core/settings/settings_fields.h"
#include "records/filtering/missing_files.h"
namespace ovx {

// What a condition tests, by its stored code. Lists show the types in an order of their own, the display index.
// clang-format off
enum class ConditionType : unsigned {
    allEmails            = 0,
    anyAttachmentName    = 1,   // match
    smtpSender           = 2,   // match
    anySmtpRecipient     = 3,   // match
    smtpHostname         = 4,   // match
    remoteIPAddress      = 5,   // match
    reverseDnsLookup     = 6,   // match
    accountsExist        = 7,   // accountQueryWho, accountQueryExists
    emailSize            = 8,   // sizeLarger, sizeValue in KB
    containsAttachments  = 9,
    spamFlagSet          = 10,
    anyCharset           = 20,  // match
    anyHeaderLine        = 21,  // match
    anyXHeaderLine       = 22,  // match
    anyBodyTextLine      = 23,  // match
    anyMessageTextLine   = 24,  // match
    applicationResult    = 25,  // application, arguments, returnValue, hideWindow
    headerLine           = 26,  // headerField, match
    anyCustomEvent       = 27,  // match
    bayesianScore        = 28,  // sizeLarger, sizeValue in percent
    invalid              = 29,  // none chosen yet, or one that this version does not know
};
// clang-format on
void readValue(const SettingsFileIni& file, std::string_view key, ConditionType& value);
void writeValue(SettingsFileIni& file, std::string_view key, ConditionType value, const WriteOptions&);

inline constexpr unsigned conditionTypeCount = 20;  // that can be chosen
std::string_view conditionTypeName(unsigned displayIndex);
ConditionType conditionTypeFromDisplayIndex(unsigned displayIndex);

// One condition of a content filter rule. Only what belongs to its type counts; the rest is kept and stored.
// clang-format off
struct ContentFilterConditionSettings {
    enum Who : unsigned { sender, anyRecipient, allRecipients };

    ConditionType type = ConditionType::invalid;
    StringCompare match;                // its text may hold tags

    bool          sizeLarger = true;    // else smaller
    unsigned      sizeValue  = 0;

    Choice<sender, allRecipients, sender> accountQueryWho;
    bool          accountQueryExists = false;  // here, else not here

    std::string   application;          // gets "%s" in its arguments as the path of the message's file
    std::string   arguments;
    std::string   returnValue;          // the exit codes that count, as a NumberList
    bool          hideWindow = true;    // kept for those who edit it; programs have no window

    std::string   headerField;          // without its colon

    bool          isOr   = false;       // joins the condition before it; else AND
    bool          negate = false;

    bool operator==(const ContentFilterConditionSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("conditiontype",                r.type);
        StringCompare::eachField(r.match, field);
        field("sizelarger",                   r.sizeLarger);
        field("sizesize",                     r.sizeValue);
        field("accountquerywho",              r.accountQueryWho);
        field("accountqueryaccountexists",    r.accountQueryExists);
        field("applicationresultapplication", r.application);
        field("applicationresultarguments",   r.arguments);
        field("applicationresultreturnvalue", r.returnValue);
        field("applicationresulthidewindow",  r.hideWindow);
        field("headerfield",                  r.headerField);
        field("logicop",                      r.isOr);
        field("not",                          r.negate);
    }
    void readValues(const SettingsFileIni&);  // turns the types of older files into those of now

    Status validate(MissingFiles missing = MissingFiles::refused) const;
    std::string describe() const;  // a sentence for lists and logs

    unsigned getDisplayIndex() const;
    void setTypeFromDisplayIndex(unsigned index) { type = conditionTypeFromDisplayIndex(index); }
    void resetToDisplayIndex(unsigned index);  // a new condition of that type, ready to be edited
};

// With the brackets that stand before and behind it in the rule.
struct ContentFilterConditionSettingsEx {
    ContentFilterConditionSettings condition;
    unsigned openBracketCount  = 0;
    unsigned closeBracketCount = 0;

    bool operator==(const ContentFilterConditionSettingsEx&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        ContentFilterConditionSettings::eachField(r.condition, field);
        field("openBracketCount",  r.openBracketCount);
        field("closeBracketCount", r.closeBracketCount);
    }
    void readValues(const SettingsFileIni& section) { condition.readValues(section); }

    Status assignCondition(const ContentFilterConditionSettings& other);  // a valid one; the brackets stay
    void incrementOpenBrackets()  { ++openBracketCount; }
    void incrementCloseBrackets() { ++closeBracketCount; }
    void decrementOpenBrackets()  { if (openBracketCount > 0) --openBracketCount; }
    void decrementCloseBrackets() { if (closeBracketCount > 0) --closeBracketCount; }
};
// clang-format on

// A condition says something only among its neighbours, so nobody's are mixed with another's.
void setItems(std::vector<ContentFilterConditionSettingsEx>&, std::vector<ContentFilterConditionSettingsEx>) = delete;

}  // namespace ovx
