/*
 * Writes the texts that describe a message to an IMAP client: its envelope, and the tree of its
 * parts in a short and a long form. `IMAP4Structure::of` runs one `StructureText` for each form,
 * which walks the reader's flat list of parts and rebuilds the nesting from the part ids. The
 * small functions before it quote single values. A message that has too many parts or grows too
 * long is described by a notice instead.
 */
#include "access/imap4/imap4_structure.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {

// Checked before each address is added, so the list can exceed this by one address; those after it
// are left out.
constexpr std::size_t longestAddressList = 500'000;

// Between double quotes, or as a literal where those cannot hold it. A zero byte, which neither can, becomes "#".
std::string quoteText(std::string_view text) {
    if (!std::ranges::all_of(text, isTextChar)) {
        std::string literal = '{' + std::to_string(text.size()) + "}\r\n" + std::string(text);
        // One byte replaces one byte, so the length announced in front stays right.
        replaceChar(literal, '\0', '#');
        return literal;
    }
    std::string out = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') out += '\\';
        out += c;
    }
    return out += '"';
}
// `missing` goes out as it is: NIL stands bare, while a default that is a string must bring its
// own quotes.
std::string quoteOr(std::string_view missing, std::string_view text) {
    return text.empty() ? std::string(missing) : quoteText(text);
}
std::string quoteOrNil(std::string_view text) { return quoteOr("NIL", text); }

std::string addressText(const EmailAddress& address) {
    const std::string& text = address.getAddress();
    // An address with neither name nor text gives nothing, so a list of such addresses becomes NIL
    // in `addressesText`.
    if (text.empty() && address.getPersonalName().empty()) return {};
    // Without an "@" the whole text is taken for the local part.
    const std::string_view local = text.find('@') == text.npos ? text : address.getLocalPart();
    return '(' + quoteOrNil(address.getPersonalName()) + " NIL " + quoteOrNil(local) + ' ' +
           quoteOrNil(address.getDomain()) + ')';
}
std::string addressesText(const std::vector<EmailAddress>& addresses) {
    std::string all;
    for (const EmailAddress& address : addresses)
        if (all.size() < longestAddressList) all += addressText(address);
    return all.empty() ? "NIL" : '(' + all + ')';
}

// Names and values alternate in one list, as in ("charset" "utf-8" "format" "flowed").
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

// Walks along the list of parts once. The reader bounds how deep they lie in each other.
class StructureText {
public:
    StructureText(const MailReader& message, bool isLong) : message_(message), isLong_(isLong) {}

    // False when it grows too long.
    bool build(std::string& out) {
        // The first part holds all others, so one call writes the whole tree. The text is moved
        // out and `next_` stays at the end, so an object is good for one build.
        addNextPart();
        out = std::move(text_);
        return out.size() <= IMAP4Structure::longestText;
    }

private:
    // With all that lies in it.
    void addNextPart() {
        // `next_` moves on before the part is written, because `holdsNextPart` and the calls for
        // inner parts look at the one behind it.
        const int part = next_++;
        // The text is already too long for `build` to accept, so the rest needs no writing.
        // `next_` has moved on even so, which lets the loop in `addMultipart` end.
        if (text_.size() > IMAP4Structure::longestText) return;
        text_ += '(';
        // Must be asked first: a nested message holds the parts after it, too, and would pass for
        // a multipart.
        if (message_.isPartNestedMessage(part))
            addNestedMessage(part);
        else if (holdsNextPart(part))
            addMultipart(part);
        else
            addSinglePart(part);
        text_ += ')';
    }
    // "2" and the whole "2.0" hold "2.1".
    bool holdsNextPart(int part) const {
        const std::string& id = message_.getPartId(part);
        // "0" gives an empty prefix, which fits every id; "2.0" and "2" both give "2.". The dot
        // keeps "1" from holding "10".
        const std::string prefix = id == "0" || id.ends_with(".0") ? id.substr(0, id.size() - 1) : id + '.';
        return next_ < message_.getPartCount() && message_.getPartId(next_).starts_with(prefix);
    }

    void addMultipart(int part) {
        while (holdsNextPart(part)) addNextPart();
        // The inner parts come first, without blanks between them, and the subtype follows the
        // last one.
        const MailHeader& header = message_.getPartHeader(part);
        text_ += ' ' + quoteOr("\"plain\"", header.getMediaSubtype());
        if (isLong_) text_ += ' ' + parametersText(header.getContentTypeParameters());
        addLastFields(header);
    }
    void addNestedMessage(int part) {
        const MailHeader& header = message_.getPartHeader(part);
        text_ += quoteText(header.getMediaType()) + ' ' + quoteText(header.getMediaSubtype()) + ' ';
        addFields(part, parametersText(header.getContentTypeParameters()));
        text_ += ' ' + buildEnvelope(message_.getPartNestedMessage(part)->getEnvelope()) + ' ';
        // The part right behind this one is the nested message itself; its structure belongs
        // between the envelope and the line count.
        addNextPart();
        addLineCount(part);
        addLongFields(header);
    }
    // Clients expect more behind the name of a container than is known of one without parts.
    void addSinglePart(int part) {
        const MailHeader& header = message_.getPartHeader(part);
        const bool isEmpty = header.isType("multipart");
        if (isEmpty)
            text_ += R"("text" "plain" )";
        else if (header.isType("message", "rfc822"))
            text_ += R"("application" "octet-stream" )";
        else
            text_ +=
                quoteOr("\"text\"", header.getMediaType()) + ' ' + quoteOr("\"plain\"", header.getMediaSubtype()) + ' ';
        const auto& parameters = header.getContentTypeParameters();
        addFields(part, isEmpty || parameters.empty() ? R"(("charset" "us-ascii"))" : parametersText(parameters));
        // These are the cases in which "text" was written as the type above, and that type has a
        // line count behind its size.
        if (isEmpty || header.isType("text") || header.getMediaType().empty()) addLineCount(part);
        addLongFields(header);
    }

    // The fields that a single part and a nested message have in common, up to the size. The
    // parameters come from the caller, as only a single part has a default for them.
    void addFields(int part, const std::string& parameters) {
        const MailHeader& header = message_.getPartHeader(part);
        text_ += parameters + ' ' + quoteOrNil(header.getContentId()) + ' ' +
                 quoteOrNil(header.getContentDescription()) + ' ' +
                 quoteOr("\"7bit\"", header.getContentTransferEncoding()) + ' ' +
                 std::to_string(message_.getPartBodySize(part));
    }
    // A line whose end belongs to a delimiter does not count.
    void addLineCount(int part) {
        // The body then ends before the part does, and the last line break is the delimiter's: 3
        // lines are told as 2.
        const bool isCut =
            message_.getPartBodyOffset(part) + message_.getPartBodySize(part) < message_.getPartEndOffset(part);
        text_ += ' ' + std::to_string(message_.getPartBodyLineCount(part) - isCut);
    }
    // A multipart has no MD5 field and calls `addLastFields` directly.
    void addLongFields(const MailHeader& header) {
        if (isLong_) text_ += ' ' + quoteOrNil(header.getContentMD5());
        addLastFields(header);
    }
    void addLastFields(const MailHeader& header) {
        if (isLong_) text_ += ' ' + dispositionText(header) + ' ' + quoteOrNil(header.getContentLanguage());
    }

    const MailReader& message_;
    const bool isLong_;
    std::string text_;
    // The index of the next part to write. The whole recursion shares it, so each part is taken
    // once, and the list must name a container before what lies in it.
    int next_ = 0;
};

}  // namespace

// The order of the ten fields is fixed by the protocol, and an absent one must still be there as
// NIL. From, Sender and Reply-To are single addresses here, put into a list of one to be written
// like the others.
std::string buildEnvelope(const MailHeaderEnvelope& header) {
    const MailHeaderEnvelope::Written& written = header.getWritten();
    return '(' + quoteOrNil(written.date) + ' ' + quoteOrNil(header.getSubject()) + ' ' +
           addressesText({header.getFrom()}) + ' ' + addressesText({header.getSender()}) + ' ' +
           addressesText({header.getReplyTo()}) + ' ' + addressesText(header.getTo()) + ' ' +
           addressesText(header.getCc()) + ' ' + addressesText(header.getBcc()) + ' ' + quoteOrNil(written.inReplyTo) +
           ' ' + quoteOrNil(written.messageId) + ')';
}

std::shared_ptr<const IMAP4Structure> IMAP4Structure::of(const MailReader& message) {
    const auto structure = std::make_shared<IMAP4Structure>();
    const auto describe = [&](const MailReader& reader) {
        // Both forms must fit; when the short one is too long, the long one is not tried.
        return StructureText(reader, false).build(structure->body) &&
               StructureText(reader, true).build(structure->bodyStructure);
    };
    if (message.isBadEmailNotice() || message.getPartCount() > mostParts || !describe(message)) {
        // `build` hands over its text even when it fails, so the notice must overwrite both forms.
        // `parts` stays empty in this case.
        MailReader notice;
        notice.replaceWithBadEmailNotice();
        (void)describe(notice);
        structure->body.shrink_to_fit();
        structure->bodyStructure.shrink_to_fit();
        return structure;
    }
    // In the reader's order, so an index here is the reader's part number. Header and body are
    // each kept as offset and size.
    for (int i = 0; i < message.getPartCount(); ++i)
        structure->parts.push_back({message.getPartId(i),
                                    {message.getPartHeaderOffset(i), message.getPartHeaderSize(i)},
                                    {message.getPartBodyOffset(i), message.getPartBodySize(i)},
                                    message.isPartNestedMessage(i)});
    return structure;
}

}  // namespace ovx
