#pragma once
#include <chrono>
#include <functional>
#include <vector>

namespace ovx {

// What is to be done again and again, a row for each task. It belongs to one thread, which calls it often.
class TaskTable {
public:
    using Time = std::chrono::milliseconds;
    struct Task {
        std::function<Time()> period;     // asked anew each time, so that new settings count at once
        std::function<bool()> condition;  // a task that is due waits for it
        std::function<void()> run;
    };
    explicit TaskTable(std::vector<Task> tasks);

    void runDue();        // in the order of the rows
    void beginPeriods();  // all of them begin now

private:
    struct Row {
        Task task;
        Time begin;  // of its period, by the steady clock
    };
    std::vector<Row> rows_;
};

}  // namespace ovx
