#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "address/email_address.h"
#include "core/result.h"
#include "core/settings/settings_fields.h"
namespace ovx {

// A condition on a text, as filters and the mail converter use it: how to compare, with what, and whether letter case
// counts. An owner stores it among its own fields with `StringCompare::eachField(owner.match, field)`.
struct StringCompare {
    enum Type : unsigned { equals, contains, startsWith, endsWith, doesNotContain };

    Choice<equals, doesNotContain, contains> type;
    MultiLineText text;
    bool caseSensitive = false;
    bool useStringList = false;  // the text holds alternatives: a line each, or separated by ";" when it is one line

    bool operator==(const StringCompare&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("stringtype", r.type);
        field("stringstring", r.text);
        field("stringcasesensitive", r.caseSensitive);
        field("usestringlist", r.useStringList);
    }

    void setText(std::string_view newText) { text.text = newText; }
    const std::string& getText() const { return text.text; }
    std::vector<std::string> getAlternatives() const;  // one when it is no list
    void setAlternatives(const std::vector<std::string>& texts);

    // With alternatives one that holds is enough. "Does not contain" holds for a list when one of them is missing.
    bool matches(std::string_view value) const;
    bool matchesAddress(const EmailAddress& address) const;  // in its header form, name included

    std::string describe() const;  // ends with "abc" (case sensitive).
    static std::string_view typeName(unsigned type);
    Status validate() const;

    // For an edit box: one alternative a line, whatever signs it has. Several lines make a list, one a plain text.
    std::string getEditText() const;
    void setEditText(std::string_view lines);
};

}  // namespace ovx
