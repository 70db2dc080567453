#include "store/arrivals.h"

#include <algorithm>
namespace ovx {
namespace {
// Whole days between two marks: a long time needs no more of them than a short one.
std::int64_t spacingFor(unsigned days) { return days / 60; }
// A clock that was ahead for a while makes nothing old.
bool isPast(DateTime time, DateTime now, std::int64_t days) { return time < now && now.diffDays(time) > days; }
}  // namespace

void Arrivals::note(DateTime now, std::uint32_t nextUid, unsigned days) {
    const std::int64_t spacing = spacingFor(days);
    if (marks_.size() > 1 && marks_.back().firstUid == nextUid)
        marks_.back().time = now;  // none was given since
    else if (marks_.empty() || now < marks_.back().time || now.diffDays(marks_.back().time) >= spacing)
        marks_.push_back({now, nextUid});
    // What came before the second of two old marks is old by either.
    const auto isKept = [&](const Mark& mark) { return !isPast(mark.time, now, days + spacing); };
    const auto kept = std::find_if(marks_.begin(), marks_.end(), isKept);
    if (kept - marks_.begin() > 1) marks_.erase(marks_.begin(), kept - 1);
}

bool Arrivals::isOlder(std::uint32_t uid, DateTime now, unsigned days) const {
    if (marks_.empty()) return false;
    auto mark = std::ranges::upper_bound(marks_, uid, {}, &Mark::firstUid);
    if (mark != marks_.begin()) --mark;
    return isPast(mark->time, now, days + spacingFor(days));
}

}  // namespace ovx
