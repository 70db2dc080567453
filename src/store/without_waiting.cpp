#include "store/without_waiting.h"

#include <utility>
namespace ovx {
namespace {
thread_local WithoutWaiting* innermost = nullptr;
}

WithoutWaiting::WithoutWaiting(std::function<void()> whenFree)
    : whenFree_(whenFree || !innermost ? std::move(whenFree) : innermost->whenFree_),
      outer_(std::exchange(innermost, this)) {}
WithoutWaiting::~WithoutWaiting() { innermost = outer_; }
WithoutWaiting* WithoutWaiting::ofThisThread() { return innermost; }

}  // namespace ovx
