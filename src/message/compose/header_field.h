#pragma once
#include <string>
#include <string_view>
namespace ovx {

// Header fields as a message is rewritten: each is "Name: value" with its folds, without its last line end.

bool isFieldNamed(std::string_view field, std::string_view name);
std::string fieldValue(std::string_view field);  // in one line
// What to write so that the field of this name decodes to `value` without its control characters. What is plain stays
// as it is. In a field of addresses nothing but the names is encoded. Words that are encoded already are taken for what
// they say; those of a charset that is not known stay as they are.
std::string encodeHeaderValue(std::string_view fieldName, std::string value);
// A field that has become too long for a line goes on in the next one, where it has a blank.
std::string foldField(std::string_view field);

}  // namespace ovx
