#include <QDate>
#include <QLocale>

#include "core/crypto/certificate_files.h"
#include "core/text/strings.h"
#include "gui/pages/certificate_dialogs.h"
#include "gui/pages/nodes.h"
#include "gui/pages/settings_page.h"
#include "gui/windows.h"
#include "server/mail_server.h"
namespace ovx {
namespace {
using namespace form;

constexpr const char* nodeCaption = "SSL certificates";

// In certificates two digits of a year reach as far as 2049.
std::string expiryText(const CertificateInfo& certificate) {
    const QDate day = QDate::fromString(toQt(certificate.expires), Qt::ISODate);
    return QLocale::c().toString(day, day.year() > 2049 ? "dd MMM yyyy" : "dd MMM yy").toStdString();
}

ListItems listCertificates() {
    ListItems items;
    for (const std::string& name : listCertificateNames(certificateFolder)) {
        const CertificateInfo info = readCertificateInfo(getCertificatePath(certificateFolder, name));
        if (info.expires.empty()) continue;  // no certificate
        items.push_back({{name, std::string(truncateString(info.issuedBy, 99)), expiryText(info)}});
    }
    return items;
}

// It keeps nothing: it shows the folder, and changes it at once.
class PageSSLCerts : public SettingsPage {
public:
    explicit PageSSLCerts(SettingsNode& node) : SettingsPage(node, nodeCaption) {
        const ListLook look{.columns = {{"Name", 35}, {"Issued by", 35}, {"Expires", 30}}, .icon = Icon::certificate};
        // clang-format off
        setRows({
            group(nodeCaption, {
                list({}, look, listCertificates, {
                    {"&Create", ListCommand::always, [this](ListCtrlEx& list) { DlgCreateCert(this).run(); list.setFocus(); }},
                    {"&Import", ListCommand::always, [this](ListCtrlEx& list) { DlgImportCert(this).run(); list.setFocus(); }},
                    {"&Delete", ListCommand::remove, [this](ListCtrlEx& list) { remove(list); }},
                    {"&View",   ListCommand::open,   [this](ListCtrlEx& list) { view(list); }},
                }),
            }),
        });
        // clang-format on
    }

private:
    void remove(ListCtrlEx& list) {
        if (!confirm(this, "Delete SSL certificates", "Are you sure you want to delete the selected certificates?"))
            return;
        for (const std::string& name : list.getSelectedTexts()) {
            const std::string usedBy = node.server().findUsersOfCertificate(name);
            if (usedBy.empty())
                deleteCertificate(certificateFolder, name);
            else
                warn(this, "Delete SSL certificates", "\"" + name + "\" is in use by " + usedBy + ".");
        }
    }
    void view(ListCtrlEx& list) {
        showCertificate(this, list.itemText(*list.focusedSelectedIndex()));
        list.setFocus();
    }
};

class NodeSSLCerts : public SettingsNode {
public:
    explicit NodeSSLCerts(DlgSettings& sheet) : SettingsNode(sheet, nodeCaption, Icon::certificate) {}
    std::string helpTopic() const override { return "SSLCertificates"; }
    std::vector<MenuCommand> buildContextMenu() override {
        return {{"&Create SSL certificate", nodeCaption, [this] { DlgCreateCert(&sheet()).run(); }},
                {"&Import SSL certificate", nodeCaption, [this] { DlgImportCert(&sheet()).run(); }}};
    }

private:
    bool createPages() override {
        addPage<PageSSLCerts>(*this);
        return true;
    }
};

}  // namespace

std::unique_ptr<SettingsNode> makeNodeSSLCerts(DlgSettings& sheet) { return std::make_unique<NodeSSLCerts>(sheet); }

}  // namespace ovx
