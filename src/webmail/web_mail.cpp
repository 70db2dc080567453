#include "webmail/web_mail.h"

#include "core/files/timed_notes.h"
#include "http/large_replies.h"
#include "http/service_http_handler.h"
#include "webmail/compose/finished_mails.h"
#include "webmail/compose/unsent_files.h"
#include "webmail/visitors/captcha_tests.h"
#include "webmail/visitors/signup_use.h"
#include "webmail/web_mail_sessions.h"
namespace ovx {
namespace {
constexpr std::uint64_t roomForUnsentFiles = 2'147'483'648, roomForLargeReplies = 402'653'184;
}  // namespace

struct WebMail::Shared {
    Shared(WebMail& service, MessageIntake& sorter, RetrievalTrigger& retrievals)
        : context{service.systems(), service.settings(), service.log(), sorter,      retrievals,   captchas,
                  signupUse,         wrongAnswers,       finishedMails, unsentFiles, largeReplies, largeTexts} {}

    CaptchaTests captchas{httpTempFolder};
    SignupUse signupUse;
    TimedNotes wrongAnswers;
    FinishedMails finishedMails;
    UnsentFiles unsentFiles{roomForUnsentFiles};
    LargeReplies largeReplies{roomForLargeReplies};
    std::mutex largeTexts;
    const WebMailContext context;
    WebMailSessions sessions{context};
};

WebMail::WebMail(GenSystems& systems, MessageIntake& sorter, RetrievalTrigger& retrievals)
    : WithSettings({"webmail", "WebMail", MessageId::webmailSettingsNotLoaded, MessageId::webmailSettingsNotSaved},
                   systems, MessageId::webmailPortNotOpened),
      shared_(std::make_unique<Shared>(*this, sorter, retrievals)) {}

WebMail::~WebMail() { deinit(); }  // before what its connections use

Status WebMail::init() {
    const auto now = settings().get();
    shared_->sessions.setLimits(now->maxSessions, std::chrono::minutes(now->idleSessionTimeoutMins), true);
    shared_->sessions.expireSessions();
    shared_->wrongAnswers.keepIn(baseFolder() + "anti-hammering\\wrong-answers.txt");
    shared_->finishedMails.keepIn(baseFolder() + "anti-hammering\\sent-forms.txt");
    return ServiceListening::init();
}

void WebMail::onTick() { shared_->sessions.expireSessions(); }

std::shared_ptr<ServiceListeningHandler> WebMail::createHandler(ServiceListeningHandler::Connection connection) {
    return std::make_shared<ServiceHTTPHandler>(std::move(connection), shared_->sessions);
}

}  // namespace ovx
