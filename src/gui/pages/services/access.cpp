// POP3, IMAP4 and Remote admin: the services that have little more than their ports.
#include "gui/pages/services/listening.h"
#include "gui/pages/services/service_nodes.h"
#include "records/access/imap4_settings.h"
#include "records/access/pop3_settings.h"
#include "records/remoteadmin/remote_admin_settings.h"
#include "server/mail_system.h"
namespace ovx {
namespace {
using namespace form;

struct NodePOP3 : ListeningNode<POP3Settings> {
    explicit NodePOP3(DlgSettings& sheet) : ListeningNode(sheet, "POP3", Icon::pop3, "POP3", SSLOffer::both) {}
};

// clang-format off
struct PageIMAP4Other : SettingsPage {
    PageIMAP4Other(SettingsNode& node, IMAP4Settings& s) : SettingsPage(node, "Miscellaneous", "miscellaneous") {
        setRows({
            group("Miscellaneous", {
                check("&Subscribe new mailboxes automatically", s.subscribeAutomatically),
                check("&Automatically EXPUNGE deleted email",   s.autoExpungeDeletedMails),
            }),
        });
    }
};
// clang-format on

class NodeIMAP4 : public ListeningNode<IMAP4Settings> {
public:
    explicit NodeIMAP4(DlgSettings& sheet) : ListeningNode(sheet, "IMAP4", Icon::imap4, "IMAP4", SSLOffer::both) {}

private:
    void addPages(IMAP4Settings& s) override {
        ListeningNode::addPages(s);
        addPage<PageIMAP4Other>(*this, s);
    }
};

class NodeRemoteAdmin : public ListeningNode<RemoteAdminSettings> {
public:
    explicit NodeRemoteAdmin(DlgSettings& sheet)
        : ListeningNode(sheet, "Remote admin", Icon::remoteAdmin, "RemoteAdmin", SSLOffer::implicitOnly) {}

private:
    std::optional<MessageId> findWarning(const RemoteAdminSettings& s) const override {
        return server().hasRemoteAdminSettingsWarning(s);
    }
};

}  // namespace

std::unique_ptr<SettingsNode> makeNodePOP3(DlgSettings& sheet) { return std::make_unique<NodePOP3>(sheet); }
std::unique_ptr<SettingsNode> makeNodeIMAP4(DlgSettings& sheet) { return std::make_unique<NodeIMAP4>(sheet); }
std::unique_ptr<SettingsNode> makeNodeRemoteAdmin(DlgSettings& sheet) {
    if (!sheet.getMailSystem().server().getRemoteAdmin()) return nullptr;
    return std::make_unique<NodeRemoteAdmin>(sheet);
}

}  // namespace ovx
