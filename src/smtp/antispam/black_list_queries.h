#pragma once
#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "core/ip_address.h"
#include "core/jobs/thread_pool.h"
#include "platform/wake_up.h"
#include "records/smtp/spam_rbl.h"
namespace ovx {

// Asks real-time black lists about one client: all at the same time, and each once. It belongs to one job.
class BlackListQueries {
public:
    BlackListQueries(ThreadPool& pool, const std::vector<SPAMRBL>& lists, const IPAddress& client);
    ~BlackListQueries();  // does not wait for answers that nobody needs any more
    BlackListQueries(const BlackListQueries&) = delete;
    BlackListQueries& operator=(const BlackListQueries&) = delete;

    struct Answer {
        bool isListed = false;
        std::chrono::milliseconds time{0};  // that the list took; told once
    };
    // Waits for the answer of the list at that place. Without one when `stop` is set, the client counts as not listed.
    Answer get(std::size_t list, const platform::WakeUp& stop);

    // What to ask the list for; empty when it is not asked about such an address.
    static std::string queryName(const SPAMRBL& list, const IPAddress& client);

private:
    class Query;
    std::shared_ptr<platform::WakeUp> answered_;
    std::vector<std::shared_ptr<Query>> queries_;  // null for lists that are not asked
};

}  // namespace ovx
