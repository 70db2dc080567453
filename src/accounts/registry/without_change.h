#pragma once
#include <string_view>
#include <type_traits>
#include <vector>
namespace ovx {

// The record as it is `now`, but with each field that is still as `after` has it as it was `before`.
template <class Record>
Record withoutChange(const Record& before, const Record& after, Record now) {
    std::vector<const void*> was, became;  // the fields, in their order
    Record::eachField(before, [&](std::string_view, const auto& value, auto&&...) { was.push_back(&value); });
    Record::eachField(after, [&](std::string_view, const auto& value, auto&&...) { became.push_back(&value); });
    std::size_t next = 0;
    Record::eachField(now, [&](std::string_view, auto& value, auto&&...) {
        using Value = std::remove_reference_t<decltype(value)>;
        if (value == *static_cast<const Value*>(became[next])) value = *static_cast<const Value*>(was[next]);
        ++next;
    });
    return now;
}

}  // namespace ovx
