#include "gui/pages/ip_gate_list.h"
#include "gui/pages/services/listening.h"
#include "gui/pages/services/service_nodes.h"
namespace ovx {
namespace {
using namespace form;

// clang-format off
struct PageSMTPRelaying : SettingsPage {
    PageSMTPRelaying(SettingsNode& node, SMTPSettings& s) : SettingsPage(node, "Relaying access", "relaying-access") {
        setRows({
            group("SMTP authentication", {
                check("&Enable SMTP authentication", s.useSmtpAuth).under({
                    check("Allow &login", s.useSmtpAuthLogin).under({
                        radio("Allow any account's login de&tails", s.useSmtpAuthLoginDetails, false),
                        radio("Allow only the &following",          s.useSmtpAuthLoginDetails, true).under({
                            text("&Username",     s.smtpAuthLoginUser),
                            password("&Password", s.smtpAuthLoginPass),
                        }),
                    }),
                    check("Allo&w POP before SMTP (pre-authentication)", s.useSmtpAuthPopBefore).under({
                        number("Authenticatio&n time period (minutes)", s.smtpAuthPopBeforeTimeMins),
                    }),
                }),
            }),
            columns({
                group("Restrict relaying to these IP addresses", {
                    check("Enable IP address range &control", s.useRestrictRelayToIPs).under({
                        ipGateList(this, node, s.restrictRelayToIPs, IPListKind::restricted),
                        check("&Block locally assigned IP addresses", s.useRestrictRelayBlockLocal),
                    }),
                }),
            }, {
                group("Safe IP addresses: always allowed relaying", {
                    check("Enable &safe IP addresses", s.useRelaySafeIPs).under({
                        ipGateList(this, node, s.relaySafeIPs, IPListKind::safe),
                        check("Allow locally assigned &IP addresses", s.useRelaySafeIPsAreLocal),
                    }),
                }),
            }),
        });
    }
};

struct PageSMTPSecurity : SettingsPage {
    PageSMTPSecurity(SettingsNode& node, SMTPSettings& s) : SettingsPage(node, "Security", "security") {
        setRows({
            group("Security limits", {
                check("&Disable AUTH reporting",                                 s.useDisableAuthReporting),
                check("&Hide IP address in 'Received' header line",              s.useHideIPInHeader),
                check("&Insert 'for' text into received header line",            s.useForInReceiveLine),
                check("Convert bare &LFs into CRLF pairs during email transfer", s.useConvertBareLFs),
                check("&Maximum emails per IP address per day", s.useMaxMailsPerIPPerDay)
                    .beside({number({}, s.maxMailsPerIPPerDay)}),
                check("Maximum emails per IP address per day (KB)", s.useMaxMailsKBPerIPPerDay)
                    .beside({number({}, s.maxMailsKBPerIPPerDay)}),
                number("Maximum &recipients per email", s.maxRcptPerMail),
                number("Maximum hop &count",            s.maxHopCount),
                check("&Send hop count failure message",                      s.sendHopCountFailure),
                check("O&nly accept email from clients with relaying access", s.useOnlyAllowAuthConnections),
            }),
        });
    }
};
// clang-format on

class NodeSMTP : public ListeningNode<SMTPSettings> {
public:
    explicit NodeSMTP(DlgSettings& sheet) : ListeningNode(sheet, "SMTP", Icon::smtp, "SMTP", SSLOffer::both) {}

private:
    void addPages(SMTPSettings& s) override {
        ListeningNode::addPages(s);
        addPage<PageSMTPRelaying>(*this, s);
        addPage<PageSMTPSecurity>(*this, s);
    }
    std::optional<MessageId> findWarning(const SMTPSettings& s) const override {
        return server().hasSMTPSettingsWarning(s);
    }
};

}  // namespace

std::unique_ptr<SettingsNode> makeNodeSMTP(DlgSettings& sheet) { return std::make_unique<NodeSMTP>(sheet); }

}  // namespace ovx
