#pragma once
#include <string>
#include <vector>

#include "core/settings/checks.h"
namespace ovx {

// What every service's settings have in common. A service's own record derives from it, declares its own `==` and
// `eachField`, and hides `check` and `describe` by its own, which begin with its base's.
struct ServiceSettings {
    bool enabled = false;

    bool operator==(const ServiceSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled", r.enabled);
    }

    void check(Checks&) {}
    // The record in plain words, a line each, for the summary of the server's settings.
    std::vector<std::string> describe() const { return {enabled ? "Enabled" : "Disabled"}; }
};

}  // namespace ovx
