// The flags of stored messages: each change is another name for the file.
#include <algorithm>
#include <map>

#include "store/account_access.h"
namespace ovx {

// `change` tells what becomes of a message's flags as they are on disk now.
MailChange AccountControl::setFlags(std::string_view name, const Uids* uids,
                                    const std::function<MailFlags(const MailState&)>& change) {
    Access account(*this, Access::changing);
    if (!account) return {account.error()};
    const auto folder = account.findFolder(name);
    if (!folder) return {folder.error()};
    const auto rename = [&](const MailState& mail) -> std::optional<MailState> {
        MailState renamed = mail;
        renamed.flags = change(mail);
        if (renamed.flags != mail.flags && !platform::moveFile(mail.getPath(), renamed.getPath())) return {};
        return renamed;
    };
    const auto all = [&] {
        return account.findMails(*folder, [&](const MailState& mail) { return change(mail) != mail.flags; });
    };
    const auto walk = account.walk(*folder, uids ? *uids : all(), rename);
    account.folders().change(folder->entry.name, walk.before, walk.after);
    const bool saved = walk.before == walk.after || account.save();

    MailChange result;
    if (!saved || !walk.isWhole()) result.status = MessageId::accountAccessFailed;
    result.partial = !result && !walk.after.empty();
    for (const MailState& mail : walk.after) result.uids.push_back(mail.uid);
    return result;
}

MailChange AccountControl::changeFlags(std::string_view client, std::string_view folder, const Uids& uids,
                                       FlagChange change) {
    MailChange result = setFlags(folder, &uids, [&](const MailState& mail) { return change.applyTo(mail.flags); });
    (void)state_->report(client, "Update Email States", std::to_string(uids.size()) + " emails.", result.status);
    return result;
}
MailChange AccountControl::markEmailsRead(std::string_view client, std::string_view folder) {
    MailChange result = setFlags(folder, nullptr, [](const MailState& mail) {
        return FlagChange{MailFlags::seen, 0}.applyTo(mail.flags);
    });
    (void)state_->report(client, "Mark Emails Read",
                         "Directory=" + std::string(folder) + ", Updated " + std::to_string(result.uids.size()) + ".",
                         result.status);
    return result;
}

MailChange AccountControl::updateEmailStates(std::string_view client, const std::vector<MailState>& mails) {
    std::map<std::string, std::map<std::uint32_t, MailFlags>, LessNoCase> folders;
    for (const MailState& mail : mails) folders[mail.getFolderName()][mail.uid] = mail.flags;
    MailChange result;
    for (const auto& [folder, wanted] : folders) {
        Uids uids;
        for (const auto& [uid, flags] : wanted) uids.push_back(uid);
        const MailChange part = setFlags(folder, &uids, [&](const MailState& mail) { return wanted.at(mail.uid); });
        if (!part) result.status = part.error();
        result.uids.insert(result.uids.end(), part.uids.begin(), part.uids.end());
    }
    result.partial = !result && !result.uids.empty();
    (void)state_->report(client, "Update Email States", std::to_string(mails.size()) + " emails.", result.status);
    return result;
}
MailChange AccountControl::updateDirectoryEmailStates(std::string_view client, const AccountSubDirState& listing) {
    std::vector<MailState> mails;
    mails.reserve(listing.getCount());
    listing.mails().each([&](const MailState& mail) { mails.push_back(mail); });
    return updateEmailStates(client, mails);
}

}  // namespace ovx
