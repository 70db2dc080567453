#include "delivery/sorting/accepted_mail_spool.h"

#include <algorithm>
#include <utility>

#include "core/crypto/digests.h"
#include "core/crypto/random_text.h"
#include "core/logs/logging.h"
#include "core/settings/settings_fields.h"
#include "core/text/base64.h"
#include "core/text/strings.h"
#include "message/email_troubles.h"
#include "platform/files.h"
namespace ovx {
namespace {
using platform::Cause, platform::Done, platform::File, platform::Outcome;

constexpr std::string_view ending = ".mail", damagedEnding = ".damaged";
constexpr std::string_view partOfKey = "partof";
constexpr std::size_t usualSize = 16'384;    // of a new file: it holds most messages without growing
constexpr std::size_t largestKept = 65'536;  // of a file that is used again
constexpr std::size_t mostFree = 128;

// A file begins with a line of fixed size: its state, the crashes that it caused, the sizes of the envelope and the
// message, which follow, and a digest of both. What lies behind them means nothing. The state is how often it was cut
// short, or that there is no message. The line is written last; the digest tells when a power cut was faster than the
// disk.
constexpr char noMessage = '-';
struct Head {
    static constexpr std::size_t crashesAt = 1, size = 1 + 1 + 10 + 1 + 20 + 1 + 44 + 2;
    std::uint64_t envelopeSize = 0, mailSize = 0;
    std::string digest;

    std::string text() const {
        return "00" + uintToString(envelopeSize, 10) + " " + uintToString(mailSize, 20) + " " + digest + "\r\n";
    }
    static Head parse(std::string_view text) {
        return {std::uint64_t(textToInt64(text.substr(2, 10), true)),
                std::uint64_t(textToInt64(text.substr(13, 20), true)), std::string(text.substr(34, 44))};
    }
};
bool beginsMessage(std::string_view start) { return !start.empty() && start[0] != noMessage && start[0] != '\0'; }
unsigned digitAt(std::string_view text, std::size_t at) {
    return at < text.size() && text[at] >= '0' && text[at] <= '9' ? unsigned(text[at] - '0') : 0;
}
std::string emptyFile(std::size_t size) { return noMessage + std::string(size - 1, '\0'); }

Done writeAt(File& file, std::uint64_t position, std::string_view bytes) {
    if (!file.isOpen()) return file.whyNotOpen();
    const Done moved = file.seek(position);
    return moved ? file.write(bytes) : moved;
}
// Fewer bytes only at the file's end.
Outcome<std::string> readUpTo(File& file, std::uint64_t most) {
    std::string bytes(most, '\0');
    const auto count = file.read(bytes.data(), bytes.size());
    if (!count) return count.cause();
    bytes.resize(*count);
    return bytes;
}

// What stands in front of the message.
struct Front {
    unsigned cutShort;
    Head head;
    std::string envelope;
};
Outcome<Front> readFront(File& file) {
    if (!file.isOpen()) return file.whyNotOpen();
    if (const Done moved = file.seek(0); !moved) return moved.cause();
    const auto line = readUpTo(file, Head::size);
    if (!line) return line.cause();
    if (!beginsMessage(*line)) return Cause::absent();
    if (line->size() < Head::size) return Cause::malformed();
    Head head = Head::parse(*line);
    if (head.envelopeSize == 0 || head.envelopeSize > file.size()) return Cause::malformed();
    auto envelope = readUpTo(file, head.envelopeSize);
    if (!envelope) return envelope.cause();
    return Front{digitAt(*line, 0), std::move(head), std::move(*envelope)};
}
// Reads on behind the front.
Done checkDigest(File& file, const Front& front) {
    Digest digest(DigestType::sha256);
    digest.add(front.envelope);
    for (std::uint64_t left = front.head.mailSize; left > 0;) {
        const auto piece = readUpTo(file, std::min<std::uint64_t>(left, 65'536));
        if (!piece) return piece.cause();
        if (piece->empty()) return Cause::malformed();
        digest.add(*piece);
        left -= piece->size();
    }
    return base64Encode(digest.finish()) == front.head.digest ? Cause() : Cause::malformed();
}

// The sender's own card: each text as it is, line ends included.
template <class Card, class Field>
void eachCardField(Card& card, Field&& field) {
    field("displayname", card.displayName);
    field("emailaddress", card.emailAddress);
    field("firstname", card.firstName);
    field("surname", card.surname);
    field("organisation", card.organisation);
    field("department", card.department);
    field("street", card.street);
    field("city", card.city);
    field("state", card.state);
    field("postcode", card.postcode);
    field("country", card.country);
    field("telephone", card.telephone);
    field("description", card.description);
}

std::string writeEnvelope(const AcceptedMailSpool::Item& item) {
    const Email& mail = *item.mail;
    SettingsFileIni file(true);
    writeFields(file, *item.record, {});
    file.setValue("uniqueid", mail.getUniqueId());
    file.setValue("remoteip", mail.getRemoteIp().toString());
    file.setBool("trustedatcreation", mail.wasSenderTrustedAtCreation());
    if (!item.partOf.empty()) file.setValue(partOfKey, item.partOf);
    file.setInt("filetime", platform::lastWriteTime(mail.getTempFilePath()).value_or(0));
    writeFields(*file.addSection("envelope"), mail.getEnvelope(), {});
    if (const FileNote& note = mail.getNoteOnceSafe(); !note.path.empty()) {
        SettingsFileIni* section = file.addSection("noteoncesafe");
        section->setMultiLineValue("path", note.path);
        section->setInt("size", std::int64_t(note.size));
        section->setMultiLineValue("text", note.text);
    }
    if (mail.fromPersonalData() != SenderPersonalData()) {
        SettingsFileIni* section = file.addSection("frompersonaldata");
        eachCardField(mail.fromPersonalData(),
                      [&](std::string_view key, const std::string& text) { section->setMultiLineValue(key, text); });
    }
    return file.text();
}
EmailEnvelope envelopeIn(const SettingsFileIni& file) {
    EmailEnvelope envelope;
    if (const SettingsFileIni* section = file.getSection("envelope")) readRecord(*section, envelope);
    return envelope;
}
void restore(const SettingsFileIni& file, Email& mail) {
    mail.setUniqueId(file.getValue("uniqueid").value_or(""));
    mail.setEnvelope(envelopeIn(file));
    if (const SettingsFileIni* section = file.getSection("frompersonaldata"))
        eachCardField(mail.fromPersonalData(), [&](std::string_view key, std::string& text) {
            text = section->getMultiLineValue(key).value_or("");
        });
}

Done writeMessage(const std::string& path, const AcceptedMailSpool::Item& item) {
    File file(path, File::Open::write);
    const std::string envelope = writeEnvelope(item);
    Digest digest(DigestType::sha256);
    digest.add(envelope);
    Done done = writeAt(file, Head::size, envelope);
    const auto put = [&](std::string_view piece) {
        digest.add(piece);
        return bool(done = file.write(piece));
    };
    if (!done || !item.mail->readText(put)) return done ? whyUnreadable(*item.mail) : done.cause();
    done = writeAt(file, 0, Head{envelope.size(), item.mail->getSizeBytes(), base64Encode(digest.finish())}.text());
    return done ? file.flushData() : done;
}

}  // namespace

void readValue(const SettingsFileIni& file, std::string_view key, SortingStage& value) {
    const auto number = file.getUInt(key);
    if (number && *number < unsigned(SortingStage::served)) value = SortingStage(*number);
}
void writeValue(SettingsFileIni& file, std::string_view key, SortingStage value, const WriteOptions&) {
    file.setUInt(key, unsigned(value));
}

AcceptedMailSpool::Place& AcceptedMailSpool::Place::operator=(Place&& other) noexcept {
    if (this == &other) return *this;
    release();
    spool_ = std::exchange(other.spool_, nullptr);
    name_ = std::move(other.name_);
    mayHaveArrived_ = other.mayHaveArrived_;
    return *this;
}
void AcceptedMailSpool::Place::release() {
    if (!spool_) return;
    const std::scoped_lock hold(spool_->lock_);
    spool_->held_.erase(name_);
    spool_ = nullptr;
}

Outcome<std::vector<AcceptedMailSpool::Place>> AcceptedMailSpool::takeAll() {
    std::vector<Place> all;
    auto files = platform::listManyFiles(folder());
    if (files.isAbsent()) return all;
    if (!files) return files.cause();
    std::ranges::sort(*files, {}, &platform::FolderEntry::lastWrite);
    for (platform::FolderEntry& file : *files) {
        if (!file.name.ends_with(ending)) continue;
        {
            const std::scoped_lock hold(lock_);
            if (std::ranges::find(free_, file.name) != free_.end() || !held_.insert(file.name).second) continue;
        }
        Place place(*this, std::move(file.name));
        place.mayHaveArrived_ = true;
        if (const auto start = platform::readFile(pathOf(place), 1); start && !beginsMessage(*start))
            remove(std::move(place));
        else
            all.push_back(std::move(place));
    }
    removeUnfinishedParts(all);
    return all;
}
// The process ended between the first part and the moment when all were safe: the message begins anew.
void AcceptedMailSpool::removeUnfinishedParts(std::vector<Place>& all) {
    std::unordered_set<std::string> digests;
    std::vector<std::string> origins;
    for (const Place& place : all) {
        File file(pathOf(place), File::Open::read);
        const auto front = readFront(file);
        SettingsFileIni fields(true);
        if (front && containsText(front->envelope, partOfKey)) fields.parse(front->envelope);
        origins.emplace_back(fields.getValue(partOfKey).value_or(""));
        if (front) digests.insert(front->head.digest);
    }
    for (std::size_t i = all.size(); i-- > 0;) {
        if (!digests.contains(origins[i])) continue;
        remove(std::move(all[i]));
        all.erase(all.begin() + std::ptrdiff_t(i));
    }
}

// --- Files ---

Outcome<AcceptedMailSpool::Place> AcceptedMailSpool::takeFreeFile() {
    {
        const std::scoped_lock hold(lock_);
        if (!free_.empty()) {
            std::string name = std::move(free_.back());
            free_.pop_back();
            held_.insert(name);
            return Place(*this, std::move(name));
        }
    }
    return makeFile();
}
Outcome<AcceptedMailSpool::Place> AcceptedMailSpool::makeFile() {
    const std::string name = randomAlnum(12) + std::string(ending);
    {
        const std::scoped_lock hold(lock_);
        held_.insert(name);
    }
    Place place(*this, name);
    File file;
    Done done = file.open(pathOf(place), File::Open::createNew);
    if (done.isAbsent()) {
        done = platform::makeFolder(folder());
        if (done || done.cause().isTaken()) done = platform::flushFolder(root_);
        if (done) done = file.open(pathOf(place), File::Open::createNew);
    }
    if (!done) return done.cause();
    done = file.write(emptyFile(usualSize));
    if (done) done = file.flush();
    if (done) done = folderFlush_.flush(folder());
    if (done) return place;
    (void)platform::removeFile(pathOf(place));
    return done.cause();
}

void AcceptedMailSpool::remove(Place place) {
    if (!place) return;
    const std::string path = pathOf(place);
    const std::uint64_t size = platform::getFileSize(path).value_or(0);
    std::unique_lock hold(lock_);
    const bool isKept = size >= usualSize && size <= largestKept && free_.size() < mostFree;
    hold.unlock();
    if (!isKept) return (void)platform::removeFile(path);
    // Overwritten, so that nothing of the message stays on the disk.
    File file(path, File::Open::write);
    if (!writeAt(file, 0, emptyFile(size))) return (void)platform::removeFile(path);
    file.close();
    hold.lock();
    free_.push_back(place.name());
    held_.erase(place.name());
    place.spool_ = nullptr;
}

AcceptedMailSpool::History AcceptedMailSpool::readHistory(const Place& place) const {
    const std::string start = platform::readFile(pathOf(place), Head::crashesAt + 1).value_or("");
    return {.cutShort = digitAt(start, 0), .crashes = digitAt(start, Head::crashesAt)};
}
platform::CrashTally AcceptedMailSpool::watchForCrash(const Place& place) const {
    return platform::CrashTally(pathOf(place), Head::crashesAt);
}
void AcceptedMailSpool::countCrash(Place& place) const {
    watchForCrash(place).count();
    place.mayHaveArrived_ = true;
}
void AcceptedMailSpool::putBack(const Place& place) const {
    File file(pathOf(place), File::Open::write);
    (void)writeAt(file, 0, "0");
}

// --- Messages ---

Outcome<AcceptedMailSpool::Place> AcceptedMailSpool::writeInto(Outcome<Place> place, const Item& item) const {
    if (!place) return place;
    const Done written = writeMessage(pathOf(*place), item);
    place->mayHaveArrived_ = item.mail->mayHaveArrived();
    if (written) return place;
    (void)platform::removeFile(pathOf(*place));
    return written.cause();
}
Outcome<std::vector<AcceptedMailSpool::Place>> AcceptedMailSpool::add(const std::vector<Item>& items) {
    std::vector<Place> places;
    for (const Item& item : items) {
        Outcome<Place> place = writeInto(takeFreeFile(), item);
        // Another program, such as a backup, may hold it open. Nobody knows a new file yet.
        if (!place) place = writeInto(makeFile(), item);
        if (!place) {
            for (Place& taken : places) remove(std::move(taken));
            return place.cause();
        }
        places.push_back(std::move(*place));
    }
    return places;
}
// Never over the old state, which counts until the new one is safe.
Done AcceptedMailSpool::replace(Place& place, const Email& mail, const SortingRecord& record) {
    auto fresh = add({{&mail, &record}});
    if (!fresh) return fresh.cause();
    std::swap(place, fresh->front());
    remove(std::move(fresh->front()));
    return {};
}

Outcome<std::vector<AcceptedMailSpool::Place>> AcceptedMailSpool::divide(Place& place, const std::vector<Item>& parts) {
    File file(pathOf(place), File::Open::read);
    const auto front = readFront(file);
    file.close();
    std::vector<Item> all = parts;
    for (Item& part : all) part.partOf = front ? front->head.digest : "";
    auto places = add(all);
    if (places) remove(std::move(place));
    return places;
}

AcceptedMailSpool::Loaded AcceptedMailSpool::load(const Place& place) const {
    using enum Loaded::Outcome;
    const auto failure = [](Cause cause) {
        return Loaded{cause.isAbsent() ? gone : cause == Cause::malformed() ? damaged : notNow, cause.text()};
    };
    const std::string path = pathOf(place);
    File file(path, File::Open::write);
    const auto front = readFront(file);
    if (!front) return failure(front.cause());
    const std::uint64_t textAt = Head::size + front->head.envelopeSize;
    Done done = checkDigest(file, *front);
    if (done) done = file.truncate(textAt + front->head.mailSize);  // the message is the rest of the file
    if (!done) return failure(done.cause());
    (void)writeAt(file, 0, uintToString(std::min(front->cutShort + 1, 9U)));
    file.close();

    SettingsFileIni fields(true);
    fields.parse(front->envelope);
    Loaded loaded{yes};
    readFields(fields, loaded.record);
    loaded.mail = createEmail(fields.getBool("trustedatcreation").value_or(false),
                              IPAddress(fields.getValue("remoteip").value_or("")));
    if (loaded.mail) restore(fields, *loaded.mail);
    if (loaded.mail) loaded.mail->setMayHaveArrived(place.mayHaveArrived_);
    if (!loaded.mail || !loaded.mail->appendFileAsIs(path, textAt) || !loaded.mail->finishData()) {
        putBack(place);
        return {notNow, withCause("no copy can be made in the folder \"temp\"", whyNoEmailIsMade())};
    }
    std::int64_t fileTime = platform::now();
    readValue(fields, "filetime", fileTime);
    (void)platform::setLastWriteTime(loaded.mail->getTempFilePath(), fileTime);  // a mailbox shows it
    return loaded;
}

std::optional<SettingsFileIni> AcceptedMailSpool::fieldsOf(const Place& place) const {
    File file(pathOf(place), File::Open::read);
    const auto front = readFront(file);
    if (!front) return {};
    std::optional<SettingsFileIni> fields(true);
    fields->parse(front->envelope);
    return fields;
}
std::optional<EmailEnvelope> AcceptedMailSpool::readEnvelope(const Place& place) const {
    const auto fields = fieldsOf(place);
    return fields ? std::optional(envelopeIn(*fields)) : std::nullopt;
}
FileNote AcceptedMailSpool::readNoteOnceSafe(const Place& place) const {
    const auto fields = fieldsOf(place);
    const SettingsFileIni* section = fields ? fields->getSection("noteoncesafe") : nullptr;
    if (!section) return {};
    std::int64_t size = -1;
    readValue(*section, "size", size);
    return {section->getMultiLineValue("path").value_or(""), std::uint64_t(size),
            section->getMultiLineValue("text").value_or("")};
}
std::int64_t AcceptedMailSpool::getSizeKb(const Place& place) const {
    File file(pathOf(place), File::Open::read);
    const auto front = readFront(file);
    return front ? std::int64_t((front->head.mailSize + 512) / 1024) : 0;
}
Done AcceptedMailSpool::setAside(const Place& place) const {
    return platform::renameOver(pathOf(place), pathOf(place) + std::string(damagedEnding));
}

}  // namespace ovx
