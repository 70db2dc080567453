#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "core/jobs/thread_pool.h"
#include "message/service_neighbours.h"
#include "records/smtp/bayes_learn_source.h"
#include "records/smtp/smtp_settings.h"
#include "service/service_listening.h"
#include "smtp/antispam/client_checks.h"
#include "smtp/antispam/pop_before_smtp.h"
#include "smtp/bayes_failures.h"
namespace ovx {
class SMTPMaintenance;

// Takes mail from other servers and from mail programs. It owns the anti-spam databases and the lists of misbehaving
// clients.
class SMTP : public WithSettings<ServiceListening, SMTPSettings>, public LoginWitness, public SpamScoring {
public:
    SMTP(GenSystems& systems, MessageIntake& intake, RecipientInquiry& inquiry);
    ~SMTP() override;

    // Starts with the databases that the settings ask for. Without one that cannot be read it does without that check,
    // and the status tells.
    Status init() override;
    void requestStop() override;
    void deinit() override;  // saves the databases
    std::optional<std::string> currentActionText() const override;
    std::string statusText() const override;

    // What all sessions share. Each part locks itself.
    struct Shared : AntiSpamMemory {
        MessageIntake& intake;      // takes the accepted mail
        RecipientInquiry& inquiry;  // about those whose domains are backed up
        POPBeforeSMTP popBeforeSMTP;
    };
    Shared& shared() { return shared_; }

    void registerPOPBeforeSMTP(const IPAddress& client, const SaslLogin& login) override;
    BayesianCheck checkBayesian(const EmailAddress& sender, Email& mail) override;
    void learnFrom(Email& mail) override;

    // Where another service puts what users take for junk, so that it never counts as good. Called before all else.
    void setJunkFolder(std::function<std::string()> find);

    // --- What administrators ask of the Bayesian filter; one thing at a time ---
    using BayesRequest = std::uint32_t;  // never 0
    Status canQueueBayesAction() const;
    // What goes wrong also stands in `failures`, when there is one.
    Result<BayesRequest> queueBayesAction(const BayesLearnSource& source, std::shared_ptr<BayesFailures> failures = {});
    void cancelBayesAction(BayesRequest request);  // nothing happens when it is over, whatever runs since
    bool isBayesianBusy() const;                   // also with what it does by the clock
    std::string bayesStatusText() const;

    // Around a restore of the server's files: the first stops what runs, refuses requests and sets the databases
    // aside; the second takes the restored ones, and those of before where none was restored.
    void suspendAntiSpamDatabases();
    void reloadAntiSpamDatabases();

protected:
    void settingsChanged() override;

private:
    // Makes a session; it stands beside that class.
    std::shared_ptr<ServiceListeningHandler> createHandler(ServiceListeningHandler::Connection connection) override;
    void applyGuardLimits();

    Shared shared_;
    const PoolJob<SMTPMaintenance> maintenance_;
};

}  // namespace ovx
