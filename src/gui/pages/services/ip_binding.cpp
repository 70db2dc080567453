#include "accounts/accounts.h"
#include "gui/pages/domain_entry_list.h"
#include "gui/pages/services/out_mail_pages.h"
#include "gui/pickers/pickers.h"
namespace ovx {
using namespace form;
namespace {

class DlgOutMailLocalIP : public SettingsDialog {
public:
    DlgOutMailLocalIP(QWidget* owner, SettingsNode& node, std::string_view title, DomainLocalIp& bind)
        : SettingsDialog(owner, node, title) {
        setRows(
            {
                text("&Domain", bind.domain).beside({button("&Select", [this, &bind] { selectDomain(bind.domain); })}),
                text("&Local IP address", bind.ip),
            },
            32);
    }

private:
    void selectDomain(std::string& domain) {
        const std::vector<std::string> domains = accountsOf(node).getDomainNames();
        if (domains.empty()) return inform(this, "Select domain", "You have not yet created any domains.");
        DlgGetStringList picker(this, "Select domain", "Domain", domains);
        if (picker.run()) domain = domains[picker.selectedIndex];
    }
};

}  // namespace

PageOutMailIPBinding::PageOutMailIPBinding(SettingsNode& node, OutMailSettings& s)
    : SettingsPage(node, "IP binding", "ip-address-binding") {
    const DomainEntryList<DlgOutMailLocalIP, decltype(s.localIps)> editor{
        this,
        node,
        s.localIps,
        {"<New Local IP Bind>", "Add local IP bind", "Edit local IP bind", "Delete local IP binds",
         "Are you sure you want to delete the selected local IPs?"}};
    const auto itemOf = [](const DomainLocalIp& bind) { return ListItem{{bind.describe()}}; };
    // clang-format off
    setRows({
        group("Local IP address binding on outbound connections", {
            check("Default &bind to local IP address", s.useDefaultLocalIp).beside({text({}, s.defaultLocalIp)}),
            list("Bind to local IP address when sending from domain", {}, itemsOf(s.localIps, itemOf), editor.commands()),
        }),
    });
    // clang-format on
}

}  // namespace ovx
