#include "gui/pages/record_node.h"
#include "gui/pages/services/out_mail_pages.h"
#include "gui/pages/services/service_nodes.h"
#include "gui/pickers/file_browse.h"
namespace ovx {
namespace {
using namespace form;

// clang-format off
struct PageOutMail : SettingsPage {
    PageOutMail(SettingsNode& node, OutMailSettings& s) : SettingsPage(node, "Outgoing email") {
        setRows({
            check("&Enable outgoing email", s.enabled).master(),
            routeRows(this, node, s.route, "outgoing route", "Use SS&L"),
        });
    }
};

class PageOutMailQueue : public SettingsPage {
public:
    PageOutMailQueue(SettingsNode& node, OutMailSettings& s) : SettingsPage(node, "Advanced", "advanced") {
        setRows({
            group("Queue", {
                number("&Lifetime (minutes)",                 s.queueLifeMins),
                number("&Resend delay (minutes)",             s.resendDelayMins),
                number("Maximum &queue size",                 s.maxQueueSize),
                number("Maximum &outbound connections",       s.maxOutboundConnections),
                number("Maximum recipients per &transaction", s.maxRcptPerTransaction),
                check("Send &warning to sender after (minutes)", s.useSendWarningMails)
                    .beside({number({}, s.sendWarningMailsAfterMins)})
                    .under({check("Attac&h original email", s.attachOriginalMailToWarningMail)}),
                check("Send &failure to sender", s.useSendFailureMails)
                    .under({check("Attach original email", s.attachOriginalMailToFailureMail)
                                .named("Attach original email to the failure")}),
                check("Send tra&nsmission confirmation", s.useSendTransmissionConfirmation),
                across("To delete all emails in the outgoing email queue...", {
                    button("&Clear queue", [this] { clearQueue(); }),
                }),
            }),
            group("Recipient delivery failure", {
                check("&Execute application on recipient delivery failure", s.useRecipientFailApplication).under({
                    text("&Application path", s.recipientFailApplicationPath).beside({
                        button("&Browse", [this, &s] { browseToOpen(this, s.recipientFailApplicationPath); }),
                    }),
                    text("&Parameters", s.recipientFailApplicationParameters),
                }),
            }),
        });
    }
    // clang-format on

private:
    void clearQueue() {
        constexpr std::string_view caption = "Clear outgoing email queue";
        if (!confirm(this, caption, "Are you sure you want to delete all mail in the outgoing email queue?")) return;
        OutMail::Emptied deleted;
        runBeside([&] { deleted = node.server().deleteOutgoingQueue(); });
        if (!deleted.status) return node.sheet().showMessageCode(deleted.status, caption);
        inform(this, caption,
               "The Outgoing Email Queue has been cleared.\r\n\r\n" + std::to_string(deleted.messages) +
                   (deleted.messages == 1 ? " email was deleted." : " emails were deleted."));
    }
};

class NodeOutMail : public RecordNode<OutMailSettings> {
public:
    explicit NodeOutMail(DlgSettings& sheet) : RecordNode(sheet, "Outgoing email", Icon::outMail, "OutgoingEmail") {}

    std::vector<MenuCommand> buildContextMenu() override {
        return {{"&Add static route", routes_->caption, routes_->add, !isDisabled() && working().useStaticRoutes},
                {"Add &DKIM domain", dkim_->caption, dkim_->add}};
    }

private:
    void addPages(OutMailSettings& s) override {
        addPage<PageOutMail>(*this, s);
        addPage<PageOutMailQueue>(*this, s);
        addPage<PageOutMailIPBinding>(*this, s);
        routes_ = &addPage<PageOutMailStaticRoutes>(*this, s);
        dkim_ = &addPage<PageOutMailDKIM>(*this, s);
    }

    PageOutMailStaticRoutes* routes_ = nullptr;  // while the node is selected
    PageOutMailDKIM* dkim_ = nullptr;
};

}  // namespace

std::unique_ptr<SettingsNode> makeNodeOutMail(DlgSettings& sheet) { return std::make_unique<NodeOutMail>(sheet); }

}  // namespace ovx
