#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "core/logs/logging.h"
#include "core/result.h"
#include "core/settings/settings_fields.h"

// What a record must be is said once, as a list of checks, and asked with two consequences. A save is refused with the
// first that fails. A start takes nothing away that worked: the option in question is off, or counts as usual, the log
// names it, and the record that has it works on.
//
//     void Domain::check(Checks& checks) {
//         checks.orLeftOut(name, isValidMailDomain(name.str()), MessageId::invalidDomainName);
//         checks.orOff(useCatchAllUser, catchAllUser, !catchAllUser.empty(), MessageId::invalidCatchAllUser);
//         ...
//     }
//     Status Domain::validate() const { return firstFault(*this); }
namespace ovx {

// An option that cannot be used as its file has it.
struct Fault {
    std::string option;              // its key
    std::string consequence;         // "\"usecatchalluser\" is off"; empty when it stays as it is
    std::optional<MessageId> error;  // what a save would say; none where the file says nothing at all
    bool isFatal = false;            // without it the record is of no use
    bool hasConsequence() const { return !consequence.empty(); }
    std::string text() const;  // "\"catchalluser\" cannot be used: \"usecatchalluser\" is off."
};
using Faults = std::vector<Fault>;
bool isAnyFatal(const Faults& faults);
// Tells of each, behind the name of what has it.
void logFaults(const Logging& log, std::string_view action, std::string_view title, const Faults& faults);

// Takes the checks of a record in their order. Each names the value that it is about, says whether that is good, and
// what counts otherwise.
class Checks {
public:
    virtual ~Checks() = default;

    // An option that is on needs its value, or is off.
    void orOff(bool& option, const auto& value, bool isGood, MessageId error) {
        if (!option || isGood) return;
        option = false;
        found_.push_back({&value, &option, error, false});
    }
    // As in a new record, or as somebody says.
    void orUsual(auto& value, bool isGood, MessageId error) {
        if (isGood) return;
        makeUsual(&value);
        found_.push_back({&value, &value, error, false});
    }
    template <class Value>
    void orElse(Value& value, bool isGood, MessageId error, const std::type_identity_t<Value>& substitute) {
        if (isGood) return;
        value = substitute;
        found_.push_back({&value, &value, error, false});
    }
    // Stays as it is: whoever comes to use it sees for himself.
    void orAsItIs(const auto& value, bool isGood, MessageId error) {
        if (!isGood) found_.push_back({&value, nullptr, error, false});
    }
    void orAsItIs(const auto& value, const Status& valid) {
        if (!valid) found_.push_back({&value, nullptr, valid.error(), false});
    }
    // An entry of a list that has faults of its own is off, and the others work on.
    void orEntryOff(const auto& list, std::string_view entry, bool& enabled, const Status& valid) {
        if (valid) return;
        found_.push_back({&list, nullptr, valid.error(), false, enabled ? std::string(entry) : std::string()});
        enabled = false;
    }
    // Nobody can use a record without it.
    void orLeftOut(const auto& value, bool isGood, MessageId error) {
        if (!isGood) found_.push_back({&value, nullptr, error, true});
    }

protected:
    struct Found {
        const void *value, *changed;  // fields of the record
        MessageId error;
        bool isFatal;
        std::string entryThatIsOff = {};
    };
    std::vector<Found> found_;

private:
    virtual void makeUsual(const void* field) = 0;
};

// --- How a record's fields are found and named ---

// Calls `take(key, field, usual)` for the field that stands at an address, in the record or in one within it, and the
// same field of a new record.
template <class Record, class Take>
void withFieldAt(Record& record, Record& usual, const void* address, const Take& take) {
    std::vector<void*> usuals;  // in their order
    Record::eachField(usual, [&](std::string_view, auto& field, auto&&...) { usuals.push_back(&field); });
    std::size_t next = 0;
    Record::eachField(record, [&](std::string_view key, auto& field, auto&&...) {
        using Field = std::remove_reference_t<decltype(field)>;
        Field& usualField = *static_cast<Field*>(usuals[next++]);
        if constexpr (SettingsRecord<Field> && !std::is_same_v<Field, Record>) {
            withFieldAt(field, usualField, address, take);
        } else if (address == &field) {
            take(key, field, usualField);
        }
    });
}

// "it counts as \"100\""
template <class Value>
std::string countsAs(std::string_view key, const Value& value) {
    SettingsFileIni stored;
    writeValue(stored, key, value, {});
    return "it counts as \"" + std::string(stored.getValue(key).value_or("")) + "\"";
}

template <class Record>
class ChecksOf : public Checks {
public:
    // Whatever else its `check` wants to know comes behind the record.
    explicit ChecksOf(Record& record, const auto&... more) : record_(record) { record.check(*this, more...); }

    Status firstError() const { return found_.empty() ? Status() : Status(found_[0].error); }
    Faults faults() {
        Faults all;
        for (const Found& found : found_) {
            Fault& fault = all.emplace_back();
            fault.error = found.error;
            fault.isFatal = found.isFatal;
            withFieldAt(record_, usual_, found.value, [&](std::string_view key, auto&, auto&) { fault.option = key; });
            if (!found.entryThatIsOff.empty()) fault.consequence = "\"" + found.entryThatIsOff + "\" is off";
            withFieldAt(record_, usual_, found.changed, [&](std::string_view key, auto& now, auto&) {
                fault.consequence =
                    found.changed == found.value ? countsAs(key, now) : "\"" + std::string(key) + "\" is off";
            });
        }
        return all;
    }

private:
    void makeUsual(const void* field) override {
        withFieldAt(record_, usual_, field, [](std::string_view, auto& now, auto& usual) { now = usual; });
    }
    Record& record_;
    Record usual_;
};

// What a file leaves open where it should say a number, yes or no, or an address. Reading has taken that as usual.
template <class Record>
void findOpenValues(const SettingsFileIni& file, const Record& record, Faults& faults) {
    Record::eachField(record, [&](std::string_view key, const auto& value, std::string_view = {}) {
        using Value = std::remove_cvref_t<decltype(value)>;
        if constexpr (SettingsRecord<Value> && !std::is_same_v<Value, Record>) {
            if (const SettingsFileIni* section = file.getSection(key)) findOpenValues(*section, value, faults);
        } else if constexpr (NumberField<Value>) {
            if (isLeftOpen<Value>(file, key)) faults.push_back({std::string(key), countsAs(key, value), {}, false});
        } else if constexpr (requires { isLeftOpen(file, key, value); }) {
            if (isLeftOpen(file, key, value)) faults.push_back({std::string(key), countsAs(key, value), {}, false});
        }
    });
}

// --- The two consequences ---

// For a save.
template <class Record>
Status firstFault(Record record, const auto&... more) {
    return ChecksOf<Record>(record, more...).firstError();
}

// For a start: the record as it works on, and what there is to tell about it.
template <class Record>
struct Started {
    Record record;
    Faults faults;
};
template <class Record>
Started<Record> startWith(const SettingsFileIni& file) {
    Started<Record> started;
    readRecord(file, started.record);
    findOpenValues(file, started.record, started.faults);
    if constexpr (requires(Checks & checks) { started.record.check(checks); })
        for (Fault& fault : ChecksOf<Record>(started.record).faults()) started.faults.push_back(std::move(fault));
    return started;
}

}  // namespace ovx
