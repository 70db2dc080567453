#include "message/mime/mail_header.h"

#include "core/text/strings.h"
namespace ovx {
namespace {

constexpr std::size_t longestReadField = 10240, longestReadLine = 65536;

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
    const bool goesOn = !line.empty() && (startsWithBlank(line) || (expectsMore_ && !looksLikeFieldStart(line)));
    if (goesOn) {
        if (pendingField_.size() >= longestReadField) {
            if (flagsOverlongField(pendingField_)) overflow_ = true;
            return true;
        }
        pendingField_.append(" ").append(trimLeft(line).substr(0, longestReadLine));
        if (!isBlank(line)) expectsMore_ = endsWithComma(line);
        return true;
    }
    completeField();
    pendingField_ = line.substr(0, longestReadLine);
    expectsMore_ = endsWithComma(line);
    complete_ = line.empty();
    if (complete_) pendingField_.shrink_to_fit();
    return !complete_;
}
void MailHeader::finish() {
    if (!complete_) (void)addLine({});
}
void MailHeader::reset() {
    pendingField_.clear();
    expectsMore_ = complete_ = overflow_ = false;
    contentType_ = disposition_ = {};
    contentLength_ = 0;
    for (std::string* text : {&transferEncoding_, &contentId_, &description_, &md5_, &language_, &location_})
        text->clear();
}

std::size_t MailHeader::countKeptBytes() const {
    std::size_t bytes = 0;
    for (const std::string* text : {&transferEncoding_, &contentId_, &description_, &md5_, &language_, &location_})
        bytes += text->size();
    for (const ContentValue* value : {&contentType_, &disposition_}) {
        bytes += value->main.size() + value->sub.size();
        for (const HeaderParameter& p : value->parameters) bytes += sizeof p + p.name.size() + p.value.size();
    }
    return bytes;
}

void MailHeader::completeField() {
    if (pendingField_.empty()) return;
    std::string_view value;
    const auto is = [&](std::string_view name) {
        if (!startsWithNoCase(pendingField_, name)) return false;
        value = trim(std::string_view(pendingField_).substr(name.size()));
        return true;
    };
    if (!startsWithNoCase(pendingField_, "Content-")) {
        handleOtherField(pendingField_);
    } else if (is("Content-Type:")) {
        contentType_ = parseContentValue(value);
        if (contentType_.parameters.empty()) contentType_.parameters.push_back({"charset", "us-ascii"});
    } else if (is("Content-Disposition:")) {
        disposition_ = parseContentValue(value);
        disposition_.main += disposition_.sub;
    } else if (is("Content-Transfer-Encoding:")) {
        transferEncoding_ = firstWord(value);
    } else if (is("Content-Length:")) {
        if (isAllDigits(value)) contentLength_ = textToULong(value);
    } else if (is("Content-ID:")) {
        (void)extractBetween(value, '<', '>', value);
        contentId_ = value;
    } else if (is("Content-Description:")) {
        description_ = value;
    } else if (is("Content-MD5:")) {
        md5_ = value;
    } else if (is("Content-Language:")) {
        language_ = value;
    } else if (is("Content-Location:")) {
        location_ = value;
    } else {
        handleOtherField(pendingField_);
    }
}

bool MailHeader::isType(std::string_view type) const { return equalsNoCase(getMediaType(), type); }
bool MailHeader::isType(std::string_view type, std::string_view subtype) const {
    return isType(type) && equalsNoCase(getMediaSubtype(), subtype);
}
const std::string* MailHeader::findContentTypeParameter(std::string_view name) const {
    return findParameter(contentType_.parameters, name);
}
const std::string* MailHeader::findDispositionParameter(std::string_view name) const {
    return findParameter(disposition_.parameters, name);
}
void MailHeader::setDefaultType(std::string_view type, std::string_view subtype) {
    if (getMediaType().empty()) contentType_.main = type, contentType_.sub = subtype;
}

}  // namespace ovx
