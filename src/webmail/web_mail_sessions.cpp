#include "webmail/web_mail_sessions.h"

#include "accounts/accounts.h"
#include "http/front_end.h"
#include "store/login_retrievals.h"
#include "webmail/api_names.h"
#include "webmail/visitors/captcha_tests.h"
namespace ovx {
namespace {

class WebMailSession : public HTTPSession {
public:
    WebMailSession(const WebMailContext& context, const std::string& id, const IPAddress& clientIp,
                   Accounts::OpenAccount account)
        : HTTPSession(id, holderOf(context, account->getEmailAddress()), clientIp),
          context_(context),
          data_(id, std::move(account)) {}

private:
    static SharedPlaces::Holder holderOf(const WebMailContext& context, const EmailAddress& account) {
        return {toLowerCase(account.getAddress()), context.systems.accounts->customerOf(account.getAddress())};
    }
    std::unique_ptr<HTTPApi> createApi(const std::string& name) override {
        return createWebMailApi(context_, name, &data_);
    }
    bool isStillAllowed() override { return !data_.isInvalidated(); }
    std::uint64_t getFormLimit(const std::string& name) const override {
        return takesMailText(name) ? UINT64_MAX : 1'048'576;
    }
    bool hasRoomFor(std::uint64_t size) override {
        constexpr std::uint64_t usual = 64 * 1'048'576;
        AccountControl& account = data_.account();
        return size <= std::max(usual, account.getMaxMailSizeBytes()) ||
               size / 1024 + account.getAccountSizeKb() <= account.getMaxAccountSizeKb();
    }

    const WebMailContext& context_;
    WebMailSessionData data_;
};

}  // namespace

std::shared_ptr<HTTPSession> WebMailSessions::login(HTTPCall& call, const Login& login) {
    const WebMailApi api(context_, call);
    const auto refuse = [&](std::string_view error, const std::string& details) {
        api.log().logResult("Login", details, false);
        call.reply.setJsonError(error);
        return nullptr;
    };
    if (api.settings().useAntiBotGraphicOnLogin &&
        !context_.captchas.verify(textToULong(login.code), login.securityCode)) {
        refuse("errorSecurityCode", login.user + ": Invalid security code.");
        api.letClientWait();  // a misread picture is no guess at a password
        return nullptr;
    }

    auto opened = api.accounts().logIn(webMailClient, {login.user, login.password}, call.tls, api.loginPlace());
    if (!opened) {
        api.log().logError("Login", login.user, opened.status());
        if (opened.error() != MessageId::accountAccessFailed) api.letClientWait();  // that is not the client's fault
        const bool isShutOut = api.systems().antiHammering.isShutOut(api.loginPlace(), login.user);
        call.reply.setJsonError(isShutOut ? "errorAntiHammering" : "errorLoginFailed");
        return nullptr;
    }
    AccountControl& account = **opened;
    const std::string address = account.getEmailAddress().getAddress();
    if (!account.canUseWebMail()) return refuse("errorWebMailDisabled", address + ": WebMail access disallowed.");

    call.reply.setJson(SessionVM(login.id, login.user, address, account.getLanguage()));
    api.log().logResult("Login", address, true);
    if (context_.retrievals.isRetrievalEnabled() && account.canTriggerPop3RetrievalOnWebMailLogin())
        triggerRetrievalsOfLogin(context_.retrievals, call.remoteIp, account, api.log());
    return std::make_shared<WebMailSession>(context_, login.id, call.remoteIp, std::move(*opened));
}

void WebMailSessions::logout(HTTPCall& call, HTTPSession&) { call.reply.setJson(BaseVM()); }

void WebMailSessions::replyInvalidSession(HTTPCall& call, const std::string& id) {
    BaseVM reply;  // nobody guesses an id, so it counts as no failure
    reply.invalidSessionId = id;
    call.reply.setJson(reply);
}

void WebMailSessions::replyNotFound(HTTPCall& call) { call.reply.setJson(BaseVM()); }

std::unique_ptr<HTTPApi> WebMailSessions::createApi(HTTPCall&, const std::string& name) {
    return createWebMailApi(context_, name, nullptr);
}

void WebMailSessions::serveStaticFile(HTTPCall& call) {
    serveFrontEnd(call, context_.settings.get()->getTemplateDirForHost(call.request.getHostName()));
}

}  // namespace ovx
