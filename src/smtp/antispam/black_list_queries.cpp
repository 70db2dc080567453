#include "smtp/antispam/black_list_queries.h"

#include <atomic>
#include <utility>

#include "core/text/strings.h"
#include "net/dns/name_resolution.h"
#include "platform/clock.h"
namespace ovx {
namespace {

// Lists answer for a client that they name with an address of 127.0.0.0/8 (RFC 5782 2.1); 127.255.255.x tells that they
// do not answer such a question. Any other address comes from whoever owns the zone of a list that is gone.
bool isListing(const IPAddress& answer) {
    static const IPAddress listed("127.0.0.0"), refused("127.255.255.0");
    return answer.isInSubnet(listed, 8) && !answer.isInSubnet(refused, 24);
}

}  // namespace

// One question to the system's resolver, which cannot be interrupted.
class BlackListQueries::Query : public SingleThreadByPool {
public:
    Query(ThreadPool& pool, std::string name, std::shared_ptr<platform::WakeUp> answered)
        : SingleThreadByPool(pool), name_(std::move(name)), answered_(std::move(answered)) {}

    void run() override {
        const auto start = platform::steadyNow();
        for (const IPAddress& address : resolveHostAddresses(IPLookupMode::ip4, name_, Literals::refused))
            if (isListing(address)) answer_.isListed = true;
        answer_.time = platform::steadyNow() - start;
        isDone_ = true;
        answered_->set();
    }
    bool isDone() const { return isDone_; }
    Answer take() { return {answer_.isListed, std::exchange(answer_.time, {})}; }  // once it is done

private:
    const std::string name_;
    const std::shared_ptr<platform::WakeUp> answered_;
    Answer answer_;
    std::atomic<bool> isDone_{false};
};

BlackListQueries::BlackListQueries(ThreadPool& pool, const std::vector<SPAMRBL>& lists, const IPAddress& client)
    : answered_(std::make_shared<platform::WakeUp>()), queries_(lists.size()) {
    for (std::size_t i = 0; i < lists.size(); ++i) {
        const std::string name = lists[i].enabled ? queryName(lists[i], client) : "";
        if (name.empty()) continue;
        queries_[i] = std::make_shared<Query>(pool, name, answered_);
        if (!queries_[i]->start()) queries_[i]->run();
    }
}
BlackListQueries::~BlackListQueries() {
    using std::chrono::seconds;
    for (const auto& query : queries_)  // one that is done has only to get back to its thread
        if (query) query->stop(query->isDone() ? seconds(1) : seconds(0));
}

BlackListQueries::Answer BlackListQueries::get(std::size_t list, const platform::WakeUp& stop) {
    const auto& query = queries_[list];
    if (!query) return {};
    while (!query->isDone()) {
        if (stop.isSet()) return {};
        platform::waitForAny({answered_.get(), &stop});
        answered_->clear();
    }
    return query->take();
}

std::string BlackListQueries::queryName(const SPAMRBL& list, const IPAddress& client) {
    if (!(client.isIPv4() ? list.useIP4 : list.useIP6)) return {};
    std::vector<std::string> parts;
    for (std::size_t i = 0; i < (client.isIPv4() ? 4 : 16); ++i) {
        constexpr std::string_view digits = "0123456789ABCDEF";
        const unsigned byte = client.getByte(i);
        if (client.isIPv4()) {
            parts.push_back(uintToString(byte));
        } else {
            parts.emplace_back(1, digits[byte / 16]);
            parts.emplace_back(1, digits[byte % 16]);
        }
    }
    std::string name = client.isIPv4() ? list.dnsLookupStr : list.ip6DNSLookupStr;
    std::string forward, reversed;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        replaceAll(name, "#" + uintToString(i + 1) + "#", parts[i]);
        forward += (i ? "." : "") + parts[i];
        reversed.insert(0, parts[i] + (i ? "." : ""));
    }
    replaceAll(name, "####REVERSEFROMIP####", reversed);
    replaceAll(name, "####FROMIP####", forward);
    if (!name.empty() && !name.ends_with('.')) name += '.';  // no other domain is tried behind it
    return name;
}

}  // namespace ovx
