#pragma once
#include <optional>
namespace ovx {

// How much may be sent in a day; what is not set has no limit.
struct DailySendLimits {
    std::optional<unsigned> mails = {}, kb = {}, recipients = {};
};

}  // namespace ovx
