#include "webmail/compose/compositions.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {

Compositions::Compositions()
    : last_(std::uint64_t(
          std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::system_clock::now().time_since_epoch())
              .count())) {}

std::optional<Compositions::Finished> Compositions::find(std::string_view composition) {
    const auto note = finished_.find(composition);
    if (!note) return {};
    const std::size_t space = std::min(note->find(' '), note->size());
    auto answer = parseJson(std::string_view(*note).substr(space));
    return Finished{textToULong(note->substr(0, space)), answer ? std::move(*answer) : JsonValue()};
}

void Compositions::keep(std::string_view composition, const Finished& finished) {
    finished_.change(composition, [&](const auto&) {
        return uintToString(finished.form) + " " + writeCompactJson(finished.answer);
    });
}

}  // namespace ovx
