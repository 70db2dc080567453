#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/mutex.h"
#include "smtp/antispam/bayesian_database.h"
#include "smtp/antispam/save_outcome.h"
namespace ovx {
class MailReader;

// Tells how much a message looks like the spam that was learned. Any thread may call it; messages are read and the
// database is written without holding up the others.
class BayesianFilter {
public:
    static constexpr unsigned minimumLearned = 25;  // messages of each kind before anything is scored

    struct Parameters {
        unsigned expireDays = 60;    // a token that was not met for longer is forgotten
        unsigned maxTokens = 10000;  // of one message
        double goodWeight = 1.0;
        unsigned interestingCount = 15;
        double unknownLikelihood = 0.4;
    };
    explicit BayesianFilter(std::string databasePath);
    void setParameters(const Parameters& parameters);

    struct Score {
        enum Outcome { scored, notEnoughLearned, notReadable } outcome = notReadable;
        double value = 0;  // 0 to 100
        explicit operator bool() const { return outcome == scored; }
        std::string_view failureText() const {
            return outcome == notEnoughLearned ? "The database requires more learning." : "File access error.";
        }
    };
    Score score(MailReader& mail);
    // One that has just arrived. No mark when it cannot be read; then nothing was learned.
    [[nodiscard]] LearnedMark learnMail(bool isSpam, MailReader& mail);
    // One that may be known: what it counted as before is taken back. False when it cannot be read.
    [[nodiscard]] bool learnFile(bool isSpam, std::string_view path, const MailTrace& mail);
    LearnedMark getLearned(const MailTrace& mail) const;
    // The mark for messages that `learnFile` was given, once what it learned is saved. Until they have it the filter
    // remembers them itself.
    LearnedMark getMark(bool isSpam) const;
    void setMarked(const std::vector<std::uint64_t>& ids);

    platform::Done load();   // a missing file is an empty database
    SaveOutcome save();      // when it is loaded and has changed
    platform::Done reset();  // deletes the file and forgets everything
    void clear();            // forgets everything and counts as not loaded
    std::size_t expireTokens();

    struct Status {
        std::size_t tokens = 0;
        std::uint32_t spamMessages = 0, goodMessages = 0;
    };
    Status getStatus() const;
    // Whether one more of this kind may be learned. The filter needs enough of both kinds to score at all, so that even
    // a full database takes those. With `isShared` a kind that is ahead of the other leaves it half of the room.
    bool hasRoomFor(bool isSpam, std::size_t maxTokens, bool isShared) const;
    std::size_t getTokenCount() const { return getStatus().tokens; }
    bool isLoaded() const;

private:
    Parameters parameters() const;

    const std::string path_;
    platform::Mutex fileLock_;  // held while the file is read, written or deleted; taken before lock_
    mutable platform::Mutex lock_;
    Parameters parameters_ GUARDED_BY(lock_);
    BayesianDatabase database_ GUARDED_BY(lock_);
    bool loaded_ GUARDED_BY(lock_) = false;
    std::uint64_t savedChanges_ GUARDED_BY(lock_) = 0;
};

}  // namespace ovx
