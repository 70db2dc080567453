#pragma once
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/result.h"
#include "core/settings/settings_file.h"
#include "platform/ascii.h"
#include "records/server/mail_server_settings.h"
namespace ovx {
class FormerImports;
class Registry;

// The accounts of an older installation on their way here. Its settings may hold full paths of another computer: those
// below its own folder become paths of this one. All are looked at before anything is taken over.
class OlderAccounts {
public:
    explicit OlderAccounts(const std::string& folder);  // of that installation, with its trailing "\"
    const Status& status() const { return status_; }    // of its users, when they are in a database
    const MailServerSettings& general() const { return general_; }

    struct Foreign {
        std::string what, path;  // "User ann@example.org"
    };
    const std::vector<Foreign>& foreign() const {
        return foreign_;
    }                                                  // they lie elsewhere, and nothing brings them here
    const std::string& root() const { return root_; }  // of the accounts, as seen from the folder

    bool holds(std::string_view file) const;  // below the root, or where a record has its own place

    // Where its files and folders come to: whoever is here keeps his mailbox, and has moved it perhaps since an import;
    // what else lies below its root comes to `accountRoot`. Without this call all comes to the same path.
    void comeTo(const Registry& here, const std::string& accountRoot);
    std::string placeHere(const std::string& path) const;

    // Adds them to the registry `here`, at the account root of `source`, once the folders are here: one that was
    // spelled in two ways is one. Its users come to wherever `source` keeps them. What the registry has already stays,
    // and what it has no more stays away; but the groups, while it has no user, are the older ones. Users and lists are
    // left out whose domain is an alias or a backup here; a later import brings them.
    using TellLeftOut = std::function<void(const std::string& address)>;
    Status bringRegistry(const Registry& here, const MailServerSettings& source, FormerImports& former,
                         const TellLeftOut& tellLeftOut) const;

private:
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
    std::vector<std::string> otherPlaces_;  // not below the root
    std::map<std::string, std::string, LessNoCase> placesHere_;
    std::vector<Foreign> foreign_;
};

}  // namespace ovx
