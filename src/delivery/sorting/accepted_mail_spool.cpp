#include "delivery/sorting/accepted_mail_spool.h"

#include <algorithm>
#include <utility>

#include "core/crypto/digests.h"
#include "core/crypto/random_text.h"
#include "core/settings/settings_fields.h"
#include "core/text/base64.h"
#include "core/text/strings.h"
#include "platform/files.h"
namespace ovx {
namespace {

constexpr std::string_view ending = ".mail", damagedEnding = ".damaged";
constexpr std::size_t usualSize = 16'384;    // of a new file: it holds most messages without growing
constexpr std::size_t largestKept = 65'536;  // of a file that is used again
constexpr std::size_t mostFree = 128;

// A file begins with a line of fixed size: its state, the sizes of the envelope and the message, which follow, and a
// digest of both. What lies behind them means nothing. The state is how many routings began, or that there
// is no message. The line is written last; the digest tells when a power cut was faster than the disk.
constexpr char noMessage = '-';
struct Head {
    static constexpr std::size_t size = 1 + 1 + 10 + 1 + 20 + 1 + 44 + 2;
    char state = noMessage;
    std::uint64_t envelopeSize = 0, mailSize = 0;
    std::string digest;

    std::string text() const {
        return std::string(1, state) + " " + uintToString(envelopeSize, 10) + " " + uintToString(mailSize, 20) + " " +
               digest + "\r\n";
    }
    static Head parse(std::string_view text) {
        return {text[0], std::uint64_t(textToInt64(text.substr(2, 10), true)),
                std::uint64_t(textToInt64(text.substr(13, 20), true)), std::string(text.substr(34, 44))};
    }
};
bool isMessage(char state) { return state != noMessage && state != '\0'; }

char readState(const std::string& path) {
    char state = noMessage;
    platform::File file(path, platform::File::Open::read);
    return file.isOpen() && file.read(&state, 1) == 1 ? state : noMessage;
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
    file.setInt("filetime", platform::lastWriteTime(mail.getTempFilePath()).value_or(0));
    writeFields(*file.addSection("envelope"), mail.getEnvelope(), {});
    if (mail.fromPersonalData() != SenderPersonalData()) {
        SettingsFileIni* section = file.addSection("frompersonaldata");
        eachCardField(mail.fromPersonalData(),
                      [&](std::string_view key, const std::string& text) { section->setMultiLineValue(key, text); });
    }
    return file.text();
}
void restore(const SettingsFileIni& file, Email& mail) {
    EmailEnvelope envelope;
    if (const SettingsFileIni* section = file.getSection("envelope")) readFields(*section, envelope);
    mail.setEnvelope(std::move(envelope));
    if (const SettingsFileIni* section = file.getSection("frompersonaldata"))
        eachCardField(mail.fromPersonalData(), [&](std::string_view key, std::string& text) {
            text = section->getMultiLineValue(key).value_or("");
        });
}

}  // namespace

AcceptedMailSpool::Place& AcceptedMailSpool::Place::operator=(Place&& other) noexcept {
    if (this == &other) return *this;
    release();
    spool_ = std::exchange(other.spool_, nullptr);
    name_ = std::move(other.name_);
    return *this;
}
void AcceptedMailSpool::Place::release() {
    if (!spool_) return;
    const std::scoped_lock hold(spool_->lock_);
    spool_->held_.erase(name_);
    spool_ = nullptr;
}

std::vector<AcceptedMailSpool::Place> AcceptedMailSpool::takeAll() {
    std::vector<Place> all;
    auto files = platform::listManyFiles(folder()).value_or(std::vector<platform::FolderEntry>());
    std::ranges::sort(files, {}, &platform::FolderEntry::lastWrite);
    for (platform::FolderEntry& file : files) {
        if (!file.name.ends_with(ending)) continue;
        {
            const std::scoped_lock hold(lock_);
            if (std::ranges::find(free_, file.name) != free_.end() || !held_.insert(file.name).second) continue;
        }
        Place place(*this, std::move(file.name));
        if (isMessage(readState(pathOf(place.name()))))
            all.push_back(std::move(place));
        else
            remove(std::move(place));
    }
    return all;
}

// --- Files ---

AcceptedMailSpool::Place AcceptedMailSpool::takeFreeFile() {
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
AcceptedMailSpool::Place AcceptedMailSpool::makeFile() {
    const std::string name = randomAlnum(12) + std::string(ending);
    {
        const std::scoped_lock hold(lock_);
        held_.insert(name);
    }
    Place place(*this, name);
    platform::File file(pathOf(name), platform::File::Open::createNew);
    if (!file.isOpen() && !(platform::makeFolder(folder()) && platform::flushFolder(root_) &&
                            file.open(pathOf(name), platform::File::Open::createNew)))
        return {};
    std::string empty(usualSize, '\0');
    empty[0] = noMessage;
    if (file.write(empty) && file.flush() && folderFlush_.flush(folder())) return place;
    (void)platform::removeFile(pathOf(name));
    return {};
}

void AcceptedMailSpool::remove(Place place) {
    if (!place) return;
    const std::string path = pathOf(place.name());
    const std::uint64_t size = platform::getFileSize(path).value_or(0);
    std::unique_lock hold(lock_);
    const bool isKept = size >= usualSize && size <= largestKept && free_.size() < mostFree;
    hold.unlock();
    if (!isKept) return (void)platform::removeFile(path);
    // Overwritten, so that nothing of the message stays on the disk.
    std::string empty(size, '\0');
    empty[0] = noMessage;
    platform::File file(path, platform::File::Open::write);
    if (!file.isOpen() || !file.seek(0) || !file.write(empty)) return (void)platform::removeFile(path);
    file.close();
    hold.lock();
    free_.push_back(place.name());
    held_.erase(place.name());
    place.spool_ = nullptr;
}

void AcceptedMailSpool::setState(const Place& place, char state) const {
    platform::File file(pathOf(place.name()), platform::File::Open::write);
    (void)(file.isOpen() && file.seek(0) && file.write({&state, 1}));
}
unsigned AcceptedMailSpool::countRoutings(const Place& place) const {
    const char state = readState(pathOf(place.name()));
    return state >= '0' && state <= '9' ? unsigned(state - '0') : 0;
}
void AcceptedMailSpool::beginRouting(const Place& place) {
    setState(place, char('0' + std::min(countRoutings(place) + 1, 9U)));
}
void AcceptedMailSpool::endRouting(const Place& place) { setState(place, '0'); }

// --- Messages ---

bool AcceptedMailSpool::write(const Place& place, const Item& item) const {
    platform::File file(pathOf(place.name()), platform::File::Open::write);
    const std::string envelope = writeEnvelope(item);
    Digest digest(DigestType::sha256);
    const auto put = [&](std::string_view piece) {
        digest.add(piece);
        return file.write(piece);
    };
    if (!file.isOpen() || !file.seek(Head::size) || !put(envelope) || !item.mail->readText(put)) return false;
    const Head head{item.routingBegins ? '1' : '0', envelope.size(), item.mail->getSizeBytes(),
                    base64Encode(digest.finish())};
    return file.seek(0) && file.write(head.text()) && file.flushData();
}

AcceptedMailSpool::Place AcceptedMailSpool::put(const Item& item) {
    Place place = takeFreeFile();
    if (place && write(place, item)) return place;
    // Another program, such as a backup, may hold it open. Nobody knows a new file yet.
    if (place) (void)platform::removeFile(pathOf(place.name()));
    place = makeFile();
    if (place && write(place, item)) return place;
    if (place) (void)platform::removeFile(pathOf(place.name()));
    return {};
}
std::vector<AcceptedMailSpool::Place> AcceptedMailSpool::add(const std::vector<Item>& items) {
    std::vector<Place> places;
    for (const Item& item : items) {
        Place place = put(item);
        if (!place) break;
        places.push_back(std::move(place));
    }
    if (places.size() == items.size()) return places;
    for (Place& place : places) remove(std::move(place));
    return {};
}
// Never over the old state, which counts until the new one is safe.
bool AcceptedMailSpool::replace(Place& place, const Email& mail, const SortingRecord& record) {
    auto fresh = add({{&mail, &record}});
    if (fresh.empty()) return false;
    std::swap(place, fresh.front());
    remove(std::move(fresh.front()));
    return true;
}

AcceptedMailSpool::Loaded AcceptedMailSpool::load(const Place& place) const {
    using Outcome = Loaded::Outcome;
    const std::string path = pathOf(place.name());
    platform::File file(path, platform::File::Open::write);
    if (!file.isOpen() || !file.seek(0)) return {};
    std::string text(Head::size, '\0');
    if (file.read(text.data(), text.size()) != text.size()) return {Outcome::damaged, nullptr, {}};
    const Head head = Head::parse(text);
    const std::uint64_t size = head.envelopeSize + head.mailSize;
    if (head.envelopeSize == 0 || size > file.size()) return {Outcome::damaged, nullptr, {}};

    Digest digest(DigestType::sha256);
    std::string envelope(head.envelopeSize, '\0'), piece(65'536, '\0');
    if (file.read(envelope.data(), envelope.size()) != envelope.size()) return {};
    digest.add(envelope);
    for (std::uint64_t left = head.mailSize; left > 0;) {
        const auto n = file.read(piece.data(), std::min<std::uint64_t>(left, piece.size()));
        if (!n) return {};
        if (*n == 0) return {Outcome::damaged, nullptr, {}};
        digest.add(std::string_view(piece).substr(0, *n));
        left -= *n;
    }
    if (base64Encode(digest.finish()) != head.digest) return {Outcome::damaged, nullptr, {}};
    if (!file.truncate(Head::size + size)) return {};  // the message is the rest of the file
    file.close();

    SettingsFileIni fields(true);
    fields.parse(envelope);
    Loaded loaded;
    readFields(fields, loaded.record);
    loaded.mail = createEmail(fields.getBool("trustedatcreation").value_or(false),
                              IPAddress(fields.getValue("remoteip").value_or("")));
    if (!loaded.mail) return {};
    loaded.mail->setUniqueId(fields.getValue("uniqueid").value_or(""));
    restore(fields, *loaded.mail);
    std::int64_t fileTime = platform::now();
    readValue(fields, "filetime", fileTime);
    if (!loaded.mail->appendFile(path, Head::size + head.envelopeSize) || !loaded.mail->finishData()) return {};
    (void)platform::setLastWriteTime(loaded.mail->getTempFilePath(), fileTime);  // a mailbox shows it
    loaded.outcome = Outcome::yes;
    return loaded;
}
void AcceptedMailSpool::setAside(Place place) {
    (void)platform::renameOver(pathOf(place.name()), pathOf(place.name()) + std::string(damagedEnding));
}

}  // namespace ovx
