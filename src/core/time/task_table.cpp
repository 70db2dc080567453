#include "core/time/task_table.h"

#include "platform/clock.h"
namespace ovx {

TaskTable::TaskTable(std::vector<Task> tasks) {
    for (Task& task : tasks) rows_.push_back({std::move(task), platform::steadyNow()});
}

void TaskTable::runDue() {
    const Time now = platform::steadyNow();  // one for all, so that tasks of one period stay together
    for (Row& row : rows_) {
        if (now - row.begin < row.task.period() || !row.task.condition()) continue;
        row.begin = now;
        row.task.run();
    }
}

void TaskTable::beginPeriods() {
    for (Row& row : rows_) row.begin = platform::steadyNow();
}

}  // namespace ovx
