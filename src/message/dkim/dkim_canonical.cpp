#include "message/dkim/dkim_canonical.h"

#include <algorithm>

#include "core/text/base64.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

constexpr std::size_t hashedAtOnce = 65536;

// Whether any blank is a tab or follows another one. Most lines of most mails have none, and this looks at many bytes
// at a time.
bool hasRuns(std::string_view text) {
    unsigned found = 0;
    for (std::size_t i = 1; i < text.size(); ++i)
        found |= unsigned(text[i] == '\t') | (unsigned(text[i] == ' ') & unsigned(text[i - 1] == ' '));
    return found != 0 || text.starts_with('\t');
}

// Adds a text with each run of blanks as one space.
void appendSqueezed(std::string_view text, std::string& out) {
    if (!hasRuns(text)) {
        out += text;
        return;
    }
    const std::size_t start = out.size();
    out.resize(start + text.size());
    char* to = out.data() + start;
    bool wasBlank = false;
    for (const char c : text) {
        const bool isBlank = c == ' ' || c == '\t';
        *to = isBlank ? ' ' : c;
        to += !(isBlank && wasBlank);
        wasBlank = isBlank;
    }
    out.resize(std::size_t(to - out.data()));
}

}  // namespace

std::string canonicalField(std::string_view field, DKIMForm form) {
    if (form == DKIMForm::simple) return std::string(field);
    const std::size_t colon = std::min(field.find(':'), field.size());
    std::string out = toLowerCase(trimRight(field.substr(0, colon))) + ':';
    std::string value(field.substr(std::min(colon + 1, field.size())));
    replaceAll(value, "\r\n", "");
    appendSqueezed(trim(value), out);
    return out;
}

DKIMBodyHash::DKIMBodyHash(DKIMForm form, DigestType type, std::uint64_t mostBytes)
    : form_(form), digest_(type), left_(mostBytes) {}

void DKIMBodyHash::addLine(std::string_view line) {
    if (form_ == DKIMForm::relaxed) line = trimRight(line);
    if (line.empty()) {
        ++emptyLines_;
        return;
    }
    addEmptyLines();
    if (form_ == DKIMForm::relaxed)
        appendSqueezed(line, buffer_);
    else
        buffer_ += line;
    buffer_ += "\r\n";
    isEmpty_ = false;
    if (buffer_.size() >= hashedAtOnce) flush();
}
void DKIMBodyHash::addEmptyLines() {
    for (; emptyLines_ > 0; --emptyLines_) {
        buffer_ += "\r\n";
        if (buffer_.size() >= hashedAtOnce) flush();
    }
}
void DKIMBodyHash::flush() {
    const std::string_view counting =
        std::string_view(buffer_).substr(0, std::size_t(std::min<std::uint64_t>(left_, buffer_.size())));
    digest_.add(counting);
    left_ -= counting.size();
    buffer_.clear();
}
std::string DKIMBodyHash::finish() {
    if (isEmpty_ && form_ == DKIMForm::simple) buffer_ += "\r\n";  // RFC 6376 3.4.3
    flush();
    return base64Encode(digest_.finish());
}

}  // namespace ovx
