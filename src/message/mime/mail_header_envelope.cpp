#include "message/mime/mail_header_envelope.h"

#include <algorithm>

#include "core/text/strings.h"
#include "message/mime/address_list.h"
namespace ovx {
namespace {

constexpr std::size_t mostTraceLines = 20, mostOtherHeaders = 20;

std::string keepOnly(std::string_view characters, std::string_view text) {
    std::string out(text);
    removeInvalidChars(out, {.extra = characters});
    return out;
}
std::string cleanReference(std::string_view characters, std::string_view value) {
    (void)extractBetween(value, '<', '>', value);
    return std::string(trim(keepOnly(characters, value)));
}
std::string plainWord(std::string_view value) { return std::string(trim(stripParenComments(value))); }

}  // namespace

struct MailHeaderEnvelope::KnownField {
    std::string_view name;
    void (*take)(MailHeaderEnvelope& e, const HeaderField& field);
};

// clang-format off
const MailHeaderEnvelope::KnownField MailHeaderEnvelope::knownFields[] = {
    {"Received",    [](auto& e, auto& field) { e.addTraceLine(field.value); }},
    {"Date",        [](auto& e, auto& field) {
        e.date_.add({keepOnly("+-.,: ", field.value), std::string(field.value)});
    }},
    {"Subject",     [](auto& e, auto& field) { e.subject_.add(std::string(field.value)); }},
    {"From",        [](auto& e, auto& field) { e.from_.add(parseFirstAddress(field.value)); }},
    {"Sender",      [](auto& e, auto& field) { e.sender_.add(parseFirstAddress(field.value)); }},
    {"Reply-To",    [](auto& e, auto& field) { e.replyTo_.add(parseFirstAddress(field.value)); }},
    {"To",          [](auto& e, auto& field) { e.addRecipients(e.to_, field); }},
    {"Cc",          [](auto& e, auto& field) { e.addRecipients(e.cc_, field); }},
    {"Bcc",         [](auto& e, auto& field) { e.addRecipients(e.bcc_, field); }},
    {"In-Reply-To", [](auto& e, auto& field) {
        e.inReplyTo_.add({cleanReference("!#$%&'*+-/=?^_`{}|~.,@<>:; ", field.value), std::string(field.value)});
    }},
    {"Message-ID",  [](auto& e, auto& field) {
        e.messageId_.add({cleanReference("!#$%&'*+-/=?^_`{}|~.@<>", field.value), std::string(field.value)});
    }},
    {"X-Priority",  [](auto& e, auto& field) {
        const auto number = textToULong(plainWord(field.value));  // 1 is the most urgent
        e.priority_.add(number < 3 ? highPriority : number == 3 ? normalPriority : lowPriority);
    }},
    {"Importance",  [](auto& e, auto& field) {
        const std::string word = plainWord(field.value);
        if (equalsNoCase(word, "high")) e.priority_.add(highPriority);
        if (equalsNoCase(word, "normal")) e.priority_.add(normalPriority);
        if (equalsNoCase(word, "low")) e.priority_.add(lowPriority);
    }},
    {"X-QBWebMail-Draft", [](auto& e, auto& field) { e.draftNumber_.add(textToULong(plainWord(field.value))); }},
    {"Disposition-Notification-To", [](auto& e, auto& field) { e.readReceipt_.add(parseFirstAddress(field.value)); }},
};
// clang-format on

const MailHeaderEnvelope::KnownField* MailHeaderEnvelope::findKnownField(std::string_view name) {
    for (const KnownField& known : knownFields)
        if (equalsNoCase(name, known.name)) return &known;
    return nullptr;
}

void MailHeaderEnvelope::handleOtherField(const HeaderField& field) {
    if (keepsBodyFieldsAlone_) return;
    if (const KnownField* known = findKnownField(field.name))
        known->take(*this, field);
    else
        addOtherHeader(field);
}
bool MailHeaderEnvelope::flagsOverlongField(std::string_view name) const { return !findKnownField(name); }

void MailHeaderEnvelope::addRecipients(std::vector<EmailAddress>& list, const HeaderField& field) {
    parseAddressList(field.value, list);
    if (field.isCut || list.size() >= mostListedAddresses) moreRecipients_ = true;
}
void MailHeaderEnvelope::addTraceLine(std::string_view value) {
    ++traceCount_;
    if (traceLines_.size() < mostTraceLines) traceLines_.push_back(keepOnly("!#$%&'*+-/=?^_`{}|~.,@():<>[] ", value));
}
void MailHeaderEnvelope::addOtherHeader(const HeaderField& field) {
    if (otherHeaders_.size() >= mostOtherHeaders) {
        moreOtherHeaders_ = true;
        return;
    }
    if (field.name.empty() || countInvalidChars(field.name, {.extra = "!#$%&'*+-^_`{}|~."}) != 0) return;
    otherHeaders_.push_back({std::string(field.name), std::string(field.value)});
}
const std::string* MailHeaderEnvelope::findOtherHeader(std::string_view name) const {
    for (const auto& header : otherHeaders_)
        if (equalsNoCase(header.name, name)) return &header.value;
    return nullptr;
}

std::size_t MailHeaderEnvelope::countKeptBytes() const {
    std::size_t bytes = MailHeader::countKeptBytes();
    const auto countText = [&](const std::string& text) { bytes += text.size(); };
    const auto count = [&](const EmailAddress& a) {
        bytes += sizeof a + a.getAddress().size() + a.getPersonalName().size();
    };
    subject_.forEach(countText);
    for (const auto* text : {&date_, &inReplyTo_, &messageId_})
        text->forEach([&](const CleanedText& t) { countText(t.text), countText(t.written); });
    for (const auto* address : {&from_, &sender_, &replyTo_, &readReceipt_}) address->forEach(count);
    for (const auto* list : {&to_, &cc_, &bcc_}) std::ranges::for_each(*list, count);
    for (const HeaderParameter& other : otherHeaders_) bytes += sizeof other + other.name.size() + other.value.size();
    for (const std::string& line : traceLines_) bytes += sizeof line + line.size();
    return bytes;
}

void MailHeaderEnvelope::reset() { *this = {}; }

}  // namespace ovx
