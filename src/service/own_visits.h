#pragma once
#include <algorithm>
#include <string>
#include <string_view>
#include <unordered_map>

#include "platform/mutex.h"
namespace ovx {

// A user can have the server collect his mail from itself, under any name that leads to it. Its POP3 service greets
// each client with another text; whoever connects for somebody notes here what he heard, so that the service knows for
// whom its client asks. Any thread may call it.
class OwnVisits {
public:
    // Until it is gone, who was greeted like this asks for somebody of that domain. Its administrator can make any
    // number of accounts.
    class Visit {
    public:
        Visit(OwnVisits& all, std::string_view greeting, std::string_view domain)
            : all_(all), challenge_(greeting.substr(std::min(greeting.rfind('<'), greeting.size()))) {
            std::scoped_lock hold(all_.lock_);
            all_.domains_.insert_or_assign(challenge_, std::string(domain));
        }
        ~Visit() {
            std::scoped_lock hold(all_.lock_);
            all_.domains_.erase(challenge_);
        }
        Visit(const Visit&) = delete;
        Visit& operator=(const Visit&) = delete;

    private:
        OwnVisits& all_;
        const std::string challenge_;
    };
    // For which domain; empty for a client from elsewhere.
    std::string find(const std::string& challenge) const {
        std::scoped_lock hold(lock_);
        const auto found = domains_.find(challenge);
        return found == domains_.end() ? std::string() : found->second;
    }

private:
    mutable platform::Mutex lock_;
    std::unordered_map<std::string, std::string> domains_ GUARDED_BY(lock_);  // by challenge
};

}  // namespace ovx
