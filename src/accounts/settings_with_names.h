#pragma once
#include <functional>
#include <string>

#include "accounts/name_changes.h"
namespace ovx {

// The settings of the server and its services name accounts, too (accounts/references.h has their rows). They belong to
// floors above this one, so the engine hands these questions to `Accounts::setSettingsWithNames`. Any thread may ask.
class SettingsWithNames {
public:
    virtual ~SettingsWithNames() = default;
    // Who cannot do without one that goes, as people call it; empty when nobody needs them.
    virtual std::string findNeed(const NameChanges& gone) const = 0;
    virtual bool nameAny(const NameChanges& changes) const = 0;
    // Follows and saves. Answers how to take it back; null when there was nothing to follow.
    virtual std::function<void()> follow(const NameChanges& changes) = 0;
};

}  // namespace ovx
