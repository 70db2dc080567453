#include "gui/pages/services/retrieval_dialog.h"

#include "gui/pages/address_list.h"
#include "gui/pages/domain_entry_list.h"
#include "gui/tools/tool_dialogs.h"
#include "records/retrieval/pop3_retr_auto.h"
namespace ovx {
using namespace form;
namespace {

// clang-format off
struct DlgPOP3RetrMailHeadDomain : SettingsDialog {
    DlgPOP3RetrMailHeadDomain(QWidget* owner, SettingsNode& node, std::string_view title,
                              POP3RetrAuto::HeaderDomain& rule)
        : SettingsDialog(owner, node, title) {
        setRows({
            text("&Domain", rule.domain),
            check("&Convert email addresses to domain", rule.useConvertDomain).beside({text({}, rule.convertDomain)}),
        }, 36);
    }
};
// clang-format on

}  // namespace

DlgPOP3Retr::DlgPOP3Retr(QWidget* owner, SettingsNode& node, std::string_view title, POP3RetrAuto& r)
    : SettingsDialog(owner, node, title, "POP3Retrievals#add-edit-pop3-retrieval") {
    POP3RetrConnection& c = r.connection;
    const auto test = [this, &node, &c] {
        if (confirmRemoteTest(this, "Test POP3 retrieval", "POP3 retrieval", "remote location"))
            runRetrievalTest(this, node.system(), c);
    };
    const DomainEntryList<DlgPOP3RetrMailHeadDomain, POP3RetrAuto::HeaderDomains> rules{
        this, node, r.domains, {"<New Delivery Domain>", "Add delivery domain", "Edit delivery domain"}};
    const auto itemOf = [](const POP3RetrAuto::HeaderDomain& rule) { return ListItem{{rule.describe()}}; };
    const Text headers{[&r] { return r.checkHeaders.join(); },
                       [&r](const std::string& names) { r.checkHeaders = ExtensionList(names); }};
    // clang-format off
    setRows({
        check("Ena&ble POP3 retrieval", c.enabled),
        columns({
            group("Server connection", {
                text("&Host",               c.host),
                number("P&ort",             c.port),
                text("&User",               c.user),
                password("&Password",       c.password),
                text("Destination &folder", c.destinationFolder),
                check("Use &SSL", c.useSSL).under({
                    check("Only allo&w secure connections", c.requireSSL),
                }),
                button("&Test POP3 retrieval", test),
            }),
            group("On server email deletion", {
                check("Leave a &copy of emails on the server", c.useLeaveCopyOnServer).under({
                    check("Delete after (da&ys)", c.useDeleteAfterDays).beside({number({}, c.deleteAfterDays)}),
                    check("Delete if &number of emails exceeds", c.useDeleteAfterCount)
                        .beside({number({}, c.deleteAfterCount)}),
                }),
            }),
        }, {
            group("Always deliver to email addresses", {
                deliveryAddressList(this, node, r),
            }),
            group("Deliver to email addresses in email header (to, cc and bcc)", {
                check("Enable email header deli&very", r.useHeaderAddresses).under({
                    list("Only deliver to email addresses for domains", {}, itemsOf(r.domains, itemOf), rules.commands()),
                    text("Use heade&rs", headers),
                    check("&Ignore email addresses for non-existent users", r.useOnlyDeliverToExistentUsers),
                }),
            }),
        }).when([&c] { return c.enabled; }),
    }, 62);
    // clang-format on
}

}  // namespace ovx
