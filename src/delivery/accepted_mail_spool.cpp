#include "delivery/accepted_mail_spool.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "core/random_text.h"
#include "core/settings_fields.h"
#include "core/strings.h"
#include "platform/files.h"
namespace ovx {
namespace {

// A file begins with one line: how many routings began, and the size of the envelope, which follows. The rest is the
// message. The count has its place, so that it is changed without writing the file anew.
constexpr std::string_view ending = ".mail", unfinishedEnding = ".new", damagedEnding = ".damaged";
constexpr std::size_t firstLineSize = 14;  // "0 0000001234\r\n"

std::string makeName() {
    static std::atomic<std::uint64_t> counter{0};
    return uintToString(std::uint64_t(platform::now()), 20) + "_" + uintToString(++counter) + "_" + randomAlnum(6) +
           std::string(ending);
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

std::string writeHead(const AcceptedMailSpool::Item& item) {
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
    const std::string text = file.text();
    return (item.routingBegins ? "1 " : "0 ") + uintToString(text.size(), 10) + "\r\n" + text;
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
    (void)platform::makeFolder(folder());
    auto names = platform::listNames(folder()).value_or(std::vector<std::string>());
    std::ranges::sort(names);
    const std::scoped_lock hold(lock_);
    for (std::string& name : names) {
        const bool isUnfinished = name.ends_with(unfinishedEnding);
        if (!isUnfinished && !name.ends_with(ending)) continue;
        if (held_.contains(isUnfinished ? name.substr(0, name.size() - unfinishedEnding.size()) : name)) continue;
        if (isUnfinished) {
            (void)platform::removeFile(pathOf(name));
        } else {
            held_.insert(name);
            all.push_back(Place(*this, std::move(name)));
        }
    }
    return all;
}

bool AcceptedMailSpool::write(const std::string& path, const Item& item) const {
    const std::string fresh = path + std::string(unfinishedEnding);
    platform::File file(fresh, platform::File::Open::createNew);
    if (!file.isOpen() && !(platform::makeFolder(folder()) && file.open(fresh, platform::File::Open::createNew)))
        return false;
    const bool isWritten = file.write(writeHead(item)) && item.mail->writeTextTo(file) && file.flush();
    file.close();
    if (isWritten && platform::renameOver(fresh, path)) return true;
    (void)platform::removeFile(fresh);
    return false;
}

std::vector<AcceptedMailSpool::Place> AcceptedMailSpool::add(const std::vector<Item>& items) {
    std::vector<Place> places;
    for (const Item& item : items) {
        std::string name = makeName();
        {
            const std::scoped_lock hold(lock_);
            held_.insert(name);
        }
        places.push_back(Place(*this, std::move(name)));
        if (write(pathOf(places.back().name()), item)) continue;
        places.pop_back();
        break;
    }
    if (places.size() == items.size() && folderFlush_.flush(folder())) return places;
    for (Place& place : places) remove(std::move(place));
    return {};
}
bool AcceptedMailSpool::replace(const Place& place, const Email& mail, const SortingRecord& record) {
    return write(pathOf(place.name()), {&mail, &record}) && folderFlush_.flush(folder());
}
void AcceptedMailSpool::remove(Place place) {
    if (place) (void)platform::removeFile(pathOf(place.name()));
}

unsigned AcceptedMailSpool::countRoutings(const Place& place) const {
    char count = '0';
    platform::File file(pathOf(place.name()), platform::File::Open::read);
    return file.isOpen() && file.read(&count, 1) == 1 && count > '0' ? unsigned(count - '0') : 0;
}
void AcceptedMailSpool::setRoutings(const Place& place, unsigned count) const {
    platform::File file(pathOf(place.name()), platform::File::Open::write);
    (void)(file.isOpen() && file.seek(0) && file.write(std::to_string(std::min(count, 9U))));
}
void AcceptedMailSpool::beginRouting(const Place& place) { setRoutings(place, countRoutings(place) + 1); }
void AcceptedMailSpool::endRouting(const Place& place) { setRoutings(place, 0); }

AcceptedMailSpool::Loaded AcceptedMailSpool::load(const Place& place) const {
    using Outcome = Loaded::Outcome;
    const std::string path = pathOf(place.name());
    platform::File file(path, platform::File::Open::read);
    if (!file.isOpen()) return {};
    std::string head(firstLineSize, '\0');
    if (file.read(head.data(), head.size()) != firstLineSize) return {Outcome::damaged, nullptr, {}};
    const std::size_t size = textToULong(std::string_view(head).substr(2, 10), true);
    if (size == 0 || size > file.size()) return {Outcome::damaged, nullptr, {}};
    head.resize(size);
    if (file.read(head.data(), size) != size) return {};
    SettingsFileIni fields(true);
    fields.parse(head);

    Loaded loaded;
    readFields(fields, loaded.record);
    loaded.mail = createEmail(fields.getBool("trustedatcreation").value_or(false),
                              IPAddress(fields.getValue("remoteip").value_or("")));
    if (!loaded.mail) return {};
    loaded.mail->setUniqueId(fields.getValue("uniqueid").value_or(""));
    restore(fields, *loaded.mail);
    std::int64_t fileTime = platform::now();
    readValue(fields, "filetime", fileTime);
    if (!loaded.mail->appendFile(path, firstLineSize + size) || !loaded.mail->finishData()) return {};
    (void)platform::setLastWriteTime(loaded.mail->getTempFilePath(), fileTime);  // a mailbox shows it
    loaded.outcome = Outcome::yes;
    return loaded;
}
void AcceptedMailSpool::setAside(Place place) {
    (void)platform::renameOver(pathOf(place.name()), pathOf(place.name()) + std::string(damagedEnding));
}

}  // namespace ovx
