#pragma once
#include <chrono>
#include <string>

#include "core/time/date_time.h"
#include "records/smtp/spam_settings.h"
namespace ovx {

// When the Bayesian filter learns from the users' folders next: every so many minutes, or once a day. All times are
// local.
class LearningSchedule {
public:
    explicit LearningSchedule(DateTime now) : last_(now) {}
    void follow(const SPAMSettings& settings, DateTime now);  // before each of the following
    bool isDue(DateTime now) const { return used_ && !next_.isZero() && next_ <= now; }
    std::chrono::milliseconds timeLeft(DateTime now) const;  // to look again: the clock may be set meanwhile
    void setDone(DateTime now);

private:
    struct Plan {
        bool byInterval = false;
        unsigned minutes = 0;
        std::string timeOfDay;
        bool operator==(const Plan&) const = default;
    };
    void planNext(DateTime now);

    bool used_ = false;
    Plan plan_;
    DateTime last_;     // when it was done last, or when this began
    DateTime lastDay_;  // the day on which it was done; zero when it may be done again on the same
    DateTime next_;     // zero: never
};

}  // namespace ovx
