#include "smtp/antispam/bayesian_tokenizer.h"

#include <algorithm>

#include "core/crypto/hash.h"
#include "core/files/file_access.h"
#include "core/text/strings.h"
#include "message/email.h"
namespace ovx {
namespace {

struct HeaderStart {
    std::string_view start, prefix;
};
constexpr HeaderStart headers[] = {
    {"From: ", "From*"}, {"Reply-To: ", "Reply-To*"},       {"To: ", "To*"},
    {"Cc: ", "Cc*"},     {"Return-Path: ", "Return-Path*"}, {"Subject: ", "Subject*"},
};
constexpr std::string_view partHeaderPrefix = "Sub*", linkPrefix = "URL*";

bool isWordChar(char c) {
    const char lower = lowerAscii(c);
    return (lower >= 'a' && lower <= 'z') || isDigit(c) || c == '!' || c == '$' || c == '\'' || c == '-';
}
// A point or comma belongs to a number when digits stand on both sides.
bool isInWord(std::string_view line, std::size_t at) {
    if (isWordChar(line[at])) return true;
    const bool isMark = line[at] == '.' || line[at] == ',';
    return isMark && at > 0 && at + 1 < line.size() && isDigit(line[at - 1]) && isDigit(line[at + 1]);
}

// Notices the start of a link while it is fed a line byte by byte.
class LinkStart {
public:
    explicit constexpr LinkStart(std::string_view start) : start_(start) {}
    bool isCompletedBy(char c) {
        matched_ = lowerAscii(c) == start_[matched_] ? matched_ + 1 : 0;
        if (matched_ < start_.size()) return false;
        matched_ = 0;
        return true;
    }

private:
    std::string_view start_;
    std::size_t matched_ = 0;
};

// Mail that other programs saved may end its lines with LF alone.
bool hasBareLines(std::string_view path) {
    BufferedFile file;
    if (!file.open(path, FileOpen::read)) return false;
    const std::string_view start = file.ahead();
    const auto end = start.find('\n');
    return end != start.npos && (end == 0 || start[end - 1] != '\r');
}
// The message as it would arrive from a client.
EmailPtr receiveFile(std::string_view path) {
    EmailPtr mail = createEmail(false, {});
    FileAccessTxt file;
    file.allowBareLF();
    if (!mail || !file.open(path)) return nullptr;
    for (std::string line; file.readLine(line);)
        if (!mail->appendLine(line)) return nullptr;
    return !file.hasFailed() && mail->finishData() ? std::move(mail) : nullptr;
}

bool endsLink(char c) { return c == ' ' || c == '\t' || c == '"' || c == '<' || c == '>'; }

}  // namespace

BayesToken::BayesToken(std::string_view text) : hash(hashOf(text)), text(text.substr(0, mostBytes)) {}
std::uint32_t BayesToken::hashOf(std::string_view text) { return hashText(text.substr(0, mostBytes)); }

bool BayesianTokenizer::tokenizeFile(std::string_view path) {
    if (hasBareLines(path)) {
        const EmailPtr mail = receiveFile(path);
        return mail && tokenizeMail(mail->getReader());
    }
    MailReader mail;
    return mail.readFile(path) && tokenizeMail(mail);
}

bool BayesianTokenizer::tokenizeMail(MailReader& mail) {
    tokens_.clear();
    places_.clear();
    if (!mail.beginLineReading()) return false;
    readHeader(mail);
    if (mail.isMultipart())
        readParts(mail);
    else
        readLines(mail, UINT64_MAX, {});
    mail.endLineReading();
    std::ranges::sort(tokens_, {}, [](const Count& c) { return c.token.hash; });
    return true;
}

void BayesianTokenizer::readHeader(MailReader& mail) {
    std::string_view prefix;
    while (mail.readNextLine(line_) && !line_.empty()) {
        std::string_view text = line_;
        if (text[0] != ' ' && text[0] != '\t') {  // else the header before goes on
            const auto* known =
                std::ranges::find_if(headers, [&](const HeaderStart& h) { return startsWithNoCase(text, h.start); });
            const auto colon = text.find(": ");
            prefix = known == std::end(headers) ? std::string_view() : known->prefix;
            if (colon != text.npos) text.remove_prefix(colon + 2);
        }
        addLine(text, prefix, false);
    }
}

// The headers of all parts, and what is shown as the message.
void BayesianTokenizer::readParts(MailReader& mail) {
    for (int part = 1; part < mail.getPartCount(); ++part) {
        if (!mail.seekToPart(part)) return;
        readLines(mail, mail.getPartHeaderLineCount(part), partHeaderPrefix);
        if (part == mail.getHtmlPartIndex() || part == mail.getTextPartIndex())
            readLines(mail, mail.getPartBodyLineCount(part), {});
    }
}

void BayesianTokenizer::readLines(MailReader& mail, std::uint64_t count, std::string_view prefix) {
    for (; count > 0 && mail.readNextLine(line_); --count) addLine(line_, prefix, prefix.empty());
}

void BayesianTokenizer::addLine(std::string_view line, std::string_view prefix, bool findLinks) {
    LinkStart http("http://"), ftp("ftp://");
    bool inLink = false;
    std::size_t word = 0;  // where it begins
    for (std::size_t i = 0; i < line.size(); ++i) {
        if (!isInWord(line, i)) {
            addWord(inLink ? linkPrefix : prefix, line.substr(word, i - word));
            word = i + 1;
        }
        if (!findLinks || (inLink && !endsLink(line[i]))) continue;
        const bool isHttp = http.isCompletedBy(line[i]), isFtp = ftp.isCompletedBy(line[i]);
        inLink = isHttp || isFtp;
    }
    addWord(inLink ? linkPrefix : prefix, line.substr(word));
}

void BayesianTokenizer::addWord(std::string_view prefix, std::string_view word) {
    if (isAllDigits(word)) return;  // the empty word too
    text_.assign(prefix).append(word.substr(0, BayesToken::mostBytes));
    const auto found = places_.find(BayesToken::hashOf(text_));
    if (found != places_.end()) {
        ++tokens_[found->second].count;
    } else if (tokens_.size() < maxTokens_) {
        tokens_.push_back({BayesToken(text_), 1});
        places_.emplace(tokens_.back().token.hash, tokens_.size() - 1);
    }
}

}  // namespace ovx
