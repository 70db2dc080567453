#include "core/jobs/named_turns.h"
namespace ovx {

NamedTurns::Hold::Hold(NamedTurns& turns, std::string_view name) : all_(turns) {
    {
        const std::scoped_lock hold(all_.lock_);
        turn_ = all_.turns_.try_emplace(std::string(name)).first;
        ++turn_->second.users;
    }
    turn_->second.lock.lock();
}
NamedTurns::Hold::~Hold() {
    turn_->second.lock.unlock();
    const std::scoped_lock hold(all_.lock_);
    if (--turn_->second.users == 0) all_.turns_.erase(turn_);
}

}  // namespace ovx
