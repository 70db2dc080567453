#include "message/mime/mail_header_envelope.h"

#include "core/text/strings.h"
#include "message/mime/address_list.h"
namespace ovx {
namespace {

constexpr std::size_t mostTraceLines = 20, mostOtherHeaders = 20, longestReference = 10240;

std::string keepOnly(std::string_view characters, std::string_view text) {
    std::string out(text);
    removeInvalidChars(out, {.extra = characters});
    return out;
}
// Several fields of one kind add up; a value without angle brackets replaces what was there.
void addReference(std::string& reference, std::string_view value, std::string_view characters) {
    if (reference.size() >= longestReference) return;
    if (extractBetween(value, '<', '>', value))
        reference += keepOnly(characters, value);
    else
        reference = keepOnly(characters, value);
    reference.resize(trimRight(reference).size());
    if (reference.starts_with(' ')) reference = trim(reference);
}
std::string plainWord(std::string_view value) { return std::string(trim(stripParenComments(value))); }

}  // namespace

struct MailHeaderEnvelope::KnownField {
    std::string_view name;
    void (*take)(MailHeaderEnvelope& e, std::string_view value);
};

// clang-format off
const MailHeaderEnvelope::KnownField MailHeaderEnvelope::knownFields[] = {
    {"Received:",    [](MailHeaderEnvelope& e, std::string_view value) { e.addTraceLine(value); }},
    {"Date:",        [](MailHeaderEnvelope& e, std::string_view value) {
        e.date_ = keepOnly("+-.,: ", value);
        e.written_.date = value;
    }},
    {"Subject:",     [](MailHeaderEnvelope& e, std::string_view value) { e.subject_ = value; }},
    {"From:",        [](MailHeaderEnvelope& e, std::string_view value) { e.from_ = parseFirstAddress(value); }},
    {"Sender:",      [](MailHeaderEnvelope& e, std::string_view value) { e.sender_ = parseFirstAddress(value); }},
    {"Reply-To:",    [](MailHeaderEnvelope& e, std::string_view value) { e.replyTo_ = parseFirstAddress(value); }},
    {"To:",          [](MailHeaderEnvelope& e, std::string_view value) { parseAddressList(value, e.to_); }},
    {"Cc:",          [](MailHeaderEnvelope& e, std::string_view value) { parseAddressList(value, e.cc_); }},
    {"Bcc:",         [](MailHeaderEnvelope& e, std::string_view value) { parseAddressList(value, e.bcc_); }},
    {"In-Reply-To:", [](MailHeaderEnvelope& e, std::string_view value) {
        addReference(e.inReplyTo_, value, "!#$%&'*+-/=?^_`{}|~.,@<>:; ");
        e.written_.inReplyTo = value;
    }},
    {"Message-ID:",  [](MailHeaderEnvelope& e, std::string_view value) {
        addReference(e.messageId_, value, "!#$%&'*+-/=?^_`{}|~.@<>");
        e.written_.messageId = value;
    }},
    {"X-Priority:",  [](MailHeaderEnvelope& e, std::string_view value) {
        const auto number = textToULong(plainWord(value));  // 1 is the most urgent
        e.priority_ = number < 3 ? highPriority : number == 3 ? normalPriority : lowPriority;
    }},
    {"Importance:",  [](MailHeaderEnvelope& e, std::string_view value) {
        const std::string word = plainWord(value);
        if (equalsNoCase(word, "high")) e.priority_ = highPriority;
        if (equalsNoCase(word, "normal")) e.priority_ = normalPriority;
        if (equalsNoCase(word, "low")) e.priority_ = lowPriority;
    }},
    {"X-QBWebMail-Draft:", [](MailHeaderEnvelope& e, std::string_view value) {
        e.draftNumber_ = textToULong(plainWord(value));
    }},
    {"Disposition-Notification-To:", [](MailHeaderEnvelope& e, std::string_view value) {
        e.readReceipt_ = parseFirstAddress(value);
    }},
};
// clang-format on

const MailHeaderEnvelope::KnownField* MailHeaderEnvelope::findKnownField(std::string_view field) {
    for (const KnownField& known : knownFields)
        if (startsWithNoCase(field, known.name)) return &known;
    return nullptr;
}

void MailHeaderEnvelope::handleOtherField(std::string_view field) {
    if (keepsBodyFieldsAlone_) return;
    if (const KnownField* known = findKnownField(field))
        known->take(*this, trim(field.substr(known->name.size())));
    else
        addOtherHeader(field);
}
bool MailHeaderEnvelope::flagsOverlongField(std::string_view field) const { return !findKnownField(field); }

void MailHeaderEnvelope::addTraceLine(std::string_view value) {
    ++traceCount_;
    if (traceLines_.size() < mostTraceLines) traceLines_.push_back(keepOnly("!#$%&'*+-/=?^_`{}|~.,@():<>[] ", value));
}
void MailHeaderEnvelope::addOtherHeader(std::string_view field) {
    if (otherHeaders_.size() >= mostOtherHeaders) {
        moreOtherHeaders_ = true;
        return;
    }
    const auto colon = field.find(':');
    if (colon == std::string_view::npos) return;
    const auto name = trim(field.substr(0, colon));
    if (countInvalidChars(name, {.extra = "!#$%&'*+-^_`{}|~."}) != 0) return;
    otherHeaders_.push_back({std::string(name), std::string(trim(field.substr(colon + 1)))});
}
const std::string* MailHeaderEnvelope::findOtherHeader(std::string_view name) const {
    for (const auto& header : otherHeaders_)
        if (equalsNoCase(header.name, name)) return &header.value;
    return nullptr;
}

std::size_t MailHeaderEnvelope::countKeptBytes() const {
    std::size_t bytes = MailHeader::countKeptBytes();
    for (const std::string* text :
         {&date_, &subject_, &inReplyTo_, &messageId_, &written_.date, &written_.inReplyTo, &written_.messageId})
        bytes += text->size();
    const auto count = [&](const EmailAddress& a) {
        bytes += sizeof a + a.getAddress().size() + a.getPersonalName().size();
    };
    for (const EmailAddress* address : {&from_, &sender_, &replyTo_, &readReceipt_}) count(*address);
    for (const auto* list : {&to_, &cc_, &bcc_})
        for (const EmailAddress& address : *list) count(address);
    for (const HeaderParameter& other : otherHeaders_) bytes += sizeof other + other.name.size() + other.value.size();
    for (const std::string& line : traceLines_) bytes += sizeof line + line.size();
    return bytes;
}

void MailHeaderEnvelope::reset() { *this = {}; }

}  // namespace ovx
