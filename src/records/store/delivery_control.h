#pragma once
#include "records/store/account_filter.h"
#include "records/store/auto_responses.h"
#include "records/store/redirection.h"
namespace ovx {

// What happens to mail on its way into an account; the file "delivery.ini".
// clang-format off
struct DeliveryControl {
    AutoResponses autoResponses;
    Redirection   redirection;
    AccountFilter filter;

    bool operator==(const DeliveryControl&) const = default;
    void applyGroupLimits(const Group& group) {
        redirection.applyGroupLimit(group);
        filter.applyGroupLimits(group);
    }

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("autoresponses", r.autoResponses);
        field("redirection",   r.redirection);
        field("filter",        r.filter);
    }
};
// clang-format on

}  // namespace ovx
