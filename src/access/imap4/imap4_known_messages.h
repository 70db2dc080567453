#pragma once
#include <cstddef>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

#include "access/imap4/imap4_structure.h"
#include "store/mail_state.h"
namespace ovx {

// What has been found out about stored messages, for all sessions together: a message never changes, so it is looked
// into once however many programs list it. Those that nobody has asked for in a long time are forgotten.
class IMAP4KnownMessages {
public:
    struct Facts {
        std::string envelope;                             // empty while nobody has asked for it
        std::shared_ptr<const IMAP4Structure> structure;  // the same, null
    };
    Facts find(const MailState& mail);
    void keepEnvelope(const MailState& mail, std::string envelope);
    void keepStructure(const MailState& mail, std::shared_ptr<const IMAP4Structure> structure);

    static std::string nameOf(const MailState& mail);  // one that stays, whatever its flags

private:
    using Table = std::unordered_map<std::string, Facts>;
    Facts& entry(const MailState& mail);
    void forgetOldest();

    std::mutex mutex_;
    Table recent_, older_;  // when the recent ones have grown too many they become the older ones, and those go
    std::size_t recentBytes_ = 0;
};

}  // namespace ovx
