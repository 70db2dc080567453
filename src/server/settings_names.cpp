#include <type_traits>

#include "accounts/following.h"
#include "records/access/imap4_settings.h"
#include "records/access/pop3_settings.h"
#include "records/remoteadmin/remote_admin_settings.h"
#include "server/mail_server.h"

// How the settings of the server and its services follow the accounts that they name.
namespace ovx {

class MailServer::Names : public SettingsWithNames {
public:
    explicit Names(MailServer& server) : server_(server) {}

    std::string findNeed(const NameChanges& gone) const override {
        std::string who;
        eachRecord([&](const auto& settings, const std::string& name) {
            if (needsAny(settings, gone)) who += (who.empty() ? "" : ", ") + name;
        });
        return who;
    }
    bool nameAny(const NameChanges& changes) const override {
        bool does = false;
        eachRecord([&](const auto& settings, const std::string&) { does = does || namesAny(settings, changes); });
        return does;
    }
    std::function<void()> follow(const NameChanges& changes) override {
        std::vector<std::function<void()>> takeBacks;
        eachRecord([&](const auto& settings, const std::string&) {
            using Record = std::remove_cvref_t<decltype(settings)>;
            if (!namesAny(settings, changes)) return;
            Record before, after;
            change<Record>([&](Record& now) {
                before = now;
                followNames(now, changes);
                after = now;
            });
            takeBacks.push_back(
                [this, before, after] { change<Record>([&](Record& now) { putChange(after, before, now); }); });
        });
        if (takeBacks.empty()) return nullptr;
        return [takeBacks] {
            for (const auto& takeBack : takeBacks) takeBack();
        };
    }

private:
    // Calls `work(settings, whose they are)`.
    template <class Work>
    void eachRecord(Work&& work) const {
        work(*server_.general_.get(), "General Settings");
        eachOf<SMTPSettings, POP3Settings, IMAP4Settings, WebMailSettings, LDAPSettings, RemoteAdminSettings,
               POP3RetrSettings, OutMailSettings, ContentFilteringSettings, AntivirusFilteringSettings>(work);
    }
    template <class... Records, class Work>
    void eachOf(Work&& work) const {
        for (const auto& service : server_.services_.all()) (tryOne<Records>(*service, work), ...);
    }
    template <class Record, class Work>
    static void tryOne(const Service& service, Work&& work) {
        if (const auto* owner = dynamic_cast<const SettingsOwner<Record>*>(&service))
            work(*owner->settings().get(), service.getDisplayName());
    }

    // Whatever else the settings say was accepted before.
    template <class Record>
    void change(const std::function<void(Record&)>& make) const {
        (void)server_.changeSettings<Record>([&](Record& settings) {
            make(settings);
            std::scoped_lock hold(server_.updating_);
            if constexpr (std::is_same_v<Record, MailServerSettings>)
                return server_.applyGeneral(settings, {});
            else
                return server_.update(settings, {});
        });
    }

    MailServer& server_;
};

std::string MailServer::findUsersOfCertificate(std::string_view name) const {
    NameChanges gone;
    gone.addRemovedCertificate(name);
    return names_->findNeed(gone);
}
std::unique_ptr<SettingsWithNames> MailServer::makeNames() { return std::make_unique<Names>(*this); }

}  // namespace ovx
