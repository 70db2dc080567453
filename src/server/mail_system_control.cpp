#include "server/mail_system_control.h"

#include <algorithm>
namespace ovx {

int MailSystemControl::post() {
    std::scoped_lock hold(lock_);
    requests_.push_back(std::make_shared<Request>(nextId_));
    posted_.set();
    return nextId_++;
}

std::shared_ptr<MailSystemControl::Request> MailSystemControl::find(int id) const {
    const auto found = std::find_if(requests_.begin(), requests_.end(), [&](const auto& r) { return r->id == id; });
    return found == requests_.end() ? nullptr : *found;
}

std::optional<MailSystemControl::Outcome> MailSystemControl::fetchResult(int id, const platform::WakeUp& stop) {
    std::unique_lock hold(lock_);
    const auto request = find(id);
    if (!request) return Outcome{};
    hold.unlock();
    platform::waitForAny({&request->done, &stop});
    hold.lock();
    request->abandoned = !request->outcome;
    if (!request->abandoned) std::erase(requests_, request);
    return request->outcome;
}

std::optional<int> MailSystemControl::takeNext() {
    std::scoped_lock hold(lock_);
    const auto next = std::find_if(requests_.begin(), requests_.end(), [](const auto& r) { return !r->taken; });
    if (next == requests_.end()) {
        posted_.clear();
        return {};
    }
    (*next)->taken = true;
    return (*next)->id;
}

void MailSystemControl::complete(int id, Outcome outcome) {
    std::scoped_lock hold(lock_);
    if (const auto request = find(id)) {
        request->outcome = std::move(outcome);
        request->done.set();
        if (request->abandoned) std::erase(requests_, request);
    }
}

}  // namespace ovx
