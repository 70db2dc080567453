#include "message/compose/failure_tag_processor.h"

#include <algorithm>

#include "core/text/strings.h"
#include "core/time/mail_dates.h"
namespace ovx {
namespace {

constexpr std::string_view hashes = "####";

// How the entries of a list stand in a text.
struct Commas {
    static constexpr std::string_view separator = ", ";
    static std::string entry(const std::string& text) { return text; }
};
struct Lines : Commas {
    static constexpr std::string_view separator = "\r\n";
};
struct HeaderLines {  // of a folded header field
    static constexpr std::string_view separator = ",\r\n\t";
    static std::string entry(const std::string& text) { return "<" + text + ">"; }
};

// More than a text takes is not needed.
template <class Form>
std::string join(const std::vector<std::string>& entries) {
    std::string out;
    for (const std::string& entry : entries) {
        if (out.size() > FilledText::mostOfValues) break;
        if (!out.empty()) out += Form::separator;
        out += Form::entry(entry);
    }
    return out;
}
template <class Form>
std::string join(const std::vector<EmailAddress>& list) {
    std::vector<std::string> addresses;
    for (const EmailAddress& address : list) addresses.push_back(address.getAddress());
    return join<Form>(addresses);
}

std::string firstCharacters(std::string text, std::size_t most) {
    for (std::size_t i = 0, count = 0; i < text.size(); ++i)
        if ((text[i] & 0xC0) != 0x80 && ++count > most) text.resize(i);
    return text;
}

using CopyAddresses = void (MailReader::*)(std::vector<EmailAddress>&) const;
template <class Form, CopyAddresses copy>
std::string joinHeader(const MailReader& reader) {
    std::vector<EmailAddress> list;
    (reader.*copy)(list);
    return join<Form>(list);
}

template <class Form>
std::string joinAttachments(const MailReader& reader) {
    std::vector<std::string> names;
    for (int i = 0; i < reader.getPartCount(); ++i)
        if (auto name = reader.getPartFileName(i, PartNames::attachments)) names.push_back(std::move(*name));
    return join<Form>(names);
}

}  // namespace

// What a tag says, and what there must be for it to say something.
struct FailureTagProcessor::Tag {
    enum Needs { nothing, hopCount, reader, email };
    using Value = std::string (*)(const FailureTagProcessor&);

    std::string_view name;
    Needs needs;
    Value value;

    // A stored message has lost what was found on its way: such tags are empty there.
    template <auto member>
    static std::string personal(const FailureTagProcessor& p) {
        return p.email_ ? p.email_->fromPersonalData().*member : std::string();
    }
    template <class Form, auto get>
    static std::string ofEmail(const FailureTagProcessor& p) {
        return p.email_ ? join<Form>((p.email_->*get)()) : std::string();
    }
    template <auto valueOf>
    static std::string ofReader(const FailureTagProcessor& p) {
        return valueOf(*p.reader_);
    }
};

using Processor = FailureTagProcessor;
using Reader = MailReader;
using Person = SenderPersonalData;

// clang-format off
const FailureTagProcessor::Tag FailureTagProcessor::tags[] = {
    // Whoever composes the mail replaces this one later.
    {"ORIGHEADERTEXT", Tag::nothing, [](const Processor&) -> std::string { return "####ORIGHEADERTEXT####"; }},

    {"SMTPFROMHOST", Tag::reader, [](const Processor& p) { return p.email_ ? p.email_->getSMTPFromHost() : ""; }},
    {"FROMADDRESS",  Tag::reader, [](const Processor& p) { return p.from_.getAddress(); }},
    {"FROMPERSONALDATADISPLAYNAME",  Tag::reader, Tag::personal<&Person::displayName>},
    {"FROMPERSONALDATAEMAILADDRESS", Tag::reader, Tag::personal<&Person::emailAddress>},
    {"FROMPERSONALDATAFIRSTNAME",    Tag::reader, Tag::personal<&Person::firstName>},
    {"FROMPERSONALDATASURNAME",      Tag::reader, Tag::personal<&Person::surname>},
    {"FROMPERSONALDATAORGANIZATION", Tag::reader, Tag::personal<&Person::organisation>},
    {"FROMPERSONALDATADEPARTMENT",   Tag::reader, Tag::personal<&Person::department>},
    {"FROMPERSONALDATASTREET",       Tag::reader, Tag::personal<&Person::street>},
    {"FROMPERSONALDATACITY",         Tag::reader, Tag::personal<&Person::city>},
    {"FROMPERSONALDATASTATE",        Tag::reader, Tag::personal<&Person::state>},
    {"FROMPERSONALDATACOUNTRY",      Tag::reader, Tag::personal<&Person::country>},
    {"FROMPERSONALDATAPOSTCODE",     Tag::reader, Tag::personal<&Person::postcode>},
    {"FROMPERSONALDATATELEPHONE",    Tag::reader, Tag::personal<&Person::telephone>},
    {"FROMPERSONALDATADESCRIPTION",  Tag::reader, Tag::personal<&Person::description>},
    {"STRIPPEDPARTSCOMMALIST", Tag::reader, Tag::ofEmail<Commas, &Email::getStrippedParts>},
    {"STRIPPEDPARTSLIST",      Tag::reader, Tag::ofEmail<Lines, &Email::getStrippedParts>},
    {"CUSTOMEVENTSCOMMALIST",  Tag::reader, Tag::ofEmail<Commas, &Email::getCustomEvents>},
    {"CUSTOMEVENTSLIST",       Tag::reader, Tag::ofEmail<Lines, &Email::getCustomEvents>},
    {"SPFRESULT", Tag::reader, [](const Processor& p) { return std::string(p.email_ ? spfResultName(p.email_->getSPFResult()) : ""); }},
    {"SPFREASON", Tag::reader, [](const Processor& p) { return p.email_ ? p.email_->getSPFReason() : ""; }},
    {"DKIMRESULT",       Tag::email, [](const Processor& p) { return std::string(p.email_->getDKIMResult().getOutcomeText()); }},
    {"DKIMRESULTDETAIL", Tag::email, [](const Processor& p) { return std::string(p.email_->getDKIMResult().getDetailText()); }},
    {"DKIMSELECTOR",     Tag::email, [](const Processor& p) { return p.email_->getDKIMResult().selector; }},
    {"DKIMDOMAIN",       Tag::email, [](const Processor& p) { return p.email_->getDKIMResult().domain; }},

    {"HEADERFROMADDRESS",    Tag::reader, [](const Processor& p) { return p.reader_->getFromAddress().getAddress(); }},
    {"HEADERREPLYTOADDRESS", Tag::reader, [](const Processor& p) { return p.reader_->getReplyToAddress().getAddress(); }},
    {"SENTTIME", Tag::reader, [](const Processor& p) { return p.reader_->getEnvelope().getDate(); }},
    {"SIZEKB",   Tag::reader, [](const Processor& p) { return uintToString((p.reader_->getTotalSize() + 512) / 1024); }},
    {"SIZE",     Tag::reader, [](const Processor& p) { return uintToString(p.reader_->getTotalSize()); }},
    {"SUBJECT",  Tag::reader, [](const Processor& p) { return firstCharacters(controlCharactersToBlanks(p.reader_->getDecodedSubject()), p.longestSubject_); }},
    {"TOADDRESSCOMMALIST",  Tag::reader, [](const Processor& p) { return join<Commas>(p.recipients_); }},
    {"TOADDRESSLIST",       Tag::reader, [](const Processor& p) { return join<Lines>(p.recipients_); }},
    {"TOHEADERADDRESSLIST", Tag::reader, [](const Processor& p) { return join<HeaderLines>(p.recipients_); }},
    {"HEADERTOADDRESSCOMMALIST",   Tag::reader, Tag::ofReader<joinHeader<Commas, &Reader::copyToAddresses>>},
    {"HEADERTOADDRESSLIST",        Tag::reader, Tag::ofReader<joinHeader<Lines, &Reader::copyToAddresses>>},
    {"HEADERTOHEADERADDRESSLIST",  Tag::reader, Tag::ofReader<joinHeader<HeaderLines, &Reader::copyToAddresses>>},
    {"HEADERCCADDRESSCOMMALIST",   Tag::reader, Tag::ofReader<joinHeader<Commas, &Reader::copyCcAddresses>>},
    {"HEADERCCADDRESSLIST",        Tag::reader, Tag::ofReader<joinHeader<Lines, &Reader::copyCcAddresses>>},
    {"HEADERCCHEADERADDRESSLIST",  Tag::reader, Tag::ofReader<joinHeader<HeaderLines, &Reader::copyCcAddresses>>},
    {"HEADERBCCADDRESSCOMMALIST",  Tag::reader, Tag::ofReader<joinHeader<Commas, &Reader::copyBccAddresses>>},
    {"HEADERBCCADDRESSLIST",       Tag::reader, Tag::ofReader<joinHeader<Lines, &Reader::copyBccAddresses>>},
    {"HEADERBCCHEADERADDRESSLIST", Tag::reader, Tag::ofReader<joinHeader<HeaderLines, &Reader::copyBccAddresses>>},
    {"ATTACHMENTSCOMMALIST", Tag::reader, Tag::ofReader<joinAttachments<Commas>>},
    {"ATTACHMENTSLIST",      Tag::reader, Tag::ofReader<joinAttachments<Lines>>},

    {"HOPCOUNT", Tag::hopCount, [](const Processor& p) { return intToString(p.hopCount_); }},
    {"HOPCOUNT", Tag::reader,   [](const Processor& p) { return intToString(p.reader_->getEnvelope().getTraceCount()); }},
    {"IP",            Tag::nothing, [](const Processor& p) { return p.fromIp_.toString(); }},
    {"FROMIP",        Tag::nothing, [](const Processor& p) { return p.fromIp_.toString(); }},
    {"REVERSEFROMIP", Tag::nothing, [](const Processor& p) { return p.fromIp_.toReversedText(); }},
    {"CURRENTTIME",   Tag::nothing, [](const Processor& p) { return p.currentTime_; }},
    {"ADMINEMAIL",    Tag::nothing, [](const Processor& p) { return p.administrator_.getAddress(); }},
    {"BAYESIANSCORE", Tag::nothing, [](const Processor& p) {
        const bool isScored = p.email_ && p.email_->hasBayesianScore();
        return isScored ? floatToString(p.email_->getBayesianScore(), 2) : "Unknown";
    }},
};
// clang-format on

void FailureTagProcessor::setContext(const IPAddress& fromIp, const EmailAddress& administrator, int hopCount) {
    *this = {};
    fromIp_ = fromIp;
    administrator_ = administrator;
    hopCount_ = hopCount;
    currentTime_ = currentDateRfc822(true, true);
}
void FailureTagProcessor::setContextFromEmail(const IPAddress& fromIp, const EmailAddress& administrator,
                                              const Email* email, int hopCount) {
    setContext(fromIp, administrator, hopCount);
    if (!email) return;
    email_ = email;
    reader_ = &email->getReader();
    from_ = email->getEnvelopeSender();
    std::ranges::copy_if(email->getRecipients(), std::back_inserter(recipients_), &Recipient::concernsSender);
}
void FailureTagProcessor::setContextFromReader(const IPAddress& fromIp, const EmailAddress& administrator,
                                               const MailReader* reader, const std::vector<EmailAddress>& recipients,
                                               const EmailAddress& from, int hopCount) {
    setContext(fromIp, administrator, hopCount);
    reader_ = reader;
    from_ = from;
    recipients_ = recipients;
}

std::optional<std::string_view> FailureTagProcessor::getTagValue(std::string_view name) {
    if (const auto known = values_.find(name); known != values_.end()) return known->second;
    const auto isServed = [&](const Tag& tag) {
        if (tag.name != name) return false;
        switch (tag.needs) {
            case Tag::nothing: return true;
            case Tag::hopCount: return hopCount_ != countReceivedLines;
            case Tag::reader: return reader_ != nullptr;
            case Tag::email: return email_ != nullptr;
        }
        return false;
    };
    const auto tag = std::find_if(std::begin(tags), std::end(tags), isServed);
    if (tag == std::end(tags)) return {};
    return values_.emplace(name, tag->value(*this)).first->second;
}

void FailureTagProcessor::replaceTags(std::string& text) {
    FilledText out;
    const std::string_view all = text;
    std::size_t copied = 0;
    for (std::size_t open = all.find(hashes); open != all.npos;) {
        const std::size_t nameBegin = open + hashes.size();
        const std::size_t nameEnd = all.find('#', nameBegin);
        if (nameEnd == all.npos) break;
        std::size_t behind = nameEnd;
        while (behind < all.size() && all[behind] == '#' && behind - nameEnd < hashes.size()) ++behind;
        if (behind - nameEnd == hashes.size() && nameEnd > nameBegin) {
            if (const auto value = getTagValue(all.substr(nameBegin, nameEnd - nameBegin))) {
                out.append(all.substr(copied, open - copied), ownTags_);
                out.appendValue(*value);
                copied = behind;
            }
        }
        open = all.find(hashes, behind);
    }
    out.append(all.substr(copied), ownTags_);
    text = out.take();
}

}  // namespace ovx
