#pragma once
#include <limits>
#include <utility>
#include <vector>

#include "core/logs/logging.h"
#include "filtering/filter_tag_context.h"
#include "message/email.h"
#include "records/filtering/filter_action_settings.h"
#include "service/gen_systems.h"
namespace ovx {
class MailConverter;

// Carries out one action of a rule or a scanner. What goes wrong stands in the log, and the next action follows. What
// it refers to outlives it.
class FilterAction {
public:
    FilterAction(const FilterActionSettings& settings, const FilterTagContext& tags, GenSystems& systems, Logging log)
        : settings_(settings), tags_(tags), systems_(systems), log_(std::move(log)) {}

    enum class Then { goOn, stopFiltering };
    // Changes, replaces or deletes the message, or adds a new one to `newMails`. Without a message nothing is left to
    // do but to stop.
    Then run(EmailPtr& mail, std::vector<EmailPtr>& newMails) const;

protected:
    [[nodiscard]] bool rewrite(EmailPtr& mail, const MailConverter& converter) const;
    void leaveNotice(MailConverter& converter) const;  // where parts are taken out, when that is set
    void logOutcome(std::string_view description, bool done) const { log_.logResult(logAction, description, done); }
    void logPerformed(std::string_view description, bool done) const;  // with what the disk has against it, if anything

    const FilterActionSettings& settings_;
    const FilterTagContext& tags_;
    GenSystems& systems_;
    const Logging log_;

private:
    static constexpr std::string_view logAction = "Perform Action";

    bool perform(EmailPtr& mail) const;  // on the message itself; false when it did not work
    bool changeHeaderOrParts(EmailPtr& mail) const;
    bool redirect(Email& mail) const;
    // Whose mail it was before has it back when the new ones do not take it.
    std::vector<Recipient> inPlaceOf(const std::vector<Recipient>& former, const std::vector<EmailAddress>& next) const;
    bool addRecipients(const std::vector<Recipient>& recipients, Email& mail) const;
    bool removeRecipients(Email& mail) const;
    bool renameSender(Email& mail) const;
    bool removeCustomEvents(Email& mail) const;
    platform::Done addTextToFile(const Email& mail) const;
    bool copyAttachments(const Email& mail) const;

    void writeMail(const Email& mail, std::vector<EmailPtr>& newMails) const;  // an answer or another new one
    void sendCopy(const Email& mail, std::vector<EmailPtr>& newMails) const;
    std::string bodyText() const;

    static constexpr std::size_t noLimit = std::numeric_limits<std::size_t>::max();  // of recipients
    static void clearAllRecipients(Email& mail);                                     // whole groups and domains too
    // Those that are valid; one that the message names only when the server may write there.
    std::vector<EmailAddress> filledAddresses(const Email& mail, std::size_t first = 0) const;
    bool mayAnswerSender(const Email& mail) const;
    std::string fill(const Email& mail, const MultiLineText& text) const { return tags_.fillTags(mail, text.text); }
};

// An action of a scanner, which also knows what was found: part numbers as MailReader counts them; none means the
// message as a whole.
class AntivirusFilterAction : public FilterAction {
public:
    AntivirusFilterAction(const AntivirusFilterActionSettings& settings, const FilterTagContext& tags,
                          GenSystems& systems, Logging log)
        : FilterAction(settings, tags, systems, std::move(log)), scannerSettings_(settings) {}

    // For the two types that are about infected parts. False when it did not work: what was to be stripped is still in
    // the message.
    [[nodiscard]] bool performOnInfectedParts(EmailPtr& mail, const std::vector<int>& infectedParts) const;

private:
    bool copyInfectedParts(const Email& mail, const std::vector<int>& infectedParts) const;
    const AntivirusFilterActionSettings& scannerSettings_;
};

}  // namespace ovx
