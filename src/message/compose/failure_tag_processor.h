#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "address/email_address.h"
#include "address/failure_tags.h"
#include "core/ip_address.h"
#include "message/compose/filled_text.h"
#include "message/email.h"
namespace ovx {

// Fills the tags "####NAME####" in the texts of a generated mail: what they say about the message in question, its
// sender and the server. One processor for one generated mail: set one context, then replace the tags of each text. It
// looks into the message that it was given.
class FailureTagProcessor {
public:
    static constexpr int countReceivedLines = -1;  // as the hop count: those of the message

    // Without a message.
    void setContext(const IPAddress& fromIp, const EmailAddress& administrator, int hopCount = countReceivedLines);
    // About a message on its way; null counts as none.
    void setContextFromEmail(const IPAddress& fromIp, const EmailAddress& administrator, const Email* email,
                             int hopCount = countReceivedLines);
    // About a stored one, whose envelope the caller knows.
    void setContextFromReader(const IPAddress& fromIp, const EmailAddress& administrator, const MailReader* reader,
                              const std::vector<EmailAddress>& recipients, const EmailAddress& from,
                              int hopCount = countReceivedLines);

    // Takes no more characters of the message's subject: for mails that a stranger can have sent to others.
    void cutSubject(std::size_t most) { longestSubject_ = most; }

    // What only this mail has to tell, by its whole tag with the signs around it.
    void addTag(std::string_view tag, std::string_view value) {
        ownTags_.push_back({std::string(tag), std::string(value)});
    }

    // A tag that means nothing here stays as written, and so does a tag in a value. All values of a text together have
    // the limit of `FilledText`.
    void replaceTags(std::string& text);
    // By the name without its hash signs. Nothing for one that is unknown in this context.
    std::optional<std::string_view> getTagValue(std::string_view name);

private:
    struct Tag;
    static const Tag tags[];

    const Email* email_ = nullptr;
    const MailReader* reader_ = nullptr;
    IPAddress fromIp_;
    EmailAddress administrator_, from_;
    std::vector<EmailAddress> recipients_;
    int hopCount_ = countReceivedLines;
    std::size_t longestSubject_ = std::string::npos;
    std::string currentTime_;
    std::vector<OwnTag> ownTags_;
    std::map<std::string, std::string, std::less<>> values_;  // of the tags that were asked for
};

}  // namespace ovx
