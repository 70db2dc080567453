#include "webmail/compose/compositions.h"

#include <algorithm>
#include <chrono>
namespace ovx {

Compositions::Compositions()
    : last_(std::uint64_t(
          std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::system_clock::now().time_since_epoch())
              .count())) {}

std::optional<JsonValue> Compositions::findAnswer(const Finished& form) const {
    std::scoped_lock hold(lock_);
    const auto found = std::ranges::find(finished_, form.composition, &Finished::composition);
    if (found == finished_.end() || found->text != form.text) return {};
    return found->answer;
}

void Compositions::keep(Finished form) {
    std::scoped_lock hold(lock_);
    std::erase_if(finished_, [&](const Finished& other) { return other.composition == form.composition; });
    if (finished_.size() == most) finished_.pop_front();
    finished_.push_back(std::move(form));
}

}  // namespace ovx
