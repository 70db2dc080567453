#include "delivery/outgoing/recipient_outcome.h"
namespace ovx {
namespace {
constexpr std::string_view rejectedWith = "Rejected with: ";  // stands in the queue's files

bool quotesReply(std::string_view text, char firstDigit) {
    return text.starts_with(rejectedWith) && text.substr(rejectedWith.size()).starts_with(firstDigit);
}
}  // namespace

RecipientOutcome RecipientOutcome::rejected(Verdict verdict, std::string_view reply, std::string_view host) {
    return {verdict, std::string(rejectedWith).append(reply), std::string(host)};
}
RecipientOutcome RecipientOutcome::remembered(std::string_view text) {
    return {quotesReply(text, '5') ? Verdict::refused : Verdict::untried, text};
}

void RecipientOutcome::merge(const RecipientOutcome& word) {
    if (word.verdict >= verdict) *this = word;
}
bool RecipientOutcome::isTemporaryReply() const { return quotesReply(text.str(), '4'); }
std::string_view RecipientOutcome::getAnswer() const {
    const bool isHis = verdict == Verdict::refused || verdict == Verdict::postponed;
    return isHis && (quotesReply(text.str(), '4') || quotesReply(text.str(), '5'))
               ? std::string_view(text.str()).substr(rejectedWith.size())
               : std::string_view();
}

}  // namespace ovx
