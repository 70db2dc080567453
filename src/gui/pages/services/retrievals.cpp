#include "gui/pages/record_node.h"
#include "gui/pages/services/retrieval_dialog.h"
#include "gui/pages/services/service_nodes.h"
#include "retrieval/pop3_retr.h"
namespace ovx {
namespace {
using namespace form;

// clang-format off
struct PagePOP3Retrs : SettingsPage {
    PagePOP3Retrs(SettingsNode& node, POP3RetrSettings& s) : SettingsPage(node, "POP3 retrievals", "pop3-retrievals") {
        setRows({
            check("Enable &POP3 retrievals", s.enabled).master(),
            group("Limits", {
                number("&Maximum outbound connections",                   s.maxConnections),
                number("Maximum &queue size",                             s.maxQueueSize),
                number("Maximum user retrievals per day",                 s.maxTriggersPerDay),
                number("Maximum user retrievals per &IP address per day", s.maxTriggersPerDayPerIP),
                number("Maximum &hop count",                              s.maxHopCount),
                check("Maximum emails per &connection", s.useMaxMailsPerConnection)
                    .beside({number({}, s.maxMailsPerConnection)})
                    .under({check("&Reconnect immediately if maximum reached", s.ifMaxMailsReachedReconnect)}),
            }),
            group("Email modification", {
                check("Convert bare &LFs into CRLF pairs during email transfer", s.useConvertBareLFs),
                check("Add recei&ved header line", s.insertReceivedLine).under({
                    check("I&nsert 'for' text into received header line", s.insertForFieldInReceivedLine),
                }),
            }),
        });
    }
};

struct PagePOP3RetrsSPAM : SettingsPage {
    PagePOP3RetrsSPAM(SettingsNode& node, POP3RetrSettings& s) : SettingsPage(node, "SPAM filtering", "spam-filtering") {
        setRows({
            group("White list", {
                check("&Enable SPAM white list for emails received by automatic POP3 retrievals", s.useSpamWhiteListForAutos),
                check("Enable SPAM &white list for emails received by per user POP3 retrievals",  s.useSpamWhiteListForUsers),
            }),
            group("Black list", {
                check("Enable &SPAM black list for emails received by automatic POP3 retrievals", s.useSpamBlackListForAutos),
                check("Enable SPAM &black list for emails received by per user POP3 retrievals",  s.useSpamBlackListForUsers),
            }),
            group("DomainKeys Identified Mail", {
                check("Enable &DKIM for emails received by automatic POP3 retrievals", s.useDkimForAutos),
                check("Enable D&KIM for emails received by per user POP3 retrievals",  s.useDkimForUsers),
            }),
            group("Bayesian filtering", {
                check("Enable Bayesian &filtering of emails received by automatic POP3 retrievals", s.useBayesForAutos),
                check("Enable B&ayesian filtering of emails received by per user POP3 retrievals",  s.useBayesForUsers),
            }),
        });
    }
};
// clang-format on

class PagePOP3RetrsAuto : public SettingsPage {
public:
    PagePOP3RetrsAuto(SettingsNode& node, POP3RetrSettings& s)
        : SettingsPage(node, "Automatic POP3 retrievals", "automatic-pop3-retrievals"), settings_(s) {
        const auto items = [&s] {
            ListItems all;
            for (std::size_t i = 0; i < s.retrievals.size(); ++i) {
                const POP3RetrAuto& retrieval = s.retrievals[i];
                all.push_back({{s.retrievalListText(i, false)}, retrieval.connection.enabled, retrieval.nameInList()});
            }
            return all;
        };
        // clang-format off
        setRows({
            group("Automatic POP3 retrievals", {
                number("Poll &frequency (minutes)", s.pollFrequencyMins),
                list("POP3 retrievals", {.icon = Icon::pop3Retr}, items, {
                    {"&Add",              ListCommand::always,      [this](ListCtrlEx&) { add(); }},
                    {"&Edit",             ListCommand::open,        [this](ListCtrlEx& list) { edit(list); }},
                    {"&Delete",           ListCommand::remove,      [this](ListCtrlEx& list) { remove(list); }},
                    {"Do&wnload now",     ListCommand::onSelection, [this](ListCtrlEx& list) { download(list); }},
                    {"Download all &now", ListCommand::onAll,       [this](ListCtrlEx&) { downloadAll(); }},
                }),
            }),
        });
        // clang-format on
    }

    void add() {
        POP3RetrAuto retrieval;
        DlgPOP3Retr(this, node, "<New POP3 Retrieval>", retrieval).runUntilStored("Add POP3 retrieval", [&] {
            return settings_.addRetrieval(retrieval);
        });
    }

private:
    void edit(ListCtrlEx& list) {
        const std::size_t index = *list.focusedSelectedIndex();
        POP3RetrAuto retrieval = settings_.retrievals[index];
        DlgPOP3Retr(this, node, list.itemText(index), retrieval).runUntilStored("Edit POP3 retrieval", [&] {
            return settings_.updateRetrieval(index, retrieval);
        });
    }
    void remove(ListCtrlEx& list) {
        if (!confirm(this, "Delete POP3 retrievals", "Are you sure you want to delete the selected POP3 retrievals?"))
            return;
        for (const std::size_t index : list.getSelectedIndices(true)) settings_.removeRetrieval(index);
    }

    void download(ListCtrlEx& list) {
        const auto index = list.focusedSelectedIndex();
        if (!index) return;
        const POP3RetrConnection chosen = settings_.retrievals[*index].connection;
        if (!offerToSave()) return;
        const POP3RetrAuto* retrieval = find(chosen);
        tell(retrieval ? service().triggerAutomaticRetrieval(*retrieval) : MessageId::pop3RetrDoesNotExist,
             "Download now", "the selected automatic retrieval.");
    }
    // As it is after a save, which brings what others have made of the list. Its password may be another by then.
    const POP3RetrAuto* find(const POP3RetrConnection& mailbox) const {
        const POP3RetrAuto* found = nullptr;
        for (const POP3RetrAuto& each : settings_.retrievals) {
            if (each.connection.isSameRemoteAccount(mailbox)) return &each;
            if (equalsNoCase(each.nameInList(), mailbox.nameInList())) found = &each;
        }
        return found;
    }
    void downloadAll() {
        if (offerToSave())
            tell(service().triggerAutomaticRetrievals(), "Download all now", "all the saved automatic retrievals.");
    }
    bool offerToSave() {  // false when nothing is to be downloaded after all
        const BoxAnswer saves = node.needsSave() ? askSaveChanges(this) : BoxAnswer::no;
        return saves == BoxAnswer::no || (saves == BoxAnswer::yes && node.sheet().saveIfNeeded());
    }
    void tell(const Status& started, std::string_view caption, const std::string& what) {
        started ? inform(this, caption, "The POP3 retrieval system is now processing " + what)
                : node.sheet().showMessageCode(started, caption);
    }
    POP3Retr& service() const { return node.server().services().pop3Retr; }

    POP3RetrSettings& settings_;
};

class NodePOP3Retr : public RecordNode<POP3RetrSettings> {
public:
    explicit NodePOP3Retr(DlgSettings& sheet)
        : RecordNode(sheet, "POP3 retrievals", Icon::pop3Retr, "POP3Retrievals") {}

    std::vector<MenuCommand> buildContextMenu() override {
        return {{"&Add POP3 retrieval", automatic_->caption, [this] { automatic_->add(); }, !isDisabled()}};
    }

private:
    void addPages(POP3RetrSettings& s) override {
        addPage<PagePOP3Retrs>(*this, s);
        addPage<PagePOP3RetrsSPAM>(*this, s);
        automatic_ = &addPage<PagePOP3RetrsAuto>(*this, s);
    }
    std::optional<MessageId> findWarning(const POP3RetrSettings& s) const override {
        return server().hasPOP3RetrSettingsWarning(s);
    }

    PagePOP3RetrsAuto* automatic_ = nullptr;  // while the node is selected
};

}  // namespace

std::unique_ptr<SettingsNode> makeNodePOP3Retr(DlgSettings& sheet) { return std::make_unique<NodePOP3Retr>(sheet); }

}  // namespace ovx
