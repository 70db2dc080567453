#pragma once
#include <string_view>
#include <vector>

#include "core/logging.h"
#include "filtering/filter_tag_context.h"
#include "filtering/records/filter_action_settings.h"
#include "message/email.h"
#include "server/records/gen_systems.h"
namespace ovx {
class MailConverter;

// Carries out one action of a rule or a scanner. It reports no failure but in the log: the next action follows in any
// case. All three references outlive it.
class FilterAction {
public:
    FilterAction(const FilterActionSettings& settings, const FilterTagContext& tags, GenSystems& systems, Logging log)
        : settings_(settings), tags_(tags), systems_(systems), log_(std::move(log)) {}

    enum class Then { goOn, stopFiltering };
    // Changes, replaces or deletes the message, or adds a new one to `newMails`. Without a message nothing is left to
    // do but to stop.
    Then run(EmailPtr& mail, std::vector<EmailPtr>& newMails) const;

protected:
    void perform(EmailPtr& mail) const;  // on the message itself
    // Null when there is nobody to write to, and on failure.
    EmailPtr createMail(const Email& mail) const;  // sends, replies, writes to the recipients
    EmailPtr createCopy(const Email& mail) const;

    void rewrite(EmailPtr& mail, const MailConverter& converter) const;
    void addStripNotice(MailConverter& converter) const;
    std::string fill(const Email& mail, const MultiLineText& text) const { return tags_.fillTags(mail, text.text); }

    const FilterActionSettings& settings_;
    const FilterTagContext& tags_;
    GenSystems& systems_;
    const Logging log_;

private:
    void addRecipients(Email& mail) const;
    void removeRecipients(Email& mail, bool putNewOne) const;
    void editHeader(EmailPtr& mail) const;
    void copyAttachments(const Email& mail) const;
    void addTextToFile(const Email& mail) const;
    void removeCustomEvents(Email& mail) const;
    void convertToHtml(EmailPtr& mail) const;
};

// One action of a scanner, which also knows what it found: part numbers as MailReader counts them, none for the message
// as a whole.
class AntivirusFilterAction : public FilterAction {
public:
    AntivirusFilterAction(const AntivirusFilterActionSettings& settings, const FilterTagContext& tags,
                          GenSystems& systems, Logging log)
        : FilterAction(settings, tags, systems, std::move(log)), antivirusSettings_(settings) {}

    Then run(EmailPtr& mail, std::vector<EmailPtr>& newMails, const std::vector<int>& infectedParts) const;

private:
    void performOnInfectedParts(EmailPtr& mail, const std::vector<int>& infectedParts) const;
    const AntivirusFilterActionSettings& antivirusSettings_;
};

}  // namespace ovx
