#pragma once
#include <concepts>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "core/settings/password.h"
#include "core/settings/settings_file.h"
#include "core/text/cut_text.h"
#include "core/text/extension_list.h"
#include "core/time/date_time.h"

// How the fields of a settings record go to and from a file. A record says once what it stores:
//
//     template <class Record, class Field>
//     static void eachField(Record& r, Field&& field) {
//         ServiceSettings::eachField(r, field);               // a base's fields come first
//         field("ports", r.ports, "port");                    // "port" is an older key: read, never written
//         ...
//     }
//
// A kind of value is a pair of functions `readValue` and `writeValue` that stand beside its type.
namespace ovx {

struct WriteOptions {
    bool encryptPasswords = true;
};

// A text that may hold line ends; its file has them escaped.
struct MultiLineText {
    std::string text;
    bool operator==(const MultiLineText&) const = default;
};

// Reading never fails: a missing key leaves the value alone, and so does a text that is none where a number must stand.
void readValue(const SettingsFileIni& file, std::string_view key, bool& value);
void readValue(const SettingsFileIni& file, std::string_view key, int& value);
void readValue(const SettingsFileIni& file, std::string_view key, unsigned& value);
void readValue(const SettingsFileIni& file, std::string_view key, std::string& value);
void readValue(const SettingsFileIni& file, std::string_view key, std::int64_t& value);
void readValue(const SettingsFileIni& file, std::string_view key, MultiLineText& value);
void readValue(const SettingsFileIni& file, std::string_view key, DateTime& value);  // 14 digits
void readValue(const SettingsFileIni& file, std::string_view key, ExtensionList& value);
void readValue(const SettingsFileIni& file, std::string_view key, Password& value);
// A list of texts is a section of values "-".
void readValue(const SettingsFileIni& file, std::string_view key, std::vector<std::string>& list);

void writeValue(SettingsFileIni& file, std::string_view key, bool value, const WriteOptions&);
void writeValue(SettingsFileIni& file, std::string_view key, int value, const WriteOptions&);
void writeValue(SettingsFileIni& file, std::string_view key, unsigned value, const WriteOptions&);
void writeValue(SettingsFileIni& file, std::string_view key, const std::string& value, const WriteOptions&);
void writeValue(SettingsFileIni& file, std::string_view key, std::int64_t value, const WriteOptions&);
void writeValue(SettingsFileIni& file, std::string_view key, const MultiLineText& value, const WriteOptions&);
void writeValue(SettingsFileIni& file, std::string_view key, const DateTime& value, const WriteOptions&);
void writeValue(SettingsFileIni& file, std::string_view key, const ExtensionList& value, const WriteOptions&);
void writeValue(SettingsFileIni& file, std::string_view key, const Password& value, const WriteOptions&);
void writeValue(SettingsFileIni& file, std::string_view key, const GuardedPassword& value, const WriteOptions&);
void writeValue(SettingsFileIni& file, std::string_view key, const std::vector<std::string>& list, const WriteOptions&);

template <std::size_t Most>
void readValue(const SettingsFileIni& file, std::string_view key, CutText<Most>& value) {
    if (const auto text = file.getValue(key)) value = *text;
}
template <std::size_t Most>
void writeValue(SettingsFileIni& file, std::string_view key, const CutText<Most>& value, const WriteOptions&) {
    file.setValue(key, value.str());
}

// A text that may hold line ends and is cut all the same.
template <std::size_t Most>
class CutLines : public CutText<Most> {
public:
    using CutText<Most>::CutText;
    bool operator==(const CutLines&) const = default;
};
template <std::size_t Most>
void readValue(const SettingsFileIni& file, std::string_view key, CutLines<Most>& value) {
    if (const auto text = file.getMultiLineValue(key)) value = *text;
}
template <std::size_t Most>
void writeValue(SettingsFileIni& file, std::string_view key, const CutLines<Most>& value, const WriteOptions&) {
    file.setMultiLineValue(key, value.str());
}

// A number with a few meanings: what a file says beyond them is ignored.
template <unsigned First, unsigned Last, unsigned Default>
struct Choice {
    unsigned value = Default;
    bool operator==(const Choice&) const = default;
};
template <unsigned First, unsigned Last, unsigned Default>
void readValue(const SettingsFileIni& file, std::string_view key, Choice<First, Last, Default>& value) {
    unsigned stored = Last + 1;
    readValue(file, key, stored);
    if (stored >= First && stored <= Last) value.value = stored;
}
template <unsigned First, unsigned Last, unsigned Default>
void writeValue(SettingsFileIni& file, std::string_view key, const Choice<First, Last, Default>& value,
                const WriteOptions& o) {
    writeValue(file, key, value.value, o);
}

template <class Record>
concept SettingsRecord = requires(Record& r) {
    Record::eachField(r, [](auto&&...) {});
};

// A number, or yes or no, or one of a few meanings.
template <class Value>
concept NumberField = std::is_arithmetic_v<Value> || std::is_enum_v<Value> || requires(Value v) {
    v.value = 1u;
};
// Whether a file has the key of a number and says nothing there.
template <NumberField Value>
bool isLeftOpen(const SettingsFileIni& file, std::string_view key) {
    if (!file.getValue(key)) return false;
    const auto readInto = [&](unsigned before) {
        Value value;
        if constexpr (requires { value.value = before; })
            value.value = before;
        else
            value = Value(before);
        readValue(file, key, value);
        return value;
    };
    return !(readInto(0) == readInto(1));
}

template <class Record>
void readFields(const SettingsFileIni& file, Record& record) {
    Record::eachField(record, [&](std::string_view key, auto& value, std::string_view olderKey = {}) {
        if (!olderKey.empty()) readValue(file, olderKey, value);
        readValue(file, key, value);
        // Who stands in a file is there to work.
        if constexpr (std::is_same_v<decltype(value), bool&>)
            if (key == "enabled" && isLeftOpen<bool>(file, key)) value = true;
    });
}
// The fields, and then what a list of fields cannot say: the record's own `readValues`, when it has one.
template <class Record>
void readRecord(const SettingsFileIni& file, Record& record) {
    readFields(file, record);
    if constexpr (requires { record.readValues(file); }) record.readValues(file);
}
template <class Record>
void writeFields(SettingsFileIni& file, const Record& record, const WriteOptions& options) {
    Record::eachField(record, [&](std::string_view key, const auto& value, std::string_view = {}) {
        writeValue(file, key, value, options);
    });
}
// A record within a record is a section of its own.
template <SettingsRecord Record>
void readValue(const SettingsFileIni& file, std::string_view key, Record& record) {
    if (const SettingsFileIni* section = file.getSection(key)) readRecord(*section, record);
}
template <SettingsRecord Record>
void writeValue(SettingsFileIni& file, std::string_view key, const Record& record, const WriteOptions& options) {
    if (SettingsFileIni* section = file.addSection(key)) writeFields(*section, record, options);
}
// A list of records is a section that holds one section "-" for each.
template <SettingsRecord Record>
void readValue(const SettingsFileIni& file, std::string_view key, std::vector<Record>& list) {
    const SettingsFileIni* section = file.getSection(key);
    if (!section) return;
    list.clear();
    for (std::size_t i = 0; i < section->getSectionCount(); ++i)
        readRecord(section->getSectionAt(i), list.emplace_back());
}
template <SettingsRecord Record>
void writeValue(SettingsFileIni& file, std::string_view key, const std::vector<Record>& list,
                const WriteOptions& options) {
    if (SettingsFileIni* section = file.addSection(key))
        for (const Record& r : list) writeFields(*section->addSection("-"), r, options);
}

}  // namespace ovx
