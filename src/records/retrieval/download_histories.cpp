#include "records/retrieval/download_histories.h"

#include <algorithm>

#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
#include "records/retrieval/pop3_retr_server_state.h"
namespace ovx {
namespace {

bool isNamed(const std::vector<POP3RetrConnection>& all, const POP3RetrConnection& mailbox) {
    return std::ranges::any_of(all, [&](const auto& one) { return mailbox.isSameRemoteAccount(one); });
}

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

    for (const POP3RetrConnection& former : left) {
        // Another host or user may have given the same ids to mail that nobody has fetched yet. A blank that was copied
        // along makes no other host.
        const auto heir = std::ranges::find_if(newcomers, [&](const POP3RetrConnection& one) {
            return equalsNoCase(trim(one.host.str()), trim(former.host.str())) &&
                   equalsNoCase(one.user.str(), former.user.str());
        });
        if (heir != newcomers.end()) {
            (void)platform::makeFolder(folderOf(*heir));
            (void)platform::renameOver(historyOf(former), historyOf(*heir));
            newcomers.erase(heir);
        } else {
            (void)platform::removeFile(historyOf(former));
        }
        (void)platform::removeFolder(folderOf(former));  // stays while it holds others
    }
}

}  // namespace ovx
