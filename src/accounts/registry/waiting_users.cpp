/*
 * Keeps a list of user changes in memory and in a file, each with the user as he was before and as
 * he is now. read fills the list, keep and the forget methods change it and write the file anew,
 * and putInto later applies one change to the source's record. A failed read blocks keep until a
 * later read succeeds.
 */
#include "accounts/registry/waiting_users.h"

#include "core/settings/edited_record.h"
#include "core/settings/settings_store.h"
#include "core/text/strings.h"
namespace ovx {

bool WaitingUsers::Change::isOf(std::string_view ofDomain, std::string_view name) const {
    return equalsNoCase(domain, ofDomain) && user.hasName(name);
}
bool WaitingUsers::Change::putInto(User& now) const {
    const User there = now;
    // Carries over what differs between before and user; the other fields keep what now has.
    putChange(before, user, now);
    // A password that is no longer the one in before was set there meanwhile and wins: with "a"
    // before, "c" here and "b" there, "b" stays.
    if (there.password != before.password) now.password = there.password;
    return now != there;
}

platform::Done WaitingUsers::read() {
    if (path_.empty()) return {};
    SettingsFileIni file;
    const platform::Done loaded = file.load(path_);
    // A file that does not exist is no failure; it means that nothing waits. Other failures return
    // before the list is cleared.
    unreadable_ = loaded.isAbsent() ? platform::Cause() : loaded.cause();
    if (unreadable_) return unreadable_;
    changes_.clear();
    for (std::size_t i = 0; i < file.getSectionCount(); ++i) {
        const SettingsFileIni& section = file.getSectionAt(i);
        // Without the earlier state nobody could tell what was changed, so such a section is
        // passed over.
        if (const SettingsFileIni* before = section.getSection("before"))
            changes_.push_back({std::string(section.getValue("domain").value_or("")),
                                SettingsStoreIni<User>::read(*before), SettingsStoreIni<User>::read(section)});
    }
    return {};
}
platform::Done WaitingUsers::save() const {
    SettingsFileIni file;
    for (const auto& [domain, before, user] : changes_) {
        SettingsFileIni* section = file.addSection("-");
        section->setValue("domain", domain);
        writeFields(*section, user, {});
        writeFields(*section->addSection("before"), before, {});
    }
    return file.save(path_);
}

platform::Done WaitingUsers::keep(std::string_view domain, const User& before, const User& user) {
    if (unreadable_) return unreadable_;
    const std::vector<Change> former = changes_;
    // A second change of the same user replaces user but leaves before alone, since that is still
    // what the source has.
    const auto known = std::ranges::find_if(changes_, [&](auto& one) { return one.isOf(domain, user.name.str()); });
    if (known == changes_.end())
        changes_.push_back({std::string(domain), before, user});
    else
        known->user = user;
    const platform::Done saved = save();
    // Goes back to the former list, so that memory and the caller's answer agree.
    if (!saved) changes_ = former;
    return saved;
}

void WaitingUsers::forget(std::string_view domain, std::string_view user) {
    std::vector<Change> left = changes_;
    std::erase_if(left, [&](const Change& one) { return one.isOf(domain, user); });
    forgetAllBut(std::move(left));
}
void WaitingUsers::forgetAllBut(std::vector<Change> left) {
    // Compares sizes only, so left has to be a part of the present list.
    if (left.size() == changes_.size()) return;
    changes_ = std::move(left);
    (void)save();
}

void WaitingUsers::follow(const NameChange& renaming) {
    for (Change& one : changes_) {
        if (renaming.kind == RecordKind::domains && equalsNoCase(one.domain, renaming.oldName)) {
            one.domain = renaming.newName;
        } else if (renaming.kind == RecordKind::users && one.isOf(renaming.oldDomain, renaming.oldName)) {
            one.domain = renaming.newDomain;
            // Both states get the new name, so that the renaming does not look like a change that
            // waits.
            one.before.name = one.user.name = renaming.newName;
        }
    }
}

}  // namespace ovx
