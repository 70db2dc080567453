#include "tools/backup/restored_mailbox.h"

#include <algorithm>

#include "accounts/registry/record_places.h"
#include "core/files/paths.h"
#include "platform/files.h"
#include "store/account_data.h"
#include "store/mail_state.h"
#include "store/mailbox_files.h"
#include "tools/backup/backup_packs.h"
namespace ovx {
using platform::Done;
namespace {

constexpr std::uint64_t largestData = 16 << 20;
constexpr std::uint32_t enoughNumbers = 1u << 31;  // the other half is for new mail

// What tells a message from all others, whatever flags and number it gets. Where another program has named it, that is
// its number, which therefore stays.
std::string identityOf(std::string_view path) {
    const auto mail = MessageFileName::parse(path);
    if (!mail) return {};
    return mail->hasOwnSuffix() ? mail->suffix : std::to_string(mail->uid) + "_" + mail->suffix;
}
std::string renamed(const std::string& path, const std::map<std::uint32_t, std::uint32_t>& numbers) {
    auto mail = MessageFileName::parse(path);
    const auto found = mail && mail->hasOwnSuffix() ? numbers.find(mail->uid) : numbers.end();
    if (found == numbers.end()) return path;
    mail->uid = found->second;
    return std::string(getFolderPart(path)) + "\\" + mail->text();
}

// The messages of a mailbox that the server has named, by number.
std::multimap<std::uint32_t, std::string> listMail(const std::string& mailbox) {
    std::multimap<std::uint32_t, std::string> found;
    for (const platform::KindOfEntry& entry : platform::listKinds(mailbox).value_or({})) {
        if (entry.kind != entry.folder || entry.name.starts_with("@@@")) continue;
        (void)platform::eachName(mailbox + entry.name, [&](std::string_view name) {
            if (const auto mail = MessageFileName::parse(name); mail && mail->hasOwnSuffix())
                found.emplace(mail->uid, entry.name + "\\" + std::string(name));
        });
    }
    return found;
}

enum class Kind { message, data, lockFile, foreign };
Kind kindOf(const std::string& below) {
    if (isLockFileName(below)) return Kind::lockFile;
    if (!isMailboxFile(below)) return Kind::foreign;
    const bool isAmongMail = containsText(below, "\\") && !below.starts_with("@@@");
    return isAmongMail && MessageFileName::parse(below) ? Kind::message : Kind::data;
}

// Where a mailbox's files really lie, by their places in it: an administrator may have put folders elsewhere and linked
// them.
std::map<std::string, std::string> findRoots(const std::string& mailbox) {
    std::map<std::string, std::string> roots{{"", mailbox}};
    for (const platform::KindOfEntry& entry : platform::listKinds(mailbox).value_or({})) {
        if (!entry.isLink || entry.kind != entry.folder) continue;
        const std::string real = realPathOf(mailbox + entry.name) + "\\";
        if (!mailbox.starts_with(real)) roots[entry.name + "\\"] = real;
    }
    return roots;
}

SettingsFileIni fileAfterRestore(AccountData data) {
    data.counters.updaterId = 0;  // whoever has the account open looks at everything anew
    ++data.counters.updateVal;
    data.arrivals = {};  // deleted mail that came back counts as deleted today, or it would be gone again tomorrow
    SettingsFileIni file;
    data.write(file);
    return file;
}

// The text of the automatic answers comes with the mailbox.
Done amendDelivery(const std::string& extracted, const std::function<std::string(const std::string&)>& placeNow) {
    constexpr std::string_view key = "bodyfilepath";
    SettingsFileIni file;
    if (platform::getFileSize(extracted).value_or(0) > largestData) return {};
    if (const auto loaded = file.load(extracted); !loaded) return loaded;
    SettingsFileIni* answers = file.getSection("autoresponses");
    const std::string text(answers ? answers->getValue(key).value_or("") : ""), now = placeNow(text);
    return now != text && answers->replaceValue(key, now) ? rewrite(extracted, file.text()) : Done();
}

void keepWhatGrew(AccountData& restored, const AccountData& live) {
    const AccountData::Counters archived = std::exchange(restored.counters, live.counters);
    restored.counters.nextMailUid = std::max(archived.nextMailUid, live.counters.nextMailUid);
    restored.counters.mailUidsReserved = std::max(archived.mailUidsReserved, live.counters.mailUidsReserved);
    restored.counters.nextDirUid = std::max(archived.nextDirUid, live.counters.nextDirUid);
    for (const DirListEntry& dir : live.choices.dirs) {
        const DirListEntry* known = restored.findDir(dir.name);
        if (!known && live.choices.subscribedDirs.contains(dir.name))
            (void)restored.choices.subscribedDirs.add(dir.name);
        restored.setDir(dir.name, std::max(dir.uid, known ? known->uid : 0));
    }
}

}  // namespace

RestoredMailbox::RestoredMailbox(std::string dir, Group group)
    : dir_(std::move(dir)),
      folder_(realPathOf(dir_) + "\\"),
      group_(std::move(group)),
      isInUse_(!platform::fileIsAbsent(folder_ + "config.ini")) {}

Status RestoredMailbox::restore(const std::string& formerDir, bool overwrite, const Extract& extract) {
    using Verdict = FilePack::Destination::Verdict;
    const auto roots = findRoots(folder_);
    const auto below = [&](const std::string& path) {
        const auto root = std::ranges::find_if(roots, [&](const auto& r) { return path.starts_with(r.second); });
        return root == roots.end() ? path : root->first + path.substr(root->second.size());
    };
    FilePack::Destination data;
    for (const auto& [place, real] : roots) data.allowedRoots.push_back(real);
    data.ignoresCase = true;
    data.moved = [&](const std::string& folder) {
        const bool isInside = !formerDir.empty() && folder.starts_with(formerDir);
        return isInside ? dir_ + folder.substr(formerDir.size()) : folder;
    };
    FilePack::Destination mail = data;

    ComingMail coming;
    data.judge = [&](const std::string& path) {
        const Kind kind = kindOf(below(path));
        if (kind == Kind::message) return expect(path, coming) || overwrite ? Verdict::skip : Verdict::isThere;
        return kind == Kind::data ? Verdict::write : Verdict::skip;
    };
    data.amend = [&](const std::string& path, const std::string& extracted) {
        return path == folder_ + "config.ini"     ? amendData(extracted, coming)
               : path == folder_ + "delivery.ini" ? amendDelivery(extracted, data.moved)
                                                  : Done();
    };
    const Status restored = extract(data);

    const auto numbers = number(coming);
    if (!numbers) return {MessageId::backupFilesNotExtracted, numbers.cause()};
    // The data are here now, and name the text of the automatic answers. No other foreign file belongs there.
    mail.judge = [&, answer = findAnswerText(dir_)](const std::string& path) {
        const Kind kind = kindOf(below(path));
        if (kind == Kind::message) return lacks(path) ? Verdict::write : Verdict::skip;
        if (kind == Kind::foreign) return equalsNoCase(below(path), answer) ? Verdict::write : Verdict::refuse;
        return Verdict::skip;
    };
    mail.renamed = [&](const std::string& path) { return renamed(path, *numbers); };
    const Status rest = extract(mail);
    return restored ? rest : restored;
}

Done RestoredMailbox::takeMailOf(const std::string& mailbox) {
    const auto data = readData(mailbox + "config.ini");
    if (!data) return data.cause();
    ComingMail coming;
    coming.next = data->counters.nextMailUid;
    std::vector<std::pair<std::string, std::string>> mails;  // with their places here
    for (const auto& [uid, mail] : listMail(mailbox)) {
        const std::string folder(getFolderPart(mail));
        const std::string place = platform::findAnyCase(folder_ + folder) + mail.substr(folder.size());
        if (!expect(place, coming)) continue;
        coming.folders.insert(folder);
        mails.emplace_back(mailbox + mail, place);
    }
    const auto numbers = number(coming);
    if (!numbers) return numbers.cause();
    Done all;
    for (const auto& [from, to] : mails) {
        const Done made = makeMailboxFolder(getFolderPart(to));
        if (const Done moved = made ? platform::moveFile(from, renamed(to, *numbers)) : made; !moved) all = moved;
    }
    return all;
}

bool RestoredMailbox::lacks(const std::string& message) {
    const auto [folder, isNew] = mails_.try_emplace(std::string(getFolderPart(message)));
    if (isNew)
        for (const auto& name : platform::listNames(folder->first).value_or({}))
            folder->second.insert(identityOf(name));
    return !folder->second.contains(identityOf(message));
}

// Answers whether it comes: what the mailbox has does not.
bool RestoredMailbox::expect(const std::string& message, ComingMail& coming) {
    const auto mail = MessageFileName::parse(message).value_or(MessageFileName());
    const bool comes = lacks(message);
    if (comes) coming.numbers.insert(mail.uid);
    if (mail.hasOwnSuffix()) {
        coming.next = std::max(coming.next, mail.uid + 1);
        coming.isOfSameMailbox |= !comes;
    }
    return comes;
}

// In a mailbox in use they lie above those that mail programs know: there these look for new mail.
auto RestoredMailbox::number(const ComingMail& coming) const -> platform::Outcome<NewNumbers> {
    if (!isInUse_) return NewNumbers();
    // With no message in common, this mailbox was begun when the other was lost: mail programs know its numbers for
    // messages of that one, so the messages here get new ones too.
    std::multimap<std::uint32_t, std::string> mailHere;
    if (!coming.isOfSameMailbox) mailHere = listMail(folder_);
    if (!mailHere.empty() && mailHere.begin()->first >= coming.next) mailHere.clear();
    const std::size_t count = coming.numbers.size() + mailHere.size();
    if (count == 0) return NewNumbers();

    const std::string path = folder_ + "config.ini";
    auto data = readData(path);
    if (!data) return data.cause();
    std::uint32_t& next = data->counters.nextMailUid;
    next = std::max({next, data->counters.mailUidsReserved, coming.next});
    if (count > enoughNumbers - std::min(next, enoughNumbers)) return NewNumbers();
    NewNumbers numbers, numbersHere;
    for (const std::uint32_t uid : coming.numbers) numbers[uid] = next++;
    for (const auto& [uid, mail] : mailHere) numbersHere[uid] = next++;
    for (const std::string& folder : coming.folders) {
        if (data->findDir(folder)) continue;
        data->addDir(folder);
        (void)data->choices.subscribedDirs.add(folder);
    }
    if (const auto saved = fileAfterRestore(*std::move(data)).save(path); !saved) return saved.cause();
    for (const auto& [uid, mail] : mailHere)
        (void)platform::moveFile(folder_ + mail, renamed(folder_ + mail, numbersHere));
    return numbers;
}

// Its numbers do not go back, and folders that were made since stay.
Done RestoredMailbox::amendData(const std::string& extracted, ComingMail& coming) const {
    if (platform::getFileSize(extracted).value_or(0) > largestData) return platform::Cause::malformed();
    auto data = readData(extracted);
    const auto live = readData(folder_ + "config.ini");
    if (!data || !live) return data ? live.cause() : data.cause();
    const std::uint32_t archived = data->counters.nextMailUid;
    coming.next = std::max(coming.next, archived);
    if (isInUse_) keepWhatGrew(*data, *live);
    if (archived > live->counters.nextMailUid)
        data->counters.diskRun.clear();  // as after a power cut: higher ones were given
    return rewrite(extracted, fileAfterRestore(*std::move(data)).text());
}

// As for a new account where there is no file.
platform::Outcome<AccountData> RestoredMailbox::readData(const std::string& path) const {
    SettingsFileIni file;
    if (const Done loaded = file.load(path); !loaded && !loaded.isAbsent()) return loaded.cause();
    return AccountData::read(file, group_);
}

}  // namespace ovx
