#include "webmail/compose/finished_mails.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {

std::string nameOf(std::string_view user, std::string_view number, std::string_view what) {
    return std::string(user) + " " + std::string(number.substr(0, 20)) + std::string(what);
}
std::string draftOf(std::string_view user, std::uint32_t uid) { return nameOf(user, uintToString(uid), " draft"); }

}  // namespace

FinishedMails::FinishedMails()
    : last_(std::uint64_t(
          std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::system_clock::now().time_since_epoch())
              .count())) {}

std::string FinishedMails::sendingOf(std::string_view user, std::string_view first) {
    return nameOf(user, first, " send");
}
std::string FinishedMails::savingOf(std::string_view user, std::string_view number) {
    return nameOf(user, number, " save");
}

std::string FinishedMails::numberOfDraft(std::string_view user, std::uint32_t uid) {
    const std::string draft = draftOf(user, uid), next = uintToString(newNumber());
    const auto known = finished_.find(draft);
    if (known && !finished_.find(sendingOf(user, *known))) return *known;
    // Somebody may open it at the same moment.
    const auto before = finished_.change(draft, [&](const auto& now) { return now == known ? next : now; });
    return before == known ? next : before.value_or(next);
}

void FinishedMails::noteDraft(std::string_view user, std::uint32_t uid, std::string_view number) {
    finished_.change(draftOf(user, uid), [&](const auto&) { return std::string(number.substr(0, 20)); });
}

NamedTurns::Hold FinishedMails::turnAt(std::string_view user, std::string_view number) {
    return {turns_, nameOf(user, number, "")};
}

std::optional<FinishedMails::Finished> FinishedMails::find(std::string_view name) {
    const auto note = finished_.find(name);
    if (!note) return {};
    const std::size_t space = std::min(note->find(' '), note->size());
    auto answer = parseJson(std::string_view(*note).substr(space));
    return Finished{textToULong(note->substr(0, space)), answer ? std::move(*answer) : JsonValue()};
}

void FinishedMails::keep(std::string_view name, const Finished& finished) {
    finished_.change(
        name, [&](const auto&) { return uintToString(finished.form) + " " + writeCompactJson(finished.answer); });
}

}  // namespace ovx
