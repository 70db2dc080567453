#include <QGridLayout>
#include <QLabel>

#include "gui/pages/nodes.h"
#include "gui/pages/services/service_nodes.h"
#include "gui/pages/settings_page.h"
namespace ovx {
namespace {

struct ServiceRow {
    std::unique_ptr<SettingsNode> (*makeNode)(DlgSettings&);
    const char* description;
};
// clang-format off
constexpr ServiceRow serviceRows[] = {
    {makeNodeSMTP,        "Receive incoming email and securely relay outbound email."},
    {makeNodePOP3,        "Simple access to email."},
    {makeNodeIMAP4,       "Advanced synchronised access to email."},
    {makeNodeWebMail,     "Email and account access via a web browser."},
    {makeNodeLDAP,        "Easy distribution of address book contacts."},
    {makeNodeRemoteAdmin, "Control the settings remotely from a web browser."},
    {makeNodeOutMail,     "Route email to external email servers."},
    {makeNodePOP3Retr,    "Retrieve email from other sources."},
};
// clang-format on

// Its icon, grey when it is switched off, and beside that its name over what it is for.
form::Row summaryOf(const SettingsNode& service, const QString& description) {
    const auto make = [description, name = toQt(service.caption()), look = service.icon(),
                       isOn = service.isEnabled()](form::Form& form) {
        auto* box = new QWidget(&form);
        auto* icon = new QLabel(box);
        icon->setPixmap(look.pixmap(32));
        icon->setAccessibleName(name + (isOn ? ": enabled" : ": disabled"));
        icon->setToolTip(isOn ? "Enabled" : "Disabled");
        auto* title = new QLabel(name, box);
        QFont bold = title->font();
        bold.setBold(true);
        title->setFont(bold);

        const int line = form.fontMetrics().height();
        auto* layout = new QGridLayout(box);
        layout->setContentsMargins(line / 3, line / 3, 0, line / 3);
        layout->setHorizontalSpacing(line * 2 / 3);
        layout->setVerticalSpacing(0);
        layout->setColumnStretch(1, 1);
        layout->addWidget(icon, 0, 0, 2, 1);
        layout->addWidget(title, 0, 1);
        layout->addWidget(form::hint(description).make(form), 1, 1);
        return box;
    };
    return {{}, make};
}

// As they are now: Remote Admin may have switched one since the tree was made.
struct PageServices : SettingsPage {
    explicit PageServices(SettingsNode& node) : SettingsPage(node, "Services") {
        form::Rows rows;
        for (const ServiceRow& row : serviceRows)
            if (const auto service = row.makeNode(node.sheet())) rows.push_back(summaryOf(*service, row.description));
        setRows({form::group("Services", rows)});
    }
};

class NodeServices : public SettingsNode {
public:
    explicit NodeServices(DlgSettings& sheet) : SettingsNode(sheet, "Services", Icon::services) {
        for (const ServiceRow& row : serviceRows)
            if (auto service = row.makeNode(sheet)) addChild(std::move(service));
    }

private:
    bool createPages() override {
        addPage<PageServices>(*this);
        return true;
    }
};

}  // namespace

std::unique_ptr<SettingsNode> makeNodeServices(DlgSettings& sheet) { return std::make_unique<NodeServices>(sheet); }

}  // namespace ovx
