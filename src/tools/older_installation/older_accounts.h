#pragma once
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/name_changes.h"
#include "core/result.h"
#include "core/settings/settings_file.h"
#include "platform/ascii.h"
#include "records/server/mail_server_settings.h"
namespace ovx {
class FormerImports;
class Registry;

// Reads a settings file, unless a part of it is missing: that would bring half a name, or half a person's folder.
platform::Done readWhole(const std::string& path, SettingsFileIni& file);

// The accounts of an older installation on their way here. Its settings may hold full paths of another computer: those
// below its own folder become paths of this one. All are looked at before anything is taken over.
class OlderAccounts {
public:
    explicit OlderAccounts(const std::string& folder);  // of that installation, with its trailing "\"
    // A failure when the folder is none of an installation, or its users are in a database that cannot be read.
    const Status& status() const { return status_; }
    const MailServerSettings& general() const { return general_; }

    struct Finding {
        std::string what;
        Status why;
    };
    // What lies elsewhere, so that nothing brings it here: "User ann@example.org: D:\ann\".
    const std::vector<Finding>& foreign() const { return foreign_; }
    // Files of the registry that are not whole, as when a copy broke off. Nothing of their kind comes until they are.
    // All but that of the users may be missing, where there were none of that kind.
    const std::vector<Finding>& unreadable() const { return unreadable_; }
    const std::string& root() const { return root_; }  // of the accounts, as seen from the folder

    bool holds(std::string_view file) const;                  // below the root, or where a record has its own place
    bool isMailboxOfNobody(const std::string& folder) const;  // none of its users has it

    // Where its files and folders come to: whoever is here keeps his mailbox, and has moved it perhaps since an import;
    // what else lies below its root comes to `accountRoot`, but nobody's mail to somebody else's mailbox. Without this
    // call all comes to the same path.
    void comeTo(const Registry& here, const std::string& accountRoot);
    std::string placeHere(const std::string& path) const;

    // Adds them to the registry `here`, at the account root of `source`, once the folders are here: one that was
    // spelled in two ways is one. Its users come to wherever `source` keeps them. What the registry has already stays,
    // and what it has no more stays away; but the groups, while it has no user, are the older ones. Left out is what
    // nobody could make here by hand: whose address belongs to something else, whose domain takes no accounts, or who
    // names a domain, a group or a user whom there is not; and a list without its members, and the mail of whoever has
    // no mailbox there. A later import brings it.
    using TellLeftOut = std::function<void(const std::string& what, const Status& why)>;
    Status bringRegistry(const Registry& here, const MailServerSettings& source, FormerImports& former,
                         const TellLeftOut& tellLeftOut) const;

private:
    using Keys = std::set<std::string, std::less<>>;
    Status admit(const SettingsFileIni& record, RecordKind kind, const Registry& here,
                 const std::vector<Keys>& there) const;
    Status findMembers(const SettingsFileIni& list) const;
    std::string mailboxOf(const SettingsFileIni& user) const;
    void takeWaitingChanges();
    void findFormerFolder(const std::string& path);
    void look(const std::string& what, std::string_view path);
    std::string convert(std::string_view path) const;
    SettingsFileIni convertRecord(const SettingsFileIni& record) const;

    const std::string folder_;
    MailServerSettings general_;
    Status status_;
    std::string formerFolder_;  // where it was on the other computer, when a full path tells
    std::string root_ = "config\\accounts\\";
    std::vector<SettingsFileIni> files_;    // of the registry, in the order of its kinds
    Keys mailboxes_;                        // where they really lie
    std::vector<std::string> otherPlaces_;  // not below the root
    std::map<std::string, std::string, LessNoCase> placesHere_;
    std::vector<Finding> foreign_, unreadable_;
};

}  // namespace ovx
