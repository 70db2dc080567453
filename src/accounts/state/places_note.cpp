#include "accounts/state/places_note.h"

#include <algorithm>

#include "accounts/server_places.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
namespace ovx {
namespace {
constexpr std::string_view formerly = "formerly ", mailbox = "mailbox ", list = "list ", left = "left ";

std::string lineOf(const std::string& place) {
    return std::string(place.ends_with('\\') ? mailbox : list) + place + "\r\n";
}
bool isAroundOne(const PlacesNote::Places& places, const std::string& folder) {
    const auto next = places.lower_bound(folder);
    return next != places.end() && next->starts_with(folder);
}
}  // namespace

void PlacesNote::keepIn(std::string_view folder) {
    const std::scoped_lock hold(lock_);
    file_ = std::string(folder) + std::string(accountRootNote);
    now_ = {};
    unsaved_.clear();
    time_ = 0;
    isChanged_ = false;
}
std::string PlacesNote::file() const {
    const std::scoped_lock hold(lock_);
    return file_;
}

void PlacesNote::followFile() const {
    const auto written = platform::lastWriteTime(file_);
    if ((!written && !written.isAbsent()) || written.value_or(0) == time_) return;
    const auto text = written ? platform::readFile(file_) : std::string();
    if (!text) return;
    now_ = {};
    for (const std::string& line : splitString(stripCarriageReturns(*text), '\n')) {
        if (line.empty()) continue;
        if (now_.root.empty())
            now_.root = line;
        else if (line.starts_with(formerly))
            now_.formerRoots.push_back(line.substr(formerly.size()));
        else if (line.starts_with(mailbox) || line.starts_with(list))
            now_.seen.insert(line.substr(line.find(' ') + 1));
        else if (const std::size_t end = line.rfind("\\ "); line.starts_with(left) && end != line.npos)
            now_.left.push_back({line.substr(left.size(), end + 1 - left.size()), line.substr(end + 2)});
        else
            now_.disks.insert(line);
    }
    now_.seen.insert(unsaved_.begin(), unsaved_.end());
    time_ = written.value_or(0);
}

std::string PlacesNote::root() const {
    const std::scoped_lock hold(lock_);
    followFile();
    return now_.root;
}
std::vector<std::string> PlacesNote::formerRoots() const {
    const std::scoped_lock hold(lock_);
    followFile();
    return now_.formerRoots;
}
void PlacesNote::setRoot(const std::string& root) {
    const std::scoped_lock hold(lock_);
    followFile();
    if (now_.root == root) return;
    std::vector<std::string>& former = now_.formerRoots;
    if (!now_.root.empty()) former.insert(former.begin(), now_.root);
    std::erase_if(former, [&](const std::string& one) { return equalsNoCase(one, root); });
    now_.root = root;
    isChanged_ = true;
}
void PlacesNote::addFormerRoot(const std::string& root) {
    const std::scoped_lock hold(lock_);
    followFile();
    if (std::ranges::any_of(now_.formerRoots, [&](const std::string& one) { return equalsNoCase(one, root); })) return;
    now_.formerRoots.insert(now_.formerRoots.begin(), root);
    isChanged_ = true;
}

bool PlacesNote::hasSeen(const std::string& place) const {
    const std::scoped_lock hold(lock_);
    followFile();
    return now_.seen.contains(place);
}
bool PlacesNote::hasSeenInside(const std::string& folder) const {
    const std::scoped_lock hold(lock_);
    followFile();
    return isAroundOne(now_.seen, folder);
}
bool PlacesNote::isDisk(const std::string& folder) const {
    const std::scoped_lock hold(lock_);
    followFile();
    return now_.disks.contains(folder);
}
void PlacesNote::noteDisk(const std::string& folder) {
    {
        const std::scoped_lock hold(lock_);
        if (file_.empty() || !now_.disks.insert(folder).second) return;
        isChanged_ = true;
    }
    save();
}
// A line more, since there may be a hundred thousand, and as many new ones one after the other.
void PlacesNote::noteNew(const std::string& place) {
    const std::scoped_lock hold(lock_);
    followFile();
    if (file_.empty() || !now_.seen.insert(place).second) return;
    platform::File file;
    if (time_ != 0 && file.open(file_, platform::File::Open::append) && file.write(lineOf(place))) {
        time_ = file.lastWriteTime().value_or(0);
    } else {
        unsaved_.insert(place);
        isChanged_ = true;
    }
}
void PlacesNote::change(const Places& gone, const Places& seen) {
    const std::scoped_lock hold(lock_);
    if (file_.empty()) return;
    for (const std::string& place : gone) {
        unsaved_.erase(place);
        isChanged_ |= now_.seen.erase(place) > 0;
    }
    for (const std::string& place : seen) {
        if (!now_.seen.insert(place).second) continue;
        unsaved_.insert(place);
        isChanged_ = true;
    }
}
void PlacesNote::keepOnly(const Places& places) {
    const std::scoped_lock hold(lock_);
    followFile();
    const auto gone = std::erase_if(now_.seen, [&](const std::string& place) { return !places.contains(place); }) +
                      std::erase_if(now_.disks, [&](const std::string& disk) { return !isAroundOne(places, disk); });
    isChanged_ |= gone > 0;
}

std::vector<PlacesNote::Mailbox> PlacesNote::leftMailboxes() const {
    const std::scoped_lock hold(lock_);
    followFile();
    return now_.left;
}
void PlacesNote::setLeftMailboxes(std::vector<Mailbox> mailboxes) {
    const std::scoped_lock hold(lock_);
    followFile();
    if (now_.left == mailboxes) return;
    now_.left = std::move(mailboxes);
    isChanged_ = true;
}

std::string PlacesNote::text() const {
    std::string text = now_.root + "\r\n";
    for (const std::string& root : now_.formerRoots) text += std::string(formerly) + root + "\r\n";
    for (const std::string& disk : now_.disks) text += disk + "\r\n";
    for (const std::string& place : now_.seen) text += lineOf(place);
    for (const auto& [folder, address] : now_.left) text += std::string(left) + folder + " " + address + "\r\n";
    return text;
}
void PlacesNote::save() {
    const std::scoped_lock hold(lock_);
    if (!isChanged_ || file_.empty()) return;
    followFile();  // what somebody has deleted there since stays deleted
    if (now_.root.empty()) return;
    const auto written = platform::replaceFile(file_, text());
    if (!written || !platform::flushFolder(getFolderPart(file_))) return;
    time_ = *written;
    unsaved_.clear();
    isChanged_ = false;
}

}  // namespace ovx
