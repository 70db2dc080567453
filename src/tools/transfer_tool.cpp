#include "tools/transfer_tool.h"

#include <algorithm>
#include <optional>

#include "accounts/edit_session.h"
#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/registry.h"
#include "accounts/user_edit.h"
#include "core/catalogue/languages.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "net/tcp_socket.h"
#include "platform/native_paths.h"
#include "records/webmail/web_mail_settings.h"
#include "server/mail_system.h"
#include "tools/anti_spam_data_at_rest.h"
#include "tools/older_installation/former_imports.h"
#include "tools/older_installation/older_accounts.h"
#include "tools/older_installation/older_files.h"
#include "tools/registry_held_alone.h"
namespace ovx {
namespace {

void convert(WebMailSettings& settings) {
    if (equalsNoCase(settings.defaultTemplateDir, "webmailenhanced\\original\\"))
        settings.setDefaultTemplateDir("webmail\\default\\");
    // Older versions named themselves with their number.
    if (matchWildcard(settings.baseMessage.text, "Powered by *" + std::string(productName) + "*") &&
        !containsText(settings.baseMessage.text, "\n"))
        settings.baseMessage = WebMailSettings().baseMessage;
    ExtensionList required;
    for (const std::string& field : settings.requiredSignupFields.items())
        required.add(equalsNoCase(field, "givenname")    ? "firstName"
                     : equalsNoCase(field, "locality")   ? "state"
                     : equalsNoCase(field, "postalcode") ? "postcode"
                                                         : field);
    settings.requiredSignupFields = required;
    settings.useArchiveButton = settings.useJunkButton = true;
    settings.archiveButtonToDir = "Archive";
    settings.junkButtonToDir = "Junk E-mail";
}

bool areOfThisMachine(const ExtensionList& addresses) {
    return std::ranges::any_of(addresses.items(), [](const std::string& address) {
        return TCPSocket(IPLookupMode::ip4ThenIp6).listen(0, address);
    });
}

void convert(Group& group) {
    for (const auto* folder : {"Sent", "Deleted", "Drafts", "Archive", "Junk E-mail"}) {
        group.defaultDirs.add(folder);
        group.permanentDirs.add(folder);
    }
    group.useDefaultDirs = group.usePermanentDirs = true;
}

}  // namespace

class OVXTransferTool::Run {
public:
    Run(OVXTransferTool& tool, const std::string& source, AdminLogin login)
        : tool_(tool),
          server_(tool.system_.server()),
          accounts_(server_.getAccounts()),
          source_(source),
          login_(login),
          files_(source, tool.stopSignal()) {}

    void takeOver() {
        tool_.setStatusText(initialising);
        if (!went("All", files_.check()) || !went("All", former_.status())) return;
        older_.emplace(platform::findAnyCase(source_));
        if (!went("All", older_->status())) return;
        for (const auto& [what, why] : older_->foreign()) went(what, why);
        for (const auto& [file, why] : older_->unreadable()) went(file, why);
        if (!older_->foreign().empty() || !checkSpace() || !copyAndLoad()) return;
        if (!former_.broughtSettings()) {
            tool_.setStatusText("Converting WebMail settings...");
            WebMailSettings webMail = *server_.getSettings<WebMailSettings>();
            convert(webMail);
            if (went("WebMail Settings", server_.updateSettings(webMail)) && hasAllSettings_) former_.noteSettings();
        }
        tool_.setStatusText("Converting Group settings...");
        edit("Group settings", &Run::convertGroups);
        edit("User settings", &Run::convertUsers);
        tool_.setStatusText(completed);
    }

private:
    bool checkSpace() {
        const auto free = platform::freeSpace({});
        if (!free) return went("All", {MessageId::diskSpaceNotVerified, free.cause()});
        tool_.setStatusText("Calculating disk space requirements...");
        return *free >= files_.measure() / 10 * 12 || went("All", MessageId::notEnoughDiskSpace);
    }

    void copy() {
        std::optional<AntiSpamDataAtRest> atRest;  // or their next save would undo the copy
        const auto begin = [&](std::string_view folder) {
            tool_.setStatusText("Importing '" + std::string(folder) + "'...");
            if (former_.broughtSettings() || !startsWithNoCase(ensureTrailingBackslash(folder), "config\\spam\\"))
                atRest.reset();
            else if (!atRest)
                atRest.emplace(server_);
        };
        files_.copy(*older_, former_, begin, [&](const std::string& path, const Status& failure) {
            went(path, failure);
            hasAllSettings_ &= older_->holds(path);
        });
    }

    bool copyAndLoad() {
        RegistryHeldAlone registry(accounts_);
        const auto now = server_.getSettings<MailServerSettings>();
        if (!went("All", registry.take(now->accountPath.str()))) return false;
        // Whoever has users here keeps them where they are, and later imports change no settings at all.
        const bool keepsSource = former_.broughtSettings() || accounts_.getRegistry()->countUsers() > 0;
        MailServerSettings source = keepsSource ? *now : older_->general();
        source.accountPath =
            FolderPath(keepsSource ? accounts_.getAccountRoot() : platform::findAnyCase(older_->root()));
        if (const std::string error = source.useODBC ? testODBCDatabase(source) : ""; !error.empty())
            return went("All", {MessageId::odbcConnectFailed, error});
        older_->comeTo(*accounts_.getRegistry(), source.accountPath.str());
        former_.begin();
        copy();
        if (tool_.shouldStop()) return false;

        tool_.setStatusText("Converting settings to UTF-8...");
        const SettingsConversionResult converted = convertSettingsFolder("config\\");
        if (!converted.ok) return went("All", {MessageId::importUtf8ConversionFailed, converted.message});
        tool_.setStatusText("Converted " + uintToString(converted.changed) + " of " + uintToString(converted.total) +
                            " settings files to UTF-8.");
        const auto tellLeftOut = [this](const std::string& what, const Status& why) { went(what, why); };
        if (!went("All", older_->bringRegistry(*accounts_.getRegistry(), source, former_, tellLeftOut))) return false;
        if (!former_.broughtSettings() && !went("All", bringGeneralSettings(source))) return false;
        MailServer::Errors errors;
        server_.loadAgain(errors);
        for (const MessageId error : errors) went("All", error);
        return errors.empty();
    }

    // An administrator keeps his login, and the users the place that `source` names.
    Status bringGeneralSettings(const MailServerSettings& source) {
        const std::string file = "config\\mailserver.ini";
        SettingsFileIni next(true), now(true), kept;
        const platform::Done read = next.load(platform::findAnyCase(source_ + file));
        if (read.isAbsent()) return {};
        if (!read) return {MessageId::importCopyFailed, read.cause()};
        (void)now.load(file);
        // Its lists of allowed and blocked addresses may be from before IPv6. What else it does not say stays as it is.
        if (!next.contains("iplookupmode")) next.setValue("iplookupmode", "0");
        for (std::size_t i = 0; i < now.getValueCount(); ++i)
            if (!next.contains(now.getKeyAt(i))) next.setValue(now.getKeyAt(i), now.getValueAt(i));
        const auto set = [&next](std::string_view key, std::string_view value) {
            if (!next.replaceValue(key, value)) next.setValue(key, value);
        };
        writeFields(kept, source, {});
        for (std::size_t i = 0; i < kept.getValueCount(); ++i)
            if (const std::string& key = kept.getKeyAt(i); key == "accountpath" || containsText(key, "odbc"))
                set(key, kept.getValueAt(i));
        if (login_ == AdminLogin::staysAsItIs && !now.getValue("adminuser").value_or("").empty())
            for (const std::string_view key : {"adminuser", "adminpass"}) set(key, now.getValue(key).value_or(""));
        // Nobody could reach the server at another computer's addresses.
        const auto general = SettingsStoreIni<MailServerSettings>::read(next);
        if (general.useBindIPs && !areOfThisMachine(general.bindIPs)) {
            set("usebindips", now.getValue("usebindips").value_or("0"));
            set("bindips", now.getValue("bindips").value_or(""));
        }
        return statusOf(next.save(file), MessageId::importCopyFailed);
    }

    void edit(const std::string& what, void (Run::*work)(EditSession&)) {
        Accounts::Errors errors;
        EditHandle session = accounts_.beginEdit(false, errors);
        if (!session) return void(went(what, MessageId::accountsEditedByAnotherAdministrator));
        (this->*work)(*session);
        errors.clear();
        accounts_.endEdit(session, errors);
        for (const MessageId error : errors) went(what, error);
    }

    void convertGroups(EditSession& session) {
        const auto registry = accounts_.getRegistry();
        for (Group group : registry->groups) {
            if (former_.broughtSettings() && before_->findGroup(group.name.str())) continue;
            convert(group);
            went("Group " + group.name.str(), session.saveGroup(group.name.str(), group).status);
        }
    }

    void convertUsers(EditSession& session) {
        const EditSession::ManyUsers many(session);
        const auto registry = accounts_.getRegistry();
        for (const RegistryDomain& domain : registry->domains)
            for (const User& user : domain.users)
                went("User " + user.name.str(), convertUser(session, user, domain->name.str()));
    }

    Status convertUser(EditSession& session, const User& user, const std::string& domain) {
        Result<UserEdit> edit = accounts_.getUser(user.name.str(), domain);
        if (!edit) return edit.status();
        AccountOptions& options = edit->settings.options;
        options.language = std::string(normalizeLanguageCode(options.language));
        return session.saveUser(user.name.str(), domain, *edit).status;
    }

    bool went(const std::string& what, const Status& outcome) {
        if (!outcome) tool_.addLine(ToolLogLine::of(what, outcome));
        return bool(outcome);
    }

    OVXTransferTool& tool_;
    MailServer& server_;
    Accounts& accounts_;
    const std::string source_;
    const AdminLogin login_;
    const OlderFiles files_;
    std::optional<OlderAccounts> older_;
    FormerImports former_;
    const std::shared_ptr<const Registry> before_ = accounts_.getRegistry();
    bool hasAllSettings_ = true;
};

OVXTransferTool::OVXTransferTool(MailSystem& system)
    : ToolJobWithLines(system.server().getThreadPool()), system_(system) {}

Status OVXTransferTool::start(std::string_view sourceFolder, AdminLogin login) {
    endFormerRun();
    return launch([=, this, source = normalizeFolderPath(sourceFolder)] { Run(*this, source, login).takeOver(); });
}

std::string findOlderInstallation(bool versionedOnly) {
    const std::string own = platform::realPath({});
    for (const std::string_view version : {" 6", " 5", " 4", " 3", " 2", ""}) {
        if (version.empty() && versionedOnly) break;
        const std::string folder = platform::findAnyCase(std::string(getFolderPart(own)) + "\\" +
                                                         std::string(productName) + std::string(version));
        if (platform::folderExists(folder) && platform::realPath(folder) != own) return folder;
    }
    return {};
}

SettingsConversionResult convertSettingsFolder(std::string_view root) {
    SettingsConversionResult result;
    if (!platform::folderExists(root)) {
        result.message = "data root does not exist: " + std::string(root);
        return result;
    }
    const auto convertFile = [&](const std::string& below) {
        if (!endsWithNoCase(below, ".ini")) return true;
        ++result.total;
        const std::string path = ensureTrailingBackslash(root) + below;
        const auto before = platform::readFile(path);
        if (!before) return true;
        SettingsFileIni file(true);
        file.parse(*before);
        if (file.text() == *before) return true;  // as all are that the running server writes
        if (file.save(path))
            ++result.changed;
        else
            result.message = "failed to write converted file: " + path;
        return result.message.empty();
    };
    const auto holdsSettings = [](const std::string& folder) {
        return !equalsNoCase(getFileNamePart(folder), "@@@filestore");
    };
    (void)walkFolder(root, convertFile, holdsSettings);
    result.ok = result.message.empty();
    return result;
}

}  // namespace ovx
