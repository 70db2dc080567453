#pragma once
#include <string>
#include <vector>

#include "core/result.h"
#include "core/settings/settings_fields.h"
namespace ovx {

// What every service's settings have in common. A service's own record derives from it, declares its own `==` and
// `eachField`, and hides `validate` and `describe` by its own, which begin with its base's.
struct ServiceSettings {
    bool enabled = false;

    bool operator==(const ServiceSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled", r.enabled);
    }

    Status validate() const { return {}; }
    // The record in plain words, a line each, for the summary of the server's settings.
    std::vector<std::string> describe() const { return {enabled ? "Enabled" : "Disabled"}; }
};

}  // namespace ovx
