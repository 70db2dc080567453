#pragma once
#include <string>
#include <string_view>

#include "core/text/cut_text.h"
namespace ovx {

// What became of one recipient of a queued message, and the words in which his sender may read it.
struct RecipientOutcome {
    // Several hosts may be asked for one recipient. Of what they say the verdict furthest down this list counts: "come
    // again" wins over "never", and who speaks of the recipient himself knows better than who turned the whole
    // conversation down.
    enum class Verdict {
        untried,      // in this attempt
        hostRefuses,  // for good, whoever the mail is for
        hostFails,    // it is busy, broken, silent or out of reach
        refused,      // for good
        postponed,    // he may be tried again
    };
    Verdict verdict = Verdict::untried;
    CutText<256> text = std::string_view("Unreachable.");
    std::string host = {};  // that said so in this attempt

    static RecipientOutcome rejected(Verdict verdict, std::string_view reply, std::string_view host = {});
    // What an earlier attempt left in the queue's file: only a refusal for good still counts.
    static RecipientOutcome remembered(std::string_view text);

    void merge(const RecipientOutcome& word);  // of another host, or the next one of the same
    bool isRefusedForGood() const { return verdict == Verdict::hostRefuses || verdict == Verdict::refused; }
    bool isTemporaryReply() const;       // 4xx; everything else is a failure to be reported
    std::string_view getAnswer() const;  // a reply that refuses or postpones him himself, as it was given; else empty
};

}  // namespace ovx
