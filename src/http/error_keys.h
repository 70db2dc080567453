#pragma once
#include <span>
#include <string_view>

#include "core/message_id.h"
namespace ovx {

// What a front end is told in place of a code of the catalogue.
struct ErrorKey {
    MessageId code;
    std::string_view key;
};
using ErrorKeys = std::span<const ErrorKey>;

constexpr std::string_view errorKeyOf(MessageId code, ErrorKeys keys, std::string_view otherwise) {
    for (const ErrorKey& row : keys)
        if (row.code == code) return row.key;
    return otherwise;
}

}  // namespace ovx
