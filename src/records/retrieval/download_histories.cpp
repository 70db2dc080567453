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

// Who has the mailbox under other login data now: by host and user, host and password, or the user alone.
auto findHeir(const POP3RetrConnection& former, std::vector<POP3RetrConnection>& newcomers) {
    const auto find = [&](bool sameHost, bool sameUser, bool samePassword) {
        return std::ranges::find_if(newcomers, [&](const POP3RetrConnection& one) {
            return (!sameHost || equalsNoCase(one.host.str(), former.host.str())) &&
                   (!sameUser || equalsNoCase(one.user.str(), former.user.str())) &&
                   (!samePassword || one.password == former.password);
        });
    };
    auto heir = find(true, true, false);
    if (heir == newcomers.end()) heir = find(true, false, true);
    return heir == newcomers.end() ? find(false, true, false) : heir;
}

}  // namespace

void followRetrievals(std::string_view stateRoot, const std::vector<POP3RetrConnection>& before,
                      const std::vector<POP3RetrConnection>& after) {
    const std::string root = ensureTrailingBackslash(stateRoot);
    std::vector<POP3RetrConnection> newcomers;
    std::ranges::copy_if(after, std::back_inserter(newcomers), [&](const auto& one) { return !isNamed(before, one); });
    for (const POP3RetrConnection& former : before) {
        if (isNamed(after, former)) continue;
        const std::string folder = root + POP3RetrServerState::stateFolderName(former);
        const std::string file = POP3RetrServerState::statePath(root, former);
        const auto heir = findHeir(former, newcomers);
        if (heir == newcomers.end()) {
            (void)platform::removeFile(file);
        } else if (!platform::fileIsAbsent(file)) {
            (void)platform::makeFolder(root + POP3RetrServerState::stateFolderName(*heir));
            (void)platform::renameOver(file, POP3RetrServerState::statePath(root, *heir));
            newcomers.erase(heir);
        }
        (void)platform::removeFolder(folder);  // stays while it holds others
    }
}

}  // namespace ovx
