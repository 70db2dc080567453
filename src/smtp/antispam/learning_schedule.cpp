#include "smtp/antispam/learning_schedule.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {

constexpr unsigned shortestInterval = 5;
constexpr std::string_view usualTimeOfDay = "02:30";

DateTime startOfDay(DateTime time) {
    auto calendar = time.toCalendar();
    calendar.hour = calendar.minute = calendar.second = calendar.millisecond = 0;
    return DateTime::fromCalendar(calendar);
}

}  // namespace

void LearningSchedule::follow(const SPAMSettings& settings, DateTime now) {
    used_ = settings.useBayes && settings.useBayesLearnByUsers;
    const std::string& time = settings.bayesPollTimeHHMM;
    Plan plan{settings.useBayesPollModeInterval, std::max(settings.bayesPollIntervalMins, shortestInterval),
              time.size() == usualTimeOfDay.size() ? time : std::string(usualTimeOfDay)};
    if (plan.timeOfDay != plan_.timeOfDay) lastDay_ = {};
    // The clock may have been put back.
    const bool isFarAhead = next_ > DateTime(now).addMinutes(std::max(plan.minutes, 24 * 60u));
    if (plan == plan_ && !isFarAhead) return;
    plan_ = std::move(plan);
    last_ = std::min(last_, now);
    planNext(now);
}

void LearningSchedule::planNext(DateTime now) {
    if (plan_.byInterval) {
        next_ = DateTime(last_).addMinutes(plan_.minutes);
        return;
    }
    const std::string_view time = plan_.timeOfDay;
    const unsigned hour = textToULong(time.substr(0, 2), true), minute = textToULong(time.substr(3), true);
    const DateTime today = startOfDay(now);
    next_ = DateTime(today).addMinutes(hour * 60 + minute);
    if (hour > 23 || minute > 59 || time[2] != ':')
        next_ = {};
    else if (today == lastDay_ || now >= DateTime(next_).addMinutes(1))
        next_.addDays(1);
}

std::chrono::milliseconds LearningSchedule::timeLeft(DateTime now) const {
    using std::chrono::milliseconds;
    if (!used_ || next_.isZero()) return milliseconds::max();
    return std::clamp<milliseconds>(milliseconds(next_.count() - now.count()), milliseconds(0),
                                    std::chrono::minutes(10));
}

void LearningSchedule::setDone(DateTime now) {
    last_ = now;
    lastDay_ = startOfDay(now);
    planNext(now);
}

}  // namespace ovx
