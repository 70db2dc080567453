#include "retrieval/pop3_client.h"
#include "tools/diagnostics/test_run.h"
namespace ovx {
namespace {

// Goes the way of a retrieval up to its list of messages.
class MailboxProbe : public POP3Client {
public:
    MailboxProbe(const TestRun& run, const POP3RetrConnection& mailbox)
        : POP3Client(run.server.getThreadPool(), run.lookupMode(), run.server.log(), mailbox, run.servers.patience) {
        setBareLfLineEnds(run.server.getSettings<POP3RetrSettings>()->useConvertBareLFs);
    }

    struct Problem {
        std::string message, solution;
    };
    std::optional<Problem> problem;  // stands once it has ended
    platform::WakeUp ended;

private:
    void transfer() override {
        if (!open())
            problem = whyNotOpen();
        else if (!login())
            problem = rejection("Check login details, spelling and that this computer has access to the server.");
        else if (ask("UIDL") != Answer::accepted)
            problem = Problem{"Server " + serverText() + " does not support UIDL.",
                              "Only servers which support UIDL can be used for POP3 retrievals."};
        ended.set();
    }

    void tell(Event event, std::string_view) override { last_ = event; }

    Problem whyNotOpen() const {
        const std::string server = "server " + serverText(), supportsSSL = "Check the server supports SSL.";
        const std::string hasAccess = "Check spelling and that this computer has access to the server.";
        switch (last_) {
            case Event::connectionFailed: return {"Unable to connect to " + server + ".", hasAccess};
            case Event::sslFailed: return {"Unable to start SSL with " + server + ".", supportsSSL};
            case Event::reconnectionFailed:
                return {"Unable to re-connect to " + server + " after SSL rejection.", supportsSSL};
            case Event::tlsFailed:
                return {"Unable to start TLS with " + server + ".", "Check the server supports either SSL or TLS."};
            case Event::tlsNotOffered: return rejection("Check the server supports TLS.");
            default: return rejection(hasAccess);
        }
    }
    Problem rejection(std::string solution) const {
        const std::string said = last_ == Event::connectionLost ? "" : controlCharactersToBlanks(reply());
        return {"Server " + serverText() + " rejected connection with '" + said + "'.", std::move(solution)};
    }
    std::string serverText() const { return mailbox().host.str() + ":" + intToString(mailbox().port); }

    Event last_ = Event::connectionFailed;
};

}  // namespace

void testPOP3Retrieval(const TestRun& run, const POP3RetrConnection& connection, const std::string& prefix) {
    constexpr std::string_view area = "POP3 Retrieval";
    const auto probe = makePoolJob<MailboxProbe>(run, connection);
    if (!probe->start()) return run.find(area, prefix + run.server.getMessage(MessageId::notEnoughResources));
    platform::waitForAny({&probe->ended, &run.stop});
    if (probe->stop(run.servers.patience) && probe->problem)
        run.find(area, prefix + probe->problem->message, probe->problem->solution);
}

}  // namespace ovx
