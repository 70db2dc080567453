#include "server/operation_gate.h"

#include <gtest/gtest.h>

#include <future>
namespace ovx {
namespace {

TEST(OperationGate, AStopSendsAJobAwayThatAlreadyWaits) {
    OperationGate gate;
    std::unique_lock loading(gate);
    auto job = std::async(std::launch::async, [&] { return bool(gate.unlessStopping()); });
    auto stop = std::async(std::launch::async, [&] { const OperationGate::Stopping hold(gate); });
    EXPECT_FALSE(job.get());
    loading.unlock();
    stop.get();
    EXPECT_TRUE(gate.unlessStopping());
}

}  // namespace
}  // namespace ovx
