#include "message/mime/mail_header.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {

constexpr std::size_t longestReadLine = 65536;

const std::string* findParameter(const std::vector<HeaderParameter>& list, std::string_view name) {
    for (const auto& parameter : list)
        if (equalsNoCase(parameter.name, name)) return &parameter.value;
    return nullptr;
}

// As mail programs read it: without comments, quotes and whatever follows.
std::string firstWord(std::string_view value) {
    std::string text = stripParenComments(value);
    text.erase(0, text.find_first_not_of(" \t\""));
    return text.substr(0, text.find_first_of(" \t\";"));
}
bool isKnownEncoding(std::string_view name) {
    constexpr std::string_view known[] = {"", "7bit", "8bit", "binary", "quoted-printable", "base64"};
    return std::ranges::any_of(known, [&](std::string_view encoding) { return equalsNoCase(encoding, name); });
}

std::size_t bytesOf(const std::string& text) { return text.size(); }
std::size_t bytesOf(const ContentValue& value) {
    std::size_t bytes = value.main.size() + value.sub.size();
    for (const auto* list : {&value.parameters, &value.repeats})
        for (const HeaderParameter& p : *list) bytes += sizeof p + p.name.size() + p.value.size();
    return bytes;
}

}  // namespace

bool MailHeader::read(MessageLines& lines, int skipLines) {
    std::string_view line;
    for (; skipLines > 0; --skipLines)
        if (!lines.nextStart(line)) return false;
    while (lines.nextStart(line) && addLine(line)) continue;
    finish();
    return !lines.hasFailed();
}
bool MailHeader::readFile(std::string_view path, int skipLines) {
    MessageLines lines;
    return lines.open(path) && read(lines, skipLines);
}

bool MailHeader::addLine(std::string_view line) {
    // Address lists lose the blank in front of their next line now and then.
    const bool lostBlank = expectsMore_ && !startsWithBlank(line) && !looksLikeFieldStart(line);
    if (!line.empty() && (startsWithBlank(line) || lostBlank)) {
        if (lostBlank) isOdd_ = true;
        isFolded_ = true;
        if (pendingField_.size() >= longestField_) {
            isCut_ = true;
            return true;
        }
        pendingField_.append(" ").append(trimLeft(line).substr(0, std::max(longestReadLine, longestField_)));
        if (!isBlank(line)) expectsMore_ = endsWithComma(line);
        return true;
    }
    completeField();
    pendingField_ = line.substr(0, std::max(longestReadLine, longestField_));
    isCut_ = pendingField_.size() < line.size();
    isFolded_ = false;
    expectsMore_ = endsWithComma(line);
    complete_ = line.empty();
    if (complete_) pendingField_.shrink_to_fit();
    return !complete_;
}
void MailHeader::finish() {
    if (!complete_) (void)addLine({});
}
void MailHeader::reset() { *this = MailHeader(longestField_); }

std::size_t MailHeader::countKeptBytes() const {
    std::size_t bytes = 0;
    const auto count = [&](const auto& value) { bytes += sizeof value + bytesOf(value); };
    for (const auto* text : {&transferEncoding_, &contentId_, &description_, &md5_, &language_, &location_})
        text->forEach(count);
    for (const auto* value : {&contentType_, &disposition_}) value->forEach(count);
    return bytes;
}

struct MailHeader::BodyField {
    std::string_view name;
    void (*take)(MailHeader& h, const HeaderField& field);
};
// clang-format off
const MailHeader::BodyField MailHeader::bodyFields[] = {
    {"Content-Type", [](MailHeader& h, const HeaderField& field) {
        ContentValue type = parseContentValue(field.value);
        if (type.sub.empty()) type.isOdd = true;
        if (type.parameters.empty()) type.parameters.push_back({"charset", "us-ascii"});
        h.contentType_.add(std::move(type));
    }},
    {"Content-Disposition", [](MailHeader& h, const HeaderField& field) {
        ContentValue disposition = parseContentValue(field.value);
        disposition.main += std::exchange(disposition.sub, {});
        h.disposition_.add(std::move(disposition));
    }},
    {"Content-Transfer-Encoding", [](MailHeader& h, const HeaderField& field) {
        if (field.isLoose || !isKnownEncoding(field.value)) h.isOdd_ = true;
        h.transferEncoding_.add(firstWord(field.value));
    }},
    {"Content-Length", [](MailHeader& h, const HeaderField& field) {
        if (isAllDigits(field.value)) h.contentLength_.add(textToULong(field.value));
    }},
    {"Content-ID", [](MailHeader& h, const HeaderField& field) {
        std::string_view id = field.value;
        (void)extractBetween(id, '<', '>', id);
        h.contentId_.add(std::string(id));
    }},
    {"Content-Description", [](auto& h, auto& field) { h.description_.add(std::string(field.value)); }},
    {"Content-MD5",         [](auto& h, auto& field) { h.md5_.add(std::string(field.value)); }},
    {"Content-Language",    [](auto& h, auto& field) { h.language_.add(std::string(field.value)); }},
    {"Content-Location",    [](auto& h, auto& field) { h.location_.add(std::string(field.value)); }},
};
// clang-format on

void MailHeader::completeField() {
    if (pendingField_.empty()) return;
    if (!looksLikeFieldStart(pendingField_) || pendingField_.find('\r') != std::string::npos) isOdd_ = true;
    HeaderField field = splitHeaderField(pendingField_);
    field.isCut = isCut_;
    field.isLoose = isFolded_ || isBlankChar(pendingField_.back());
    if (isCut_ && flagsOverlongField(field.name)) overflow_ = true;
    const auto known = startsWithNoCase(field.name, "Content-")
                           ? std::ranges::find_if(bodyFields, [&](auto& f) { return equalsNoCase(f.name, field.name); })
                           : std::end(bodyFields);
    if (known == std::end(bodyFields)) return handleOtherField(field);
    if (isCut_) isOdd_ = true;
    known->take(*this, field);
}

bool MailHeader::isAmbiguous() const {
    return isOdd_ || contentType_.isAmbiguous() || contentType_.first().isAmbiguous() || disposition_.isAmbiguous() ||
           disposition_.first().isAmbiguous() || transferEncoding_.isAmbiguous();
}
bool MailHeader::isType(std::string_view type) const { return equalsNoCase(getMediaType(), type); }
bool MailHeader::isType(std::string_view type, std::string_view subtype) const {
    return isType(type) && equalsNoCase(getMediaSubtype(), subtype);
}
const std::string* MailHeader::findContentTypeParameter(std::string_view name) const {
    return findParameter(getContentTypeParameters(), name);
}
const std::string* MailHeader::findDispositionParameter(std::string_view name) const {
    return findParameter(getDispositionParameters(), name);
}
void MailHeader::setDefaultType(std::string_view type, std::string_view subtype) {
    ContentValue& own = contentType_.first();
    if (own.main.empty()) own.main = type, own.sub = subtype;
}

}  // namespace ovx
