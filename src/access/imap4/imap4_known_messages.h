#pragma once
#include <cstddef>
#include <memory>
#include <string>
#include <unordered_map>

#include "access/imap4/imap4_structure.h"
#include "platform/mutex.h"
#include "store/mail_state.h"
namespace ovx {

// What has been found out about stored messages, for all sessions together: a message never changes, so it is looked
// into once however many programs list it. Those that nobody has asked for in a long time are forgotten.
class IMAP4KnownMessages {
public:
    // Those that are searched most, in one piece of memory: each is "name:value" and a zero byte, its name in small
    // letters.
    using Fields = std::string;

    // Each is empty or null while it was not kept.
    std::string findEnvelope(const MailState& mail) { return find(mail, &Facts::envelope); }
    std::shared_ptr<const IMAP4Structure> findStructure(const MailState& mail) { return find(mail, &Facts::structure); }
    std::shared_ptr<const Fields> findFields(const MailState& mail) { return find(mail, &Facts::fields); }
    void keepEnvelope(const MailState& mail, std::string envelope);
    void keepStructure(const MailState& mail, std::shared_ptr<const IMAP4Structure> structure);
    void keepFields(const MailState& mail, std::shared_ptr<const Fields> fields);

    static std::string nameOf(const MailState& mail);  // one that stays, whatever its flags

private:
    struct Facts {
        std::string envelope;
        std::shared_ptr<const IMAP4Structure> structure;
        std::shared_ptr<const Fields> fields;
    };
    using Table = std::unordered_map<std::string, Facts>;
    template <class Fact>
    Fact find(const MailState& mail, Fact Facts::*fact) {
        const std::scoped_lock lock(mutex_);
        const Facts* facts = findFacts(mail);
        return facts ? facts->*fact : Fact();
    }
    const Facts* findFacts(const MailState& mail) NEEDS_LOCK(mutex_);
    Facts& entry(const MailState& mail) NEEDS_LOCK(mutex_);
    void forgetOldest() NEEDS_LOCK(mutex_);

    platform::Mutex mutex_;
    // When the recent ones have grown too many they become the older ones, and those go.
    Table recent_ GUARDED_BY(mutex_);
    Table older_ GUARDED_BY(mutex_);
    std::size_t recentBytes_ GUARDED_BY(mutex_) = 0;
};

}  // namespace ovx
