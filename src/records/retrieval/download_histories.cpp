#include "records/retrieval/download_histories.h"

#include <algorithm>

#include "core/files/paths.h"
#include "platform/files.h"
#include "records/retrieval/pop3_retr_server_state.h"
namespace ovx {
namespace {

bool isNamed(const std::vector<POP3RetrConnection>& all, const POP3RetrConnection& mailbox) {
    return std::ranges::any_of(all, [&](const auto& one) { return mailbox.isSameRemoteAccount(one); });
}

// What of the login data may be the same where a mailbox got others; the surest sign comes first.
struct Likeness {
    bool host, user, password;
    bool holds(const POP3RetrConnection& a, const POP3RetrConnection& b) const {
        return (!host || equalsNoCase(a.host.str(), b.host.str())) &&
               (!user || equalsNoCase(a.user.str(), b.user.str())) && (!password || a.password == b.password);
    }
};
constexpr Likeness likenesses[] = {{true, true, false}, {true, false, true}, {false, true, true}, {false, true, false}};

}  // namespace

void followRetrievals(std::string_view stateRoot, const std::vector<POP3RetrConnection>& before,
                      const std::vector<POP3RetrConnection>& after) {
    const std::string root = ensureTrailingBackslash(stateRoot);
    const auto historyOf = [&](const auto& mailbox) { return POP3RetrServerState::statePath(root, mailbox); };
    const auto folderOf = [&](const auto& mailbox) { return root + POP3RetrServerState::stateFolderName(mailbox); };
    std::vector<POP3RetrConnection> left, newcomers;
    std::ranges::copy_if(before, std::back_inserter(left), [&](const auto& one) {
        return !isNamed(after, one) && !platform::fileIsAbsent(historyOf(one));
    });
    std::ranges::copy_if(after, std::back_inserter(newcomers), [&](const auto& one) { return !isNamed(before, one); });

    const auto leave = [&](const POP3RetrConnection& former, const POP3RetrConnection* heir) {
        if (heir) {
            (void)platform::makeFolder(folderOf(*heir));
            (void)platform::renameOver(historyOf(former), historyOf(*heir));
        } else {
            (void)platform::removeFile(historyOf(former));
        }
        (void)platform::removeFolder(folderOf(former));  // stays while it holds others
    };
    for (const Likeness& likeness : likenesses)
        std::erase_if(left, [&](const POP3RetrConnection& former) {
            const auto heir =
                std::ranges::find_if(newcomers, [&](const auto& one) { return likeness.holds(one, former); });
            if (heir == newcomers.end()) return false;
            leave(former, &*heir);
            newcomers.erase(heir);
            return true;
        });
    for (const POP3RetrConnection& former : left) leave(former, nullptr);
}

}  // namespace ovx
