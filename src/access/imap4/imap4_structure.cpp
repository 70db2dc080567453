#include "access/imap4/imap4_structure.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {

// What clients are shown of subjects and personal names, besides letters and digits.
const MailHeaderFilter shownCharacters{.textCharacters = " !#$%&'*+-/=?^_`{}|~.,@():<>",
                                       .nameCharacters = " !#$%&'*+-/=?^_`{}|~.,@():"};

std::string quoteOr(std::string_view missing, std::string_view text) {
    return text.empty() ? std::string(missing) : quoteText(text);
}
std::string quoteOrNil(std::string_view text) { return quoteOr("NIL", text); }

std::string addressText(const EmailAddress& address) {
    const std::string& text = address.getAddress();
    if (text.empty() && address.getPersonalName().empty()) return {};
    const std::string_view local = text.find('@') == text.npos ? text : address.getLocalPart();
    return '(' + quoteOrNil(address.getPersonalName()) + " NIL " + quoteOrNil(local) + ' ' +
           quoteOrNil(address.getDomain()) + ')';
}
std::string addressesText(const std::vector<EmailAddress>& addresses) {
    std::string all;
    for (const EmailAddress& address : addresses) all += addressText(address);
    return all.empty() ? "NIL" : '(' + all + ')';
}
std::string referenceText(const std::string& id) { return id.empty() ? "NIL" : quoteText('<' + id + '>'); }

std::string parametersText(const std::vector<HeaderParameter>& parameters) {
    std::string all;
    for (const HeaderParameter& p : parameters) {
        all += all.empty() ? '(' : ' ';
        all += quoteText(p.name) + ' ' + quoteText(p.value);
    }
    return all.empty() ? "NIL" : all + ')';
}
std::string dispositionText(const MailHeader& header) {
    if (header.getDisposition().empty() || header.getDispositionParameters().empty()) return "NIL";
    return '(' + quoteText(header.getDisposition()) + ' ' + parametersText(header.getDispositionParameters()) + ')';
}

// The reader counts an end for every line, but the file's last one can lack it.
FileRange inFile(std::uint64_t offset, std::uint64_t size, std::uint64_t fileSize) {
    return {offset, std::min(size, fileSize - std::min(fileSize, offset))};
}
FileRange headerOf(const MailReader& message, int part, std::uint64_t fileSize) {
    return inFile(message.getPartHeaderOffset(part), message.getPartHeaderSize(part), fileSize);
}
FileRange bodyOf(const MailReader& message, int part, std::uint64_t fileSize) {
    return inFile(message.getPartBodyOffset(part), message.getPartBodySize(part), fileSize);
}

// Walks along the list of parts once; how deep one lies is told by the dots in its id.
class StructureText {
public:
    StructureText(const MailReader& message, std::uint64_t fileSize, bool isLong)
        : message_(message), fileSize_(fileSize), isLong_(isLong) {}

    // False when attached messages and containers lie too deep in each other.
    bool build(std::string& out) {
        const bool good = addMessage(message_.isMultipart(), -1, 0);
        out = std::move(text_);
        return good;
    }

private:
    int level(int part) const { return int(std::ranges::count(message_.getPartId(part), '.')); }

    bool addMessage(bool isMultipart, int parentLevel, int depth) {
        if (isMultipart) return addMultipart(parentLevel, depth + 1);
        addSinglePart();
        return depth <= IMAP4Structure::mostDepth;
    }

    // Both leave `part_` at the last part that belongs to them.
    bool addMultipart(int parentLevel, int depth) {
        if (depth > IMAP4Structure::mostDepth) return false;
        const int whole = part_++;
        text_ += '(';
        for (; part_ < message_.getPartCount() && level(part_) > parentLevel; ++part_) {
            if (message_.isPartMultipart(part_)) {
                if (!addMultipart(level(part_), depth + 1)) return false;
            } else if (message_.isPartNestedMessage(part_)) {
                if (!addNestedMessage(depth + 1)) return false;
            } else {
                addSinglePart();
            }
        }
        if (--part_ == whole) text_ += "()";

        const MailHeader& header = message_.getPartHeader(whole);
        text_ += ' ' + quoteOr("\"plain\"", header.getMediaSubtype());
        if (isLong_) {
            text_ += ' ' + parametersText(header.getContentTypeParameters());
            text_ += ' ' + dispositionText(header) + ' ' + quoteOrNil(header.getContentLanguage());
        }
        text_ += ')';
        return true;
    }
    bool addNestedMessage(int depth) {
        const int whole = part_++;
        const MailReader& nested = *message_.getPartNestedMessage(whole);
        const MailHeader& header = message_.getPartHeader(whole);
        text_ += '(' + quoteText(header.getMediaType()) + ' ' + quoteText(header.getMediaSubtype()) + ' ';
        addFields(whole, parametersText(header.getContentTypeParameters()));
        text_ += ' ' + buildEnvelope(nested.getEnvelope()) + ' ';
        if (!addMessage(nested.isMultipart(), level(whole), depth)) return false;
        addLineCount(whole);
        addLongFields(whole);
        return true;
    }

    void addSinglePart() {
        const MailHeader& header = message_.getPartHeader(part_);
        // Clients expect more behind the name of a message than is known when nobody has looked into this one.
        const bool isUnread = header.isType("message", "rfc822");
        const std::string type = isUnread ? "\"application\"" : quoteOr("\"text\"", header.getMediaType());
        const std::string subtype = isUnread ? "\"octet-stream\"" : quoteOr("\"plain\"", header.getMediaSubtype());
        const auto& parameters = header.getContentTypeParameters();
        text_ += '(' + type + ' ' + subtype + ' ';
        addFields(part_, parameters.empty() ? "(\"charset\" \"us-ascii\")" : parametersText(parameters));
        if (equalsNoCase(type, "\"text\"")) addLineCount(part_);
        addLongFields(part_);
    }
    void addFields(int part, const std::string& parameters) {
        const MailHeader& header = message_.getPartHeader(part);
        text_ += parameters + ' ' + quoteOrNil(header.getContentId()) + ' ' +
                 quoteOrNil(header.getContentDescription()) + ' ' +
                 quoteOr("\"7bit\"", header.getContentTransferEncoding()) + ' ' +
                 std::to_string(bodyOf(message_, part, fileSize_).size);
    }
    void addLineCount(int part) { text_ += ' ' + std::to_string(message_.getPartBodyLineCount(part)); }
    void addLongFields(int part) {
        const MailHeader& header = message_.getPartHeader(part);
        if (isLong_)
            text_ += ' ' + quoteOrNil(header.getContentMD5()) + ' ' + dispositionText(header) + ' ' +
                     quoteOrNil(header.getContentLanguage());
        text_ += ')';
    }

    const MailReader& message_;
    const std::uint64_t fileSize_;
    const bool isLong_;
    std::string text_;
    int part_ = 0;
};

}  // namespace

std::string quoteText(std::string_view text) {
    std::string out = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') out += '\\';
        out += isTextChar(c) ? c : '#';
    }
    return out += '"';
}

std::string buildEnvelope(MailHeaderEnvelope header) {
    header.applyFilter(shownCharacters);
    return '(' + quoteOrNil(header.getDate()) + ' ' + quoteOrNil(header.getSubject()) + ' ' +
           addressesText({header.getFrom()}) + ' ' + addressesText({header.getSender()}) + ' ' +
           addressesText({header.getReplyTo()}) + ' ' + addressesText(header.getTo()) + ' ' +
           addressesText(header.getCc()) + ' ' + addressesText(header.getBcc()) + ' ' +
           referenceText(header.getInReplyTo()) + ' ' + referenceText(header.getMessageId()) + ')';
}

std::shared_ptr<const IMAP4Structure> IMAP4Structure::of(const MailReader& message, std::uint64_t fileSize) {
    const auto structure = std::make_shared<IMAP4Structure>();
    const bool isReadable = !message.isBadEmailNotice() && message.getPartCount() <= mostParts &&
                            StructureText(message, fileSize, false).build(structure->body) &&
                            StructureText(message, fileSize, true).build(structure->bodyStructure);
    if (!isReadable) {
        MailReader notice;
        notice.replaceWithBadEmailNotice();
        (void)StructureText(notice, notice.getTotalSize(), false).build(structure->body);
        (void)StructureText(notice, notice.getTotalSize(), true).build(structure->bodyStructure);
        return structure;
    }
    for (int i = 0; i < message.getPartCount(); ++i)
        structure->parts.push_back({message.getPartId(i), headerOf(message, i, fileSize), bodyOf(message, i, fileSize),
                                    message.isPartNestedMessage(i)});
    return structure;
}

}  // namespace ovx
