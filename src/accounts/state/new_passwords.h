#pragma once
#include <string>
#include <unordered_map>

#include "accounts/registry/registry.h"
#include "platform/mutex.h"
namespace ovx {

// Which accounts got too many new passwords today, by their addresses. A login by the name alone tells whoever sets the
// password of one anna whether another one has the same, so she takes part in a few such questions a day. Any thread
// may ask.
class NewPasswords {
public:
    static constexpr unsigned mostADay = 5;
    // Whatever has put that state of the registry in the place of the other. A start says nothing.
    void learn(const Registry& before, const Registry& after);
    bool areTooMany(std::string_view user, std::string_view domain) const;

private:
    mutable platform::Mutex lock_;
    std::string day_ GUARDED_BY(lock_);
    std::unordered_map<std::string, unsigned> counts_ GUARDED_BY(lock_);  // of that day
};

}  // namespace ovx
