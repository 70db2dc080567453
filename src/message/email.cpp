#include "message/email.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <set>
#include <utility>

#include "core/crypto/random_text.h"
#include "core/jobs/shared_places.h"
#include "core/text/strings.h"
#include "core/time/mail_dates.h"
#include "message/mime/message_lines.h"
#include "platform/mutex.h"
#include "platform/system.h"
namespace ovx {
namespace {

constexpr int mostEmails = 10000;
constexpr std::size_t writtenAtOnce = 16384;
// No line of a message is longer; a piece leaves room for the blank that folds it.
constexpr std::size_t longestWrittenLine = 998, longestWrittenPiece = 997;
constexpr std::size_t longestLineStart = 65536;  // that the reader sees of a line
constexpr std::string_view temporaryFolder = "temp\\";

std::atomic<int> liveEmails{0};

// While a message comes in its sender can keep it waiting, with hundreds of others. So all have one room together for
// what is known of their parts. The few that need more are read once they are complete: one at a time, since that can
// take thirty megabytes.
std::size_t memoryWhileIncoming() {
    constexpr std::size_t ofAll = 48 << 20, most = 512 << 10, usual = 64 << 10;  // which nearly no mail needs
    return std::clamp(ofAll / std::size_t(std::max(liveEmails.load(), 1)), usual, most);
}
// Rules can part the recipients of one, and each part is read. A small one takes some three megabytes.
bool isRoomForPart(long parts, std::uint64_t size) {
    constexpr std::uint64_t megabyte = 1 << 20;
    return std::uint64_t(parts) * std::min(size + 3 * megabyte, 30 * megabyte) < 150 * megabyte;
}
constexpr std::chrono::seconds patience{5};
struct LargeMail {
    platform::Mutex lock;
    std::condition_variable done;
    bool isThere GUARDED_BY(lock) = false;
} largeMail;

// Null when nobody has made way in time.
std::shared_ptr<const void> waitForTurn() {
    std::unique_lock hold(largeMail.lock);
    if (!largeMail.done.wait_for(hold, patience, []() NEEDS_LOCK(largeMail.lock) { return !largeMail.isThere; }))
        return nullptr;
    largeMail.isThere = true;
    return {&largeMail, [](const LargeMail*) {
                platform::giveBackFreeMemory();
                std::scoped_lock end(largeMail.lock);
                largeMail.isThere = false;
                largeMail.done.notify_one();
            }};
}

// Some programs take a bare LF or a NUL for the end of a line.
std::string_view makeHarmless(std::string_view line, std::string& changed) {
    const auto isHarmful = [](char c) { return c == '\n' || c == '\0'; };
    if (line.find('\n') == line.npos && line.find('\0') == line.npos) return line;
    changed = line;
    std::ranges::replace_if(changed, isHarmful, ' ');
    return changed;
}

// Behind a blank, else a comma or a tag: so words, addresses and markup stay whole.
std::size_t findCut(std::string_view piece) {
    for (const char mark : {' ', ',', '>'})
        if (const auto at = piece.rfind(mark); at != piece.npos && piece.find_first_not_of(" \t") < at) return at + 1;
    return piece.size();
}

std::string makeUniqueId() {
    static std::atomic<std::uint64_t> counter{0};
    return uintToString(++counter) + "_" + randomAlnum(5) + "_" + currentTimeStamp();
}

}  // namespace

std::string_view originEventName(EmailOrigin origin) {
    switch (origin) {
        case EmailOrigin::smtp: return "ORIGIN-SMTP";
        case EmailOrigin::webMail: return "ORIGIN-WEBMAIL";
        case EmailOrigin::pop3Retrieval: return "ORIGIN-POP3RETR";
    }
    return "ORIGIN-UNKNOWN";
}

EmailPtr createEmail(bool trustedSender, const IPAddress& remoteIp) {
    auto mail = std::make_unique<Email>(Email::Key(), trustedSender, remoteIp);
    if (liveEmails > mostEmails || !mail->reset(true)) return nullptr;
    return mail;
}
EmailPtr copyEmail(const Email& source, LongLines longLines) {
    if (!source.isReaderFinished()) return nullptr;
    EmailPtr copy = createEmail(source.wasSenderTrustedAtCreation(), source.getRemoteIp());
    if (!copy) return nullptr;
    copy->copyEnvelopeFrom(source);
    copy->setLearned({});
    const bool isDone = longLines == LongLines::kept ? copy->shareTextOf(source)
                                                     : copy->appendFile(source.getTempFilePath()) && copy->finishData();
    return isDone ? std::move(copy) : nullptr;
}

Email::Email(Key, bool trustedSender, const IPAddress& remoteIp)
    : remoteIp_(remoteIp), trustedAtCreation_(trustedSender) {
    ++liveEmails;
}
Email::~Email() {
    file_.close();
    if (!path_.empty()) (void)platform::removeFile(path_);
    --liveEmails;
}

bool Email::reset(bool deleteOldFile) {
    file_.close();
    buffer_.clear();
    reader_.reset();
    reader_.setMostMemory(memoryWhileIncoming());
    turn_.reset();
    if (deleteOldFile && !path_.empty()) (void)platform::removeFile(path_);
    path_.clear();
    envelope_ = {};
    envelope_.senderTrusted = trustedAtCreation_;
    envelope_.writtenAt = platform::now();
    fromPersonalData_ = {};
    size_ = 0;
    openLine_.reset();
    isAsIs_ = hasLongLines_ = isFlushed_ = hasChangedLines_ = false;
    uniqueId_.clear();
    failure_ = openNewFile() ? platform::Cause() : file_.whyNotOpen();
    return !failure_;
}
// Nobody writes to a finished text.
bool Email::shareTextOf(const Email& source) {
    file_.close();
    if (!platform::removeFile(path_) || !source.linkFileTo(path_)) return false;
    size_ = source.size_;
    isAsIs_ = true;
    hasLongLines_ = source.hasLongLines_;
    hasChangedLines_ = source.hasChangedLines_;
    isFlushed_ = source.isFlushed_;
    uniqueId_ = makeUniqueId();
    if (!reader_.readFile(path_)) return false;
    readInTurn();
    return true;
}
void Email::takePartInTurnOf(const Email& other) {
    if (!other.turn_) return;
    turn_ = other.turn_;
    if (isReaderFinished()) readInTurn();
}
void Email::succeed(const Email& former) {
    uniqueId_ = former.uniqueId_;
    mayHaveArrived_ = former.mayHaveArrived_;
    companions_ = former.companions_;
}
EmailPtr Email::takeOut(const std::vector<bool>& recipients) {
    EmailPtr own = copyEmail(*this);
    if (!own) return nullptr;
    own->succeed(*this);
    if (isRoomForPart(turn_.use_count(), size_)) own->takePartInTurnOf(*this);
    const auto keep = [&](Email& mail, bool wanted) {
        std::size_t next = 0;
        std::erase_if(mail.envelope_.recipients, [&](const Recipient&) { return recipients[next++] != wanted; });
    };
    keep(*own, true);
    keep(*this, false);
    return own;
}
void Email::takeBack(const Email& part) {
    std::vector<Recipient>& all = envelope_.recipients;
    all.reserve(all.size() + part.getRecipientCount());
    std::set<std::string_view, LessNoCase> here;
    for (const Recipient& one : all) here.insert(one.getAddress());
    for (const Recipient& one : part.getRecipients())
        if (here.insert(one.getAddress()).second)
            all.push_back(one);
        else
            (void)addRecipient(one, SIZE_MAX, true);  // joins the two
    if (envelope_.learned == LearnedMark()) envelope_.learned = part.envelope_.learned;
}
bool Email::openNewFile() {
    for (int attempt = 0; attempt < 3; ++attempt) {
        const std::string path = std::string(temporaryFolder) + randomAlnum(12) + ".tmp";
        if (!file_.open(path, platform::File::Open::createNew)) {
            if (file_.whyNotOpen().isAbsent()) (void)platform::makeFolder(temporaryFolder);  // somebody removed it
            continue;
        }
        path_ = path;
        return true;
    }
    return false;
}

bool Email::appendLine(std::string_view text) {
    // A folded field comes whole: every line of it is a line of the file.
    for (;;) {
        const auto end = text.find("\r\n");
        std::string harmless;
        const std::string_view line = makeHarmless(text.substr(0, end), harmless);
        hasChangedLines_ |= !harmless.empty() || line.size() > longestWrittenLine;
        if (!(line.size() <= longestWrittenLine ? appendPhysicalLine(line) : appendLongLine(line))) return false;
        if (end == std::string_view::npos) return true;
        text.remove_prefix(end + 2);
    }
}
// In a header the pieces fold the field, which says the same then, and a signature holds. In a body none begins a part.
bool Email::appendLongLine(std::string_view line) {
    const bool isInHeader = reader_.isInHeader();
    std::string folded;
    for (bool isFirst = true; !line.empty(); isFirst = false) {
        std::string_view piece = truncateString(line, longestWrittenPiece);
        if (piece.size() < line.size()) piece = piece.substr(0, findCut(piece));
        line.remove_prefix(piece.size());
        if (isInHeader && !line.empty() && piece.ends_with(' ')) piece.remove_suffix(1);  // the next one begins with it
        if (!isFirst && (isInHeader || piece.starts_with("--"))) {
            folded.assign(" ").append(piece);
            piece = folded;
        }
        if (!appendPhysicalLine(piece)) return false;
    }
    return true;
}
bool Email::appendPhysicalLine(std::string_view line) {
    if (!write(line, true)) return false;
    reader_.feedLine(line);
    return true;
}
bool Email::write(std::string_view text, bool endsLine) {
    if (!isFileOpen()) return false;
    const std::string_view end = endsLine ? "\r\n" : "";
    if (buffer_.size() + text.size() + end.size() > writtenAtOnce && !flushBuffer()) return false;
    if (buffer_.empty()) buffer_.reserve(writtenAtOnce);
    buffer_.append(text).append(end);
    size_ += text.size() + end.size();
    return !failure_;
}
// What failed once stays failed: a message with a hole must never count as finished.
bool Email::flushBuffer() {
    if (!failure_) failure_ = file_.write(buffer_).cause();
    buffer_.clear();
    reader_.setMostMemory(memoryWhileIncoming());
    return !failure_;
}

bool Email::appendReceivedLine(const ReceivedLine& trace) {
    const auto clean = withoutLineBreaks;
    std::string line = "Received: from " + clean(trace.from);
    if (trace.ip) line += " ([" + trace.ip->toString() + "])";
    line += " by " + clean(trace.by) + " \r\n\twith " + clean(trace.with) + " (" + clean(trace.comment) + ")";
    if (trace.recipient) line += " \r\n\tfor <" + clean(trace.recipient->getAddress()) + ">";
    return appendLine(line + "; \r\n\t" + currentDateRfc822(true, true));
}
bool Email::appendFile(std::string_view path, std::uint64_t offset) {
    MessageLines lines;
    if (!lines.open(path, offset)) return false;
    std::string_view line;
    while (lines.next(line)) {
        bool hasBareLF = false;
        for (std::size_t end; (end = line.find('\n')) != line.npos; line.remove_prefix(end + 1), hasBareLF = true)
            if (!appendLine(line.substr(0, end))) return false;
        const bool isFileEnd = hasBareLF && line.empty() && lines.position() == lines.size();
        if (!isFileEnd && !appendLine(line)) return false;
    }
    return !lines.hasFailed();
}

bool Email::appendAsIs(std::string_view piece, bool endsLine) {
    isAsIs_ = true;
    std::string harmless;
    piece = makeHarmless(piece, harmless);
    hasLongLines_ |= piece.size() + (openLine_ ? openLine_->size : 0) > longestWrittenLine;
    hasChangedLines_ |= !harmless.empty();
    if (!openLine_ && endsLine) return appendPhysicalLine(piece);
    if (!openLine_) openLine_ = OpenLine();
    openLine_->start += piece.substr(0, longestLineStart - openLine_->start.size());
    openLine_->size += piece.size();
    if (!write(piece, endsLine)) return false;
    if (!endsLine) return true;
    const OpenLine line = *std::exchange(openLine_, {});
    reader_.feedLine(line.start, line.size + 2);
    return true;
}
bool Email::appendFileAsIs(std::string_view path, std::uint64_t offset) {
    MessageLines lines;
    if (!lines.open(path, offset)) return false;
    std::string_view line;
    while (lines.next(line))
        if (!appendAsIs(line, !lines.lineGoesOn())) return false;
    return !lines.hasFailed();
}

bool Email::finishData(std::string_view dateText) {
    if (uniqueId_.empty()) uniqueId_ = makeUniqueId();
    if (!file_.isOpen()) return !failure_;
    if (openLine_ && !appendAsIs({}, true)) return false;
    if (!reader_.isHeaderComplete() && !isAsIs_ && !appendLine({})) return false;
    if (!flushBuffer()) return false;
    file_.close();
    if (!dateText.empty()) (void)setFileTimeFromText(path_, dateText);  // what is no date changes nothing
    reader_.finishReading();
    reader_.setFilePath(path_);
    buffer_ = {};
    readInTurn();
    return true;
}
// Without a turn it goes on as a message with unread parts, and arrives whole all the same.
void Email::readInTurn() {
    if (!reader_.lacksMemory()) return turn_.reset();
    if (!turn_ && turnOfOther_.expired()) turn_ = waitForTurn();
    if (!turn_) return;
    reader_.reset();
    reader_.setMostMemory(SIZE_MAX);
    (void)reader_.readFile(path_);
}

bool Email::isReadable() const {
    return isReaderFinished() && platform::File(path_, platform::File::Open::read).isOpen();
}
platform::Done Email::flushFile() const {
    if (isFlushed_) return {};
    platform::File file(path_, platform::File::Open::read);
    const platform::Done flushed = file.isOpen() ? file.flush() : file.whyNotOpen();
    isFlushed_ = flushed;
    return flushed;
}
platform::Done Email::writeOutFile() const {
    if (isFlushed_) return {};
    platform::File file(path_, platform::File::Open::read);
    if (!file.isOpen()) return file.whyNotOpen();
    file.writeOut();
    return {};
}
bool Email::copyFileTo(std::string_view path) const { return platform::copyFile(path_, path, true); }
platform::Done Email::linkFileTo(std::string_view path) const { return platform::linkOrCopy(path_, path); }
// One flush for the text and its new name, where the file system keeps both in one journal.
platform::Done Email::linkSafelyTo(std::string_view path) const {
    platform::Done done = linkFileTo(path);
    if (!done) return done;
    done = flushFile();
    if (!done) (void)platform::removeFile(path);
    return done;
}
bool Email::readText(const std::function<bool(std::string_view piece)>& take) const {
    platform::File from(path_, platform::File::Open::read);
    if (!from.isOpen()) return false;
    std::string piece(std::min<std::uint64_t>(size_, 65536), '\0');
    std::uint64_t written = 0;
    while (written < size_) {
        const auto n = from.read(piece.data(), piece.size());
        if (!n || *n == 0 || !take(std::string_view(piece).substr(0, *n))) return false;
        written += *n;
    }
    return true;
}

void Email::copyEnvelopeFrom(const Email& other) {
    envelope_ = other.envelope_;
    fromPersonalData_ = other.fromPersonalData_;
    turnOfOther_ = other.turn_ ? other.turn_ : other.turnOfOther_;
}
void Email::resetEnvelope(bool trustedSender, const IPAddress& remoteIp) {
    envelope_ = {};
    envelope_.senderTrusted = trustedSender;
    envelope_.writtenAt = platform::now();
    remoteIp_ = remoteIp;
}

std::string Email::getHolder() const {
    if (!envelope_.holder.empty()) return envelope_.holder;
    return envelope_.login.empty() ? SharedPlaces::strangersAt(remoteIp_) : toLowerCase(envelope_.login);
}

void Email::setHolder(std::string_view holder) { envelope_.holder = toLowerCase(holder); }

bool Email::addRecipient(const Recipient& recipient, std::size_t most, bool skipDuplicate) {
    auto& list = envelope_.recipients;
    if (list.size() >= most) return false;
    const auto isSame = [&](const EmailAddress& other) { return other.isSameAddress(recipient); };
    const auto same = skipDuplicate ? std::ranges::find_if(list, isSame) : list.end();
    if (same == list.end())
        list.push_back(recipient);
    else
        same->join(recipient);
    return true;
}
bool Email::removeRecipient(std::size_t i) {
    auto& list = envelope_.recipients;
    if (i >= list.size()) return false;
    list.erase(list.begin() + std::ptrdiff_t(i));
    return true;
}
void Email::setBayesianScore(float score) {
    envelope_.hasBayesianScore = true;
    envelope_.bayesianScore = score;
}

}  // namespace ovx
