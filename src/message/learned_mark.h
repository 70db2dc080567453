#pragma once
#include <cstdint>
namespace ovx {

// What a message says of its learning by the Bayesian filter: as which kind, and in which chapter of the filter's
// database. Only the database knows what that is worth: it has forgotten the chapters of one that was reset, and those
// that a crash took before they were saved. Their messages can be learned again, and none has to be touched for that.
struct LearnedMark {
    // Chapters have smaller numbers. In 0 stands what was learned before they were counted.
    static constexpr std::uint32_t mostChapters = 1u << 21;

    bool asSpam = false, asNonSpam = false;  // both: an older server learned it twice
    std::uint32_t chapter = 0;

    explicit operator bool() const { return asSpam || asNonSpam; }
    bool operator==(const LearnedMark&) const = default;
};

}  // namespace ovx
