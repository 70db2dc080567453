#include "message/compose/mail_converter.h"

#include <algorithm>
#include <limits>
#include <set>

#include "core/text/base64.h"
#include "core/text/charsets.h"
#include "core/text/strings.h"
#include "core/time/mail_dates.h"
#include "message/compose/base64_body.h"
#include "message/compose/failure_tag_processor.h"
#include "message/compose/header_field.h"
#include "message/compose/mime_writing.h"
#include "message/compose/rewritten_text.h"
#include "message/mime/message_lines.h"
namespace ovx {
namespace {

constexpr std::string_view oldTextTag = "####ORIGHEADERTEXT####";
constexpr std::string_view unknownPart = "Unknown Email Part";
constexpr std::string_view removedTag = "####REMOVEDATTACHMENTS####";
constexpr std::uint64_t toTheEnd = std::numeric_limits<std::uint64_t>::max();
constexpr std::size_t longestKeptField = 1 << 20;  // what is folded on behind that is left out

std::string inAscii(std::string text) {
    std::erase_if(text, [](char c) { return (c & 0xC0) == 0x80; });  // all bytes of a character but its first
    std::ranges::replace_if(
        text, [](char c) { return (c & 0x80) != 0; }, '?');
    return text;
}

std::string typeOf(const MailHeader& header) {
    return header.getMediaType() + (header.getMediaSubtype().empty() ? "" : "/" + header.getMediaSubtype());
}
// "Content-Type: application/pdf; " and each parameter on a line of its own, the file name replaced by another one. An
// encoded name ("filename*=...") would count more than a plain one, so only a plain one stays.
std::string renamedField(std::string_view start, const std::vector<HeaderParameter>& parameters,
                         std::string_view newName) {
    std::string field = withoutLineBreaks(start) + "; ";
    std::vector<std::string> renamed;
    bool isFirst = true;
    for (const HeaderParameter& parameter : parameters) {
        const std::string plainName = parameter.name.substr(0, parameter.name.find('*'));
        const bool isName = equalsNoCase(plainName, "name") || equalsNoCase(plainName, "filename");
        if (isName && listContainsNoCase(renamed, plainName)) continue;
        if (isName) renamed.push_back(plainName);
        field += isFirst ? "\r\n\t" : "; \r\n\t";
        field += isName ? fileNameParameter(plainName, newName) : quotedParameter(parameter.name, parameter.value);
        isFirst = false;
    }
    return field;
}

}  // namespace

void MailConverter::addHeaderEdit(std::string_view name, std::string_view value) {
    headerEdits_.emplace_back(trim(name), trim(value));
}
void MailConverter::setSignature(std::string_view text, std::string_view html) {
    addSignature_ = true;
    signatureText_ = text;
    signatureHtml_ = html;
}
void MailConverter::addStripPart(int part) {
    if (part == 0)
        stripEverything_ = true;
    else
        stripParts_.push_back(part);
}
void MailConverter::setStripNotice(bool addNotice, std::string_view attachmentNotice, std::string_view bodyNotice) {
    addNotice_ = addNotice;
    attachmentNotice_ = attachmentNotice;
    bodyNotice_ = bodyNotice;
}
void MailConverter::addRenameRule(const StringCompare& fileName, std::string_view newName) {
    renameRules_.emplace_back(fileName, newName);
}

bool MailConverter::concernsParts() const {
    return addSignature_ || addHtmlBody_ || stripAllAttachments_ || !stripParts_.empty() || !stripConditions_.empty() ||
           !renameRules_.empty();
}

// Copies the source line by line into the target. What is to change is collected first, by its place in the source.
class MailConverter::Run {
public:
    Run(const MailConverter& converter, const Email& source, const EmailAddress& tagSender, Email& target)
        : c_(converter), source_(source), reader_(source.getReader()), tagSender_(tagSender), target_(target) {}

    bool convert() {
        const bool isReadable = reader_.isFinished() && !reader_.isBadEmailNotice();
        if (!isReadable && !c_.stripEverything_ && c_.concernsParts()) return false;
        if (!lines_.open(source_.getTempFilePath())) return false;
        if (isReadable && !c_.stripEverything_) collectChanges();
        if (!copyHeader()) return false;
        if (stripsEverything()) return writeBodyNotice() && target_.finishData();
        return copyBody() && target_.finishData();
    }

private:
    struct Change {
        enum Kind { strip, rename, sign, rewriteText, cutRest };
        std::uint64_t offset;
        int part;
        Kind kind;
        std::string text = {};  // the new name, or the signature
    };

    // --- What is to change.

    bool stripsEverything() const { return c_.stripEverything_ || stripsRoot_; }

    void collectChanges() {
        if (c_.stripAllAttachments_) {
            for (int part = firstPart(); part < reader_.getPartCount(); ++part)
                if (const auto name = reader_.getPartFileName(part, PartNames::attachments); name && !isWritten(part))
                    strip(part, *name);
        } else {
            for (const int part : c_.stripParts_)
                if (part < reader_.getPartCount()) strip(part, describe(part));
            if (!c_.stripConditions_.empty() || !c_.renameRules_.empty())
                for (int part = firstPart(); part < reader_.getPartCount(); ++part)
                    if (!isWritten(part)) applyNameRules(part);
        }
        if (reader_.isCutShort() && (c_.stripAllAttachments_ || !c_.stripConditions_.empty())) stripUnread();
        const auto named = std::find_if(stripped_.begin(), stripped_.end(), [&](int part) {
            return reader_.partHasFileName(part, PartNames::attachments);
        });
        if (c_.addNotice_ && named != stripped_.end()) noticePart_ = *named;
        const int text = findText("plain");
        if (c_.addHtmlBody_ && text != MailReader::none && htmlPart_ == MailReader::none &&
            RewrittenText::canBeRewritten(reader_, text))
            rewriteText(text);
        else if (c_.addSignature_ && text != MailReader::none)
            sign(text, c_.signatureText_);
        if (c_.addSignature_ && htmlPart_ != MailReader::none) sign(htmlPart_, c_.signatureHtml_);
        std::stable_sort(changes_.begin(), changes_.end(),
                         [](const Change& a, const Change& b) { return a.offset < b.offset; });
    }
    // The whole of a multipart message is no attachment, whatever its name: its parts are looked at one by one.
    int firstPart() const { return reader_.isPartMultipart(0) ? 1 : 0; }

    void strip(int part, std::string_view description) {
        if (!stripped_.insert(part).second) return;
        target_.addStrippedPart(description);
        if (part == 0)
            stripsRoot_ = true;
        else if (reader_.getPartLineCount(part) > 0)
            changes_.push_back({reader_.getPartHeaderOffset(part), part, Change::strip});
    }
    // What nobody has read may be what must not stay: containers that were not opened, and all behind the last part.
    void stripUnread() {
        const int last = reader_.getPartCount() - 1;
        for (int part = firstPart(); part <= last; ++part) {
            const bool isOpen = part < last && reader_.getPartId(part + 1).starts_with(reader_.getPartId(part) + ".");
            const bool holdsOthers =
                reader_.isPartMultipart(part) || reader_.getPartHeader(part).isType("message", "rfc822");
            if (holdsOthers && !isOpen) strip(part, describe(part));
        }
        target_.addStrippedPart(unknownPart);
        changes_.push_back({last > 0 ? endOf(last) : reader_.getPartBodyOffset(0), last, Change::cutRest});
    }
    // The text of that kind that the message says, and not a file that came with it, whatever its type. None where a
    // single new letter would spoil what its sender has signed or encrypted.
    int findText(std::string_view subtype) const {
        std::string inFile;  // what the parts of an attached container begin with
        for (int part = firstPart(); part < reader_.getPartCount(); ++part) {
            const std::string& id = reader_.getPartId(part);
            if (!inFile.empty() && id.starts_with(inFile)) continue;
            if (isFile(part))
                inFile = id + ".";
            else if (isText(part, subtype))
                return isSealed(part) ? MailReader::none : part;
        }
        return MailReader::none;
    }
    bool isText(int part, std::string_view subtype) const {
        const MailHeader& header = reader_.getPartHeader(part);
        if (!header.getMediaType().empty() && !header.isType("text")) return false;
        return equalsNoCase(header.getMediaSubtype().empty() ? "plain" : header.getMediaSubtype(), subtype);
    }
    // What people write goes on behind a picture, and is no attachment there, though a name is made up for it.
    bool isWritten(int part) const { return !isFile(part) && (isText(part, "plain") || isText(part, "html")); }
    bool isFile(int part) const {
        const std::string& disposition = reader_.getPartHeader(part).getDisposition();
        return reader_.isPartNestedMessage(part) || reader_.partHasFileName(part, PartNames::given) ||
               (!disposition.empty() && !equalsNoCase(disposition, "inline"));
    }
    bool isSealed(int part) const {
        const auto isSeal = [&](int container) {
            const MailHeader& header = reader_.getPartHeader(container);
            return header.isType("multipart", "signed") || header.isType("multipart", "encrypted");
        };
        std::string_view id = reader_.getPartId(part);
        for (std::size_t dot; (dot = id.rfind('.')) != id.npos;) {
            id = id.substr(0, dot);
            if (const int container = reader_.findPartById(id); container != MailReader::none && isSeal(container))
                return true;
        }
        return isSeal(0);
    }
    void sign(int part, const std::string& signature) {
        if (!RewrittenText::canBeContinued(reader_, part)) return;
        const MailHeader& header = reader_.getPartHeader(part);
        const std::string *charset = header.findContentTypeParameter("charset"),
                          &encoding = header.getContentTransferEncoding();
        const bool isUtf8 = charset && charsetToCodePage(*charset) == charsetToCodePage("utf-8");
        const bool isSevenBit = encoding.empty() || equalsNoCase(encoding, "7bit");
        if (containsNonAscii(signature) && (!isUtf8 || isSevenBit) && RewrittenText::canBeRewritten(reader_, part))
            rewriteText(part);
        else
            changes_.push_back(
                {reader_.getPartBodyOffset(part), part, Change::sign, isUtf8 ? signature : inAscii(signature)});
    }
    // The fields of a message in one piece are among those of its header, which is done before its body.
    void rewriteText(int part) {
        rewritesText_ = true;
        if (part == 0) rewritesRoot_ = true;
        const std::uint64_t begin = part == 0 ? reader_.getPartBodyOffset(0) : reader_.getPartHeaderOffset(part);
        changes_.push_back({begin, part, Change::rewriteText});
    }
    std::string describe(int part) const {
        if (part == reader_.getTextPartIndex()) return "Text Body";
        if (part == reader_.getHtmlPartIndex()) return "HTML Body";
        return reader_.getPartFileName(part, PartNames::attachments).value_or(std::string(unknownPart));
    }
    // The first of the part's names that any rule takes decides.
    void applyNameRules(int part) {
        for (const std::string& name : reader_.collectPartFileNames(part, PartNames::attachments)) {
            for (const StringCompare& condition : c_.stripConditions_)
                if (condition.matches(name)) return strip(part, name);
            for (const auto& [condition, newName] : c_.renameRules_)
                if (condition.matches(name)) {
                    changes_.push_back({reader_.getPartHeaderOffset(part), part, Change::rename, newName});
                    return;
                }
        }
    }

    // --- Copying what stays.

    std::uint64_t endOf(int part) const { return reader_.getPartEndOffset(part); }
    bool copyTo(std::uint64_t end) {
        std::string_view line;
        while (lines_.position() < end && lines_.next(line))
            if (!target_.appendLine(line)) return false;
        return !lines_.hasFailed();
    }

    // --- The header.

    // Hands over each field with its folds, and the empty line as the last one.
    template <class Write>
    bool copyFields(std::uint64_t end, Write write) {
        std::string field;
        std::string_view line;
        while (lines_.position() < end && lines_.next(line)) {
            if (!field.empty() && startsWithBlank(line)) {
                if (field.size() < longestKeptField) field.append("\r\n").append(line);
                continue;
            }
            if (!field.empty() && !write(field)) return false;
            field = line;
            if (field.empty()) return write(field);
        }
        return !lines_.hasFailed() && (field.empty() || write(field));
    }
    bool copyHeader() {
        std::vector<bool> isDone(c_.headerEdits_.size());
        return copyFields(toTheEnd, [&](const std::string& field) {
            return field.empty() ? endTopHeader(isDone) : writeTopField(field, isDone);
        });
    }
    bool endTopHeader(const std::vector<bool>& isDone) {
        for (std::size_t i = 0; i < isDone.size(); ++i)
            if (!isDone[i] && !writeField(editedField(c_.headerEdits_[i], ""))) return false;
        if (stripsEverything() && !writeTextFields()) return false;
        if (rewritesRoot_ && !hasMimeVersion_ && !target_.appendLine("MIME-Version: 1.0")) return false;
        return (!rewritesRoot_ || rewritten(0).writeFields(target_)) && target_.appendLine({});
    }
    bool writeTopField(const std::string& field, std::vector<bool>& isDone) {
        std::string edited;
        for (std::size_t i = 0; i < isDone.size(); ++i) {
            const std::string& current = edited.empty() ? field : edited;
            if (!isFieldNamed(current, c_.headerEdits_[i].first)) continue;
            if (isDone[i]) return true;  // the field stands once
            isDone[i] = true;
            edited = editedField(c_.headerEdits_[i], fieldValue(current));
        }
        if (!edited.empty()) return writeField(edited);
        if (stripsEverything() && startsWithNoCase(field, "Content-")) return true;
        if (rewritesRoot_ && isFormField(field)) return true;
        hasMimeVersion_ = hasMimeVersion_ || isFieldNamed(field, "MIME-Version");
        const bool isRenamed = !changes_.empty() && changes_.front().offset == 0;
        if (isRenamed) return writeRenamed(field, changes_.front());
        const bool losesCharset = rewritesText_ || stripsEverything();  // in which it may be written
        return target_.appendLine(losesCharset ? reader_.rawToUtf8(field) : field);
    }
    std::string editedField(const std::pair<std::string, std::string>& edit, const std::string& oldText) const {
        const OwnTag old{std::string(oldTextTag), reader_.rawToUtf8(oldText)};  // or both would be one charset
        FilledText value;
        value.append(edit.second, {&old, 1});
        return withoutLineBreaks(edit.first) + ": " + encodeHeaderValue(edit.first, value.take());
    }
    bool writeField(std::string_view field) { return target_.appendLine(foldField(field)); }
    bool writeTextFields() {
        return target_.appendLine("Content-Type: text/plain;\r\n\tcharset=\"utf-8\"") &&
               target_.appendLine("Content-Transfer-Encoding: 8bit");
    }

    // --- The body.

    bool copyBody() {
        for (const Change& change : changes_) {
            if (change.offset < lines_.position()) continue;  // inside a part that is gone, or done with the header
            if (!copyTo(change.offset) || !apply(change)) return false;
        }
        return copyTo(toTheEnd);
    }
    bool apply(const Change& change) {
        switch (change.kind) {
            case Change::strip: return stripPart(change.part);
            case Change::rename: return renamePart(change);
            case Change::sign: return signPart(change.part, change.text);
            case Change::rewriteText: return rewritePart(change.part);
            case Change::cutRest: return cutRest();
        }
        return false;
    }

    // One empty line stays in the place of the part.
    bool stripPart(int part) {
        if (part == noticePart_ && !writeAttachmentNotice()) return false;
        return lines_.seek(endOf(part)) && target_.appendLine({});
    }
    bool cutRest() {
        std::string_view line;
        const bool canTell = c_.addNotice_ && noticePart_ == MailReader::none && lines_.next(line) &&
                             line.starts_with("--") && !line.ends_with("--");
        const std::string delimiter(trimRight(line));
        const bool told = !canTell || (target_.appendLine(delimiter) && writeAttachmentNotice() &&
                                       target_.appendLine(delimiter + "--"));
        return told && lines_.seek(lines_.size());
    }
    bool renamePart(const Change& change) {
        return copyFields(reader_.getPartBodyOffset(change.part),
                          [&](const std::string& field) { return writeRenamed(field, change); });
    }
    bool writeRenamed(const std::string& field, const Change& change) {
        const MailHeader& header = reader_.getPartHeader(change.part);
        if (isFieldNamed(field, "Content-Type"))
            return target_.appendLine(
                renamedField("Content-Type: " + typeOf(header), header.getContentTypeParameters(), change.text));
        if (isFieldNamed(field, "Content-Disposition"))
            return target_.appendLine(renamedField("Content-Disposition: " + header.getDisposition(),
                                                   header.getDispositionParameters(), change.text));
        return target_.appendLine(field);
    }

    // --- Texts that are written anew, since their charset cannot hold what is added.

    RewrittenText rewritten(int part) const {
        const std::string& signature = part == htmlPart_ ? c_.signatureHtml_ : c_.signatureText_;
        return {reader_, part, signature, c_.addHtmlBody_ ? boundary_ : ""};
    }
    bool rewritePart(int part) {
        const RewrittenText text = rewritten(part);
        const auto writeField = [&](const std::string& field) {
            if (field.empty()) return text.writeFields(target_) && target_.appendLine({});
            return isFormField(field) || target_.appendLine(field);
        };
        if (part != 0 && !copyFields(reader_.getPartBodyOffset(part), writeField)) return false;
        return lines_.seek(endOf(part)) && text.writeBody(target_);
    }
    static bool isFormField(std::string_view field) {
        return isFieldNamed(field, "Content-Type") || isFieldNamed(field, "Content-Transfer-Encoding");
    }

    // --- Notices.

    // Where no list of what was removed belongs, its tag stays.
    std::string fillNotice(std::string notice, std::string_view removed = removedTag) const {
        FailureTagProcessor tags;
        tags.setContextFromEmail(source_.getRemoteIp(), tagSender_, &source_);
        tags.addTag(removedTag, removed);
        tags.replaceTags(notice);
        return notice;
    }
    bool writeBodyNotice() {
        target_.addStrippedPart("Entire Email Contents");
        return !c_.addNotice_ || writeWrapped(fillNotice(c_.bodyNotice_), target_);
    }
    bool writeAttachmentNotice() {
        std::string removed;
        for (const int part : stripped_)
            if (const auto name = reader_.getPartFileName(part, PartNames::attachmentsAndTexts))
                removed += "\t" + *name + "\r\n";
        if (reader_.isCutShort()) removed.append("\t").append(unknownPart).append("\r\n");
        const std::string notice = fillNotice(c_.attachmentNotice_, removed);
        const bool isAscii = !containsNonAscii(notice);
        const std::string name = "removed_attachments_" + currentTimeStamp() + ".txt";
        return target_.appendLine("Content-Type: text/plain;") &&
               (isAscii || target_.appendLine("\tcharset=\"utf-8\";")) &&
               target_.appendLine("\t" + quotedParameter("name", name)) &&
               target_.appendLine(isAscii ? "Content-Transfer-Encoding: 7bit" : "Content-Transfer-Encoding: 8bit") &&
               target_.appendLine("Content-Disposition: attachment;") &&
               target_.appendLine("\t" + quotedParameter("filename", name)) && target_.appendLine({}) &&
               writeWrapped(notice, target_);
    }

    // --- Signatures, in the encoding of the part.

    bool signPart(int part, const std::string& signature) {
        const std::string& encoding = reader_.getPartHeader(part).getContentTransferEncoding();
        if (equalsNoCase(encoding, "base64")) return signBase64(endOf(part), signature);
        if (equalsNoCase(encoding, "quoted-printable")) return signQuotedPrintable(endOf(part), signature);
        return copyTo(endOf(part)) && writeWrapped(signature, target_) && target_.appendLine({});
    }
    bool signQuotedPrintable(std::uint64_t end, const std::string& signature) {
        bool lineGoesOn = false;
        std::string_view line;
        while (lines_.position() < end && lines_.next(line)) {
            lineGoesOn = trimRight(line).ends_with('=');
            if (!target_.appendLine(line)) return false;
        }
        return !lines_.hasFailed() && (!lineGoesOn || target_.appendLine({})) &&
               writeQuotedPrintable(signature, target_);
    }
    bool signBase64(std::uint64_t end, const std::string& signature) {
        Base64Decoder decoder;
        Base64Body body(target_);
        std::string bytes;
        std::string_view line;
        char last = '\n';
        while (lines_.position() < end && lines_.next(line)) {
            bytes.clear();
            decoder.decodeChunk(line, bytes);
            if (!bytes.empty()) last = bytes.back();
            if (!body.add(bytes)) return false;
        }
        bytes.clear();
        decoder.finish(bytes);
        if ((bytes.empty() ? last : bytes.back()) != '\n') bytes += "\r\n";
        return !lines_.hasFailed() && body.add(bytes + signature + "\r\n") && body.finish() && target_.appendLine({});
    }

    const MailConverter& c_;
    const Email& source_;
    const MailReader& reader_;
    const EmailAddress& tagSender_;
    Email& target_;
    MessageLines lines_;
    const int htmlPart_ = findText("html");
    std::vector<Change> changes_;  // in the order of the source
    std::set<int> stripped_;
    int noticePart_ = MailReader::none;  // the one whose place the notice takes
    bool stripsRoot_ = false;
    bool rewritesText_ = false, rewritesRoot_ = false, hasMimeVersion_ = false;
    const std::string boundary_ = makeBoundary();
};

EmailPtr MailConverter::convert(const Email& source, const EmailAddress& tagSender, bool replaces) const {
    EmailPtr target = createEmail(source.wasSenderTrustedAtCreation(), source.getRemoteIp());
    if (!target) return nullptr;
    target->copyEnvelopeFrom(source);
    if (replaces) target->takePartInTurnOf(source);
    return Run(*this, source, tagSender, *target).convert() ? std::move(target) : nullptr;
}
bool MailConverter::convertAndReplace(EmailPtr& message, const EmailAddress& tagSender) const {
    EmailPtr changed = convert(*message, tagSender, true);
    if (!changed) return false;
    changed->succeed(*message);
    message = std::move(changed);
    return true;
}

}  // namespace ovx
