#include "core/logs/log_shares.h"

#include <algorithm>
#include <utility>

#include "platform/clock.h"
namespace ovx {
namespace {
constexpr std::chrono::milliseconds minute = std::chrono::minutes(1);
constexpr std::size_t mostNamed = 10;
}  // namespace

void LogShares::Share::giveBack(Time now) {
    if (now - since >= minute) {
        since = now;
        lines = 0;
    }
    bytes = std::max<std::int64_t>(bytes - (now - filledUpTo) * bytesPerMinute / minute, 0);
    filledUpTo = now;
}

bool LogShares::isRepeated(const std::string& key, const std::string& line, bool isFailure, const LogFile& log) {
    std::scoped_lock hold(lock_);
    auto& lines = alike_[&log];
    auto found = lines.find(key);
    if (found == lines.end()) {
        if (alikeCount_ >= mostRepeated) return false;
        found = lines.try_emplace(key, Alike{platform::steadyNow(), 0, {}}).first;
        ++alikeCount_;
    }
    Alike& alike = found->second;
    if (alike.written < (isFailure ? 1 : mostAlike)) {
        ++alike.written;
        return false;
    }
    if (++alike.leftOut.count == 1) alike.leftOut.line = line;
    return true;
}

std::vector<LogShares::Repeats> LogShares::takeRepeats(const LogFile& log) {
    std::vector<Repeats> repeats;
    std::scoped_lock hold(lock_);
    const auto found = alike_.find(&log);
    if (found == alike_.end()) return repeats;
    const Time now = platform::steadyNow();
    for (auto at = found->second.begin(); at != found->second.end();) {
        Alike& alike = at->second;
        if (now - alike.since < minute) {
            ++at;
        } else if (alike.leftOut.count > 0) {
            repeats.push_back(std::exchange(alike.leftOut, {}));
            alike.since = now;
            ++at;
        } else {
            at = found->second.erase(at);
            --alikeCount_;
        }
    }
    return repeats;
}

bool LogShares::take(const std::string& client, std::size_t bytes, Need need, const LogFile& log) {
    const Time now = platform::steadyNow();
    std::scoped_lock hold(lock_);
    if (now - lastForgotten_ >= minute) forgetOthers(now);
    Share& share = shares_.try_emplace(client, Share{now, now}).first->second;
    share.giveBack(now);
    const unsigned shares = need == Need::needed ? 2 : 1;
    if (need != Need::always && (share.lines >= shares * linesPerMinute || share.bytes >= shares * mostBytes)) {
        ++leftOut_.try_emplace(&log, LeftOut{now, {}}).first->second.lines[client];
        return false;
    }
    ++share.lines;
    share.bytes += std::int64_t(bytes);
    return true;
}

// Who has all of his share again is like one who never came.
void LogShares::forgetOthers(Time now) {
    lastForgotten_ = now;
    for (auto& [client, share] : shares_) share.giveBack(now);
    std::erase_if(shares_, [](const auto& one) { return one.second.lines == 0 && one.second.bytes == 0; });
}

std::string LogShares::takeNews(const LogFile& log) {
    std::map<std::string, std::uint64_t> lines;
    {
        std::scoped_lock hold(lock_);
        const auto found = leftOut_.find(&log);
        if (found == leftOut_.end() || platform::steadyNow() - found->second.since < minute) return {};
        lines = std::move(found->second.lines);
        leftOut_.erase(found);
    }
    std::vector<std::pair<std::uint64_t, std::string>> most;
    for (const auto& [client, count] : lines) most.emplace_back(count, client);
    std::ranges::sort(most, std::greater());
    std::string news;
    for (std::size_t i = 0; i < std::min(most.size(), mostNamed); ++i)
        news.append(i > 0 ? ", " : "").append(std::to_string(most[i].first) + " lines of " + most[i].second);
    std::uint64_t others = 0;
    for (std::size_t i = mostNamed; i < most.size(); ++i) others += most[i].first;
    if (others > 0) news += ", " + std::to_string(others) + " lines of others";
    return news;
}

}  // namespace ovx
