// The one file that knows every endpoint.
#include "webmail/api_names.h"

#include <algorithm>

#include "webmail/account/account_endpoints.h"
#include "webmail/compose/compose_endpoints.h"
#include "webmail/mailbox/mailbox_endpoints.h"
#include "webmail/visitors/visitor_endpoints.h"
namespace ovx {
namespace {

template <class Api>
struct ApiName {
    std::string_view name;  // in small letters; a "*" at its end stands for anything, such as the name of a download
    Endpoint<Api> get = nullptr, post = nullptr;
};

// clang-format off
constexpr ApiName<WebMailApi> withoutSession[] = {
    {"login",         getLoginPage},
    {"captcha",       sendCaptcha, sendCaptcha},
    {"resetpassword", nullptr,     postResetPassword},
    {"register",      getRegister, postRegister},
    {"countries",     getCountries},
};

// Inside a session too, whatever has become of its account.
constexpr ApiName<WebMailApi> unchecked[] = {
    {"countries", getCountries},
    {"languages", getLanguages},
};

// The first that fits answers.
constexpr ApiName<WebMailApiSession> inSession[] = {
    {"navbar",                          getNavbar},
    {"language",                        getLanguage,             postLanguage},

    {"folders",                         getFolders},
    {"foldersnew",                      nullptr,                 postFoldersNew},
    {"foldersrename",                   nullptr,                 postFoldersRename},
    {"foldersdelete",                   nullptr,                 postFoldersDelete},
    {"foldersempty",                    nullptr,                 postFoldersEmpty},
    {"foldersread",                     nullptr,                 postFoldersRead},
    {"folder",                          getFolder},
    {"folderread",                      nullptr,                 postFolderRead},
    {"folderunread",                    nullptr,                 postFolderUnread},
    {"foldermove",                      nullptr,                 postFolderMove},
    {"foldermoveemails",                nullptr,                 postFolderMoveEmails},
    {"folderdelete",                    nullptr,                 postFolderDelete},
    {"email",                           getEmail,                postEmail},
    {"emailreadreceipt",                nullptr,                 postEmailReadReceipt},
    {"emailblocksender",                nullptr,                 postEmailBlockSender},

    {"compose",                         getCompose},
    {"composeconvertbodytohtml",        nullptr,                 postComposeConvertBodyToHtml},
    {"composeconvertbodytotext",        nullptr,                 postComposeConvertBodyToText},
    {"composesend",                     nullptr,                 postComposeSend},
    {"composesavedraft",                nullptr,                 postComposeSaveDraft},
    {"composeattachmentupload",         nullptr,                 postComposeAttachmentUpload},
    {"composeattachmentfilestore",      nullptr,                 postComposeAttachmentFileStore},
    {"composeattachmentdelete",         nullptr,                 postComposeAttachmentDelete},

    {"addressbook",                     getAddressBook},
    {"addressbookcontact",              getAddressBookContact,   postAddressBookContact},
    {"addressbookgroup",                getAddressBookGroup,     postAddressBookGroup},
    {"addressbookdeletecontacts",       nullptr,                 postAddressBookDeleteContacts},
    {"addressbookdeletegroups",         nullptr,                 postAddressBookDeleteGroups},
    {"addressbookimport",               getAddressBookImport},
    {"addressbookimportformat",         nullptr,                 postAddressBookImportFormat},
    {"addressbookimportfile",           nullptr,                 postAddressBookImportFile},
    {"addressbookimportmap",            nullptr,                 postAddressBookImportMap},
    {"addressbookimportoverwrite",      nullptr,                 postAddressBookImportOverwrite},
    {"addressbookexport",               nullptr,                 postAddressBookExport},

    {"personalinformation",             getPersonalInformation,  postPersonalInformation},
    {"accountoptions",                  getAccountOptions,       postAccountOptions},
    {"changepassword",                  nullptr,                 postChangePassword},
    {"autoresponse",                    getAutoResponse,         postAutoResponse},
    {"autoresponsedefault",             getAutoResponseDefault},
    {"signatures",                      getSignatures,           postSignatures},
    {"signaturesdefaultnew",            getSignaturesDefaultNew},
    {"signaturesdefaultreply",          getSignaturesDefaultReply},

    {"filters",                         getFilters,              postFilters},
    {"filterscustomfilter",             getFiltersCustomFilter,  postFiltersCustomFilter},
    {"filterscustomfiltermoveup",       nullptr,                 postFiltersCustomFilterMoveUp},
    {"filterscustomfiltermovedown",     nullptr,                 postFiltersCustomFilterMoveDown},
    {"filterscustomfiltersdelete",      nullptr,                 postFiltersCustomFiltersDelete},
    {"filtersblocklistaddress",         nullptr,                 postFiltersBlockListAddress},
    {"filtersblocklistaddressesdelete", nullptr,                 postFiltersBlockListAddressesDelete},

    {"pop3retrievals",                  getPop3Retrievals},
    {"pop3retrievalsdelete",            nullptr,                 postPop3RetrievalsDelete},
    {"pop3retrieval",                   getPop3Retrieval,        postPop3Retrieval},
    {"pop3retrievaltrigger",            nullptr,                 postPop3RetrievalTrigger},
    {"filestore",                       getFileStore},
    {"filestoreupload",                 nullptr,                 postFileStoreUpload},
    {"filestoredelete",                 nullptr,                 postFileStoreDelete},

    {"domainadmin",                     getDomainAdmin},
    {"domainadminpeople",               getDomainAdminPeople},
    {"domainadmindelete",               nullptr,                 postDomainAdminDelete},
    {"user",                            getUser,                 postUser},
    {"useralias",                       nullptr,                 postUserAlias},
    {"useraliasesdelete",               nullptr,                 postUserAliasesDelete},

    {"filestorefile*",                  sendFileStoreFile,       sendFileStoreFile},
    {"file*",                           sendHandedFile,          sendHandedFile},
    {"emailattachment*",                sendEmailAttachment,     sendEmailAttachment},
    {"composeattachment*",              sendComposeAttachment,   sendComposeAttachment},
};
// clang-format on

template <class Api, std::size_t count>
const ApiName<Api>* find(const ApiName<Api> (&table)[count], std::string_view name) {
    const auto found = std::ranges::find_if(table, [&](const ApiName<Api>& row) {
        return row.name.ends_with('*') ? name.starts_with(row.name.substr(0, row.name.size() - 1)) : name == row.name;
    });
    return found == std::end(table) ? nullptr : found;
}

template <class Api>
FileAnswer run(const ApiName<Api>* found, Api& api) {
    if (!found) return {};
    const HTTPMethod method = api.call().request.getMethod();
    const Endpoint<Api> endpoint = method == HTTPMethod::get    ? found->get
                                   : method == HTTPMethod::post ? found->post
                                                                : nullptr;
    return endpoint ? endpoint(api) : FileAnswer();
}

class NamedApi : public HTTPApi {
public:
    NamedApi(const WebMailContext& context, std::string name, WebMailSessionData* session)
        : HTTPApi(std::move(name)), context_(context), session_(session) {}

    void handleRequest(HTTPCall& call) override {
        if (session_) {
            WebMailApiSession api(context_, call, *session_);
            api.replyWith(answerInSession(api));
        } else {
            WebMailApi api(context_, call);
            sendAnswer(run(find(withoutSession, name()), api), call.reply);
        }
    }

private:
    static constexpr std::uint64_t smallText = 65'536;
    FileAnswer answerInSession(WebMailApiSession& api) const {
        if (const auto* found = find(unchecked, name())) return run<WebMailApi>(found, api);
        if (!session_->check()) {
            BaseVM refusal;
            if (!api.call().isByLink) refusal.invalidSessionId = session_->sessionId();
            return refusal;
        }
        const HTTPBody* body = api.call().request.getBody();
        const std::uint64_t size = body ? body->getFieldsSize() : 0;
        if (size > std::max(smallText, api.account().getMaxMailSizeBytes())) return errorResponse("errorTooLarge");
        (void)api.beginText(size);
        // The pictures in a mail's text are linked without "/api/".
        const std::string path = toLowerCase(api.call().request.getPath());
        const bool isPicture = path == "\\emailattachment" || path == "\\composeattachment";
        return run(find(inSession, isPicture ? path.substr(1) : name()), api);
    }

    const WebMailContext& context_;
    WebMailSessionData* const session_;
};

}  // namespace

bool takesMailText(std::string_view name) {
    constexpr std::string_view names[] = {"composeconvertbodytohtml", "composeconvertbodytotext", "composesend",
                                          "composesavedraft"};
    return std::ranges::find(names, name) != std::end(names);
}

std::unique_ptr<HTTPApi> createWebMailApi(const WebMailContext& context, std::string name,
                                          WebMailSessionData* session) {
    return std::make_unique<NamedApi>(context, std::move(name), session);
}

}  // namespace ovx
