#include "gui/pages/nodes.h"
#include "gui/sheet/dlg_settings.h"
#include "records/remoteadmin/remote_admin_settings.h"
#include "server/mail_server.h"
namespace ovx {
namespace {

// Where a browser on this machine finds Remote Admin; empty while that is off.
std::string remoteAdminAddress(MailServer& server) {
    if (!server.getRemoteAdmin() || !server.isInitialised()) return {};
    const auto settings = server.getSettings<RemoteAdminSettings>();
    const auto general = server.getSettings<MailServerSettings>();
    const ExtensionList& ports = settings->useSSLImplicit ? settings->sslPorts : settings->ports;
    if (!settings->enabled || ports.empty()) return {};

    ExtensionList bound;
    if (settings->bindMethod.value == settings->ownAddresses) bound = settings->bindIPs;
    if (settings->bindMethod.value == settings->asGeneral && general->useBindIPs) bound = general->bindIPs;
    std::string host = bound.empty() ? "localhost" : bound.getItem(0);
    if (host.find(':') != host.npos) host = "[" + host + "]";
    return (settings->useSSLImplicit ? "https://" : "http://") + host + ":" + ports.getItem(0) + "/";
}

// What is administered in the browser alone.
class NodeInRemoteAdmin : public SettingsNode {
public:
    using SettingsNode::SettingsNode;

private:
    bool createPages() override {
        using namespace form;
        const std::string address = remoteAdminAddress(server());
        const auto open = [this, address] {
            sheet().reject();  // while it is open the server refuses to be initialised from there
            openOnDesktop(address);
        };
        Rows rows{note(toQt(caption()) + " are administered in Remote Admin."),
                  button("&Open Remote Admin", open).when([address] { return !address.empty(); })};
        if (!address.empty())  // where root has started the server, browsers refuse to open
            rows.push_back(shown("Or enter this in your browser", [address] { return address; }));
        else
            rows.push_back(hint(server().isInitialised()
                                    ? "Remote Admin is switched off. Switch it on under Services, Remote admin."
                                    : "Remote Admin does not run. Switch it on under Services, Remote admin, and "
                                      "initialise the server in the status window."));
        addPage(toQt(caption()), rows);
        return true;
    }
};

}  // namespace

void addRootNodes(DlgSettings& sheet) {
    sheet.addRootNode(makeNodeGeneral(sheet));
    sheet.addRootNode(makeNodeServices(sheet));
    sheet.addRootNode(std::make_unique<NodeInRemoteAdmin>(sheet, "Filters", Icon::filters));
    sheet.addRootNode(std::make_unique<NodeInRemoteAdmin>(sheet, "Accounts", Icon::accounts));
    sheet.addRootNode(makeNodeSSLCerts(sheet));
    sheet.addRootNode(makeNodeLogging(sheet));
    sheet.addRootNode(makeNodeMessages(sheet));
    sheet.addRootNode(makeNodeTools(sheet));
}

}  // namespace ovx
