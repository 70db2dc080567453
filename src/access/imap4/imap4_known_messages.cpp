/*
 * Remembers envelopes, structures and header fields of messages in memory, in two generations.
 * What is stored or found goes to recent_; once its estimated size passes the limit, recent_
 * becomes older_ and the former older_ is dropped, so messages nobody asks for fade out. The keep
 * methods lock mutex_, while findFacts takes no lock though it may change both tables, so its
 * caller has to hold it.
 */
#include "access/imap4/imap4_known_messages.h"

#include <utility>
namespace ovx {
namespace {

constexpr std::size_t mostRecentBytes = 64'000'000;

std::size_t sizeOf(const IMAP4Structure& structure) {
    constexpr std::size_t id = 8;
    return sizeof structure + structure.body.size() + structure.bodyStructure.size() +
           structure.parts.size() * (sizeof(IMAP4Structure::Part) + id);
}
std::size_t sizeOf(const IMAP4KnownMessages::Fields& fields) { return sizeof fields + fields.size(); }

}  // namespace

std::string IMAP4KnownMessages::nameOf(const MailState& mail) {
    return (mail.folder ? *mail.folder : "") + std::to_string(mail.uid) + '_' + mail.getSuffix();
}

IMAP4KnownMessages::Facts& IMAP4KnownMessages::entry(const MailState& mail) {
    const auto [at, isNew] = recent_.try_emplace(nameOf(mail));
    if (isNew) {
        // Facts from the older generation move over whole, and their size is counted anew because
        // recentBytes_ covers recent_ alone.
        if (const auto old = older_.extract(at->first)) at->second = std::move(old.mapped());
        const Facts& facts = at->second;
        recentBytes_ += sizeof(Table::value_type) + at->first.size() + facts.envelope.size() +
                        (facts.structure ? sizeOf(*facts.structure) : 0) + (facts.fields ? sizeOf(*facts.fields) : 0);
    }
    return at->second;
}
void IMAP4KnownMessages::forgetOldest() {
    if (recentBytes_ <= mostRecentBytes) return;
    older_ = std::exchange(recent_, {});
    recentBytes_ = 0;
}

const IMAP4KnownMessages::Facts* IMAP4KnownMessages::findFacts(const MailState& mail) {
    // Done before the search, so that the returned pointer is not into a table dropped by this
    // same call.
    forgetOldest();
    const std::string name = nameOf(mail);
    if (const auto at = recent_.find(name); at != recent_.end()) return &at->second;
    return older_.contains(name) ? &entry(mail) : nullptr;
}
void IMAP4KnownMessages::keepEnvelope(const MailState& mail, std::string envelope) {
    const std::scoped_lock lock(mutex_);
    recentBytes_ += envelope.size();
    entry(mail).envelope = std::move(envelope);
    forgetOldest();
}
void IMAP4KnownMessages::keepStructure(const MailState& mail, std::shared_ptr<const IMAP4Structure> structure) {
    const std::scoped_lock lock(mutex_);
    // Measured before the move, which leaves the pointer empty.
    recentBytes_ += sizeOf(*structure);
    entry(mail).structure = std::move(structure);
    forgetOldest();
}
void IMAP4KnownMessages::keepFields(const MailState& mail, std::shared_ptr<const Fields> fields) {
    const std::scoped_lock lock(mutex_);
    recentBytes_ += sizeOf(*fields);
    entry(mail).fields = std::move(fields);
    forgetOldest();
}

}  // namespace ovx
