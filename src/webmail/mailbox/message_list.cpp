#include <algorithm>

#include "core/time/mail_dates.h"
#include "message/service_neighbours.h"
#include "records/retrieval/pop3_retr_user.h"
#include "webmail/mailbox/mailbox_endpoints.h"
#include "webmail/mailbox/message_search.h"
#include "webmail/mailbox/special_folders.h"
namespace ovx {
namespace {

constexpr std::size_t longestSearchText = 40;

struct SortMode {
    std::string_view word;
    MailOrder order;
};
constexpr SortMode sortModes[] = {{"date", MailOrder::date},
                                  {"from", MailOrder::sender},
                                  {"to", MailOrder::recipient},
                                  {"subject", MailOrder::subject},
                                  {"size", MailOrder::size}};

// A search stays until it is stopped or another one is asked for. True when the list is another one now.
bool changeSearch(WebMailApiSession& api, FolderView& view) {
    if (equalsNoCase(api.query("stopSearch"), "true")) {
        if (!view.search()) return false;
        view.setSearch({});
        return true;
    }
    const std::string text(truncateString(api.query("searchText"), longestSearchText)), mode = api.query("searchMode");
    const auto& shown = view.search();
    if (text.empty() || (shown && equalsNoCase(shown->text, text) && equalsNoCase(shown->mode, mode))) return false;

    const auto isInVain = [&] { return api.call().isInVain(); };
    api.account().inTurn([&] {
        auto search = searchFolder(api.account(), view.listing(), text, mode, isInVain);
        if (!isInVain()) view.setSearch(std::move(search));
    });
    if (isInVain()) return false;
    const std::string found = uintToString(shown ? shown->hits.size() : 0);
    api.log().logResult("Search", "Directory=" + view.getName() + ", Phrase=" + text + ", Found=" + found, true);
    return true;
}

bool selectFolder(WebMailApiSession& api, FolderView& view) {
    for (const SortMode& mode : sortModes)
        if (equalsNoCase(api.query("sortMode"), mode.word)) view.sortField = mode.order;
    if (const auto reverse = api.findQuery("sortReverse")) view.sortReverse = equalsNoCase(*reverse, "true");

    const std::string name = api.findQuery("folder").value_or(std::string(inboxName));
    std::uint32_t page = 1;
    if (name.empty() || !equalsNoCase(name, view.getName())) {
        auto listing = api.account().viewDirectory(webMailClient, name);
        if (!listing) return false;
        view.show(std::move(*listing));
    } else if (!changeSearch(api, view)) {
        page = std::uint32_t(textToInt(api.query("page")));
    }
    if (view.searchMode.empty()) view.searchMode = api.query("searchMode");
    view.turnTo(api.account(), page, api.settings().maxMailsPerPage);
    return true;
}

std::string describe(const EmailAddress& person) {
    if (person.empty()) return "Unknown";
    if (person.getPersonalName().empty()) return person.getAddress();
    return person.getPersonalName() + " <" + person.getAddress() + ">";
}

JsonValue messageEntry(AccountControl& account, const MailState& mail, bool isSent) {
    MailReader header(true);
    if (!header.readFile(mail.getPath())) header.readFile(account.findMailFile(mail));
    const bool isRead = mail.flags.has(MailFlags::seen);
    return JsonValue::Object{
        {"uid", mail.uid},
        {"fromOrTo", describe(isSent ? header.getFirstToAddress() : header.getFromAddress())},
        {"subject", header.getDecodedSubject()},
        {"date", mail.formatDate(true, false)},
        {"unixTime", toUnixTime(mail.time)},
        {"sizeKB", mail.getSizeKb()},
        {"read", isRead},
        {"replied", mail.flags.has(MailFlags::answered)},
        {"forwarded", mail.flags.has(MailFlags::forwarded)},
        {"draft", mail.flags.has(MailFlags::draft)},
        {"mailReceiptRead", isRead && header.isDispositionNotification()},
        {"hasAttachments", mail.flags.has(MailFlags::hasAttachments)},
        {"highPriority", header.getEnvelope().getPriority() == MailHeaderEnvelope::highPriority},
    };
}

JsonValue listParams(const FolderView& view) {
    const auto& search = view.search();
    return JsonValue::Object{
        {"folder", view.getName()},
        {"stopSearch", !search},
        {"searchText", search ? search->text : ""},
        {"searchMode", view.searchMode},
        {"sortMode", std::ranges::find(sortModes, view.sortField, &SortMode::order)->word},
        {"sortReverse", view.sortReverse},
        {"page", view.pager().getPage()},
    };
}

bool canTriggerRetrievals(WebMailApiSession& api) {
    if (!api.context().retrievals.isRetrievalEnabled() || !api.account().canTriggerPop3Retrieval()) return false;
    const auto retrievals = api.account().load<POP3RetrUser>();
    return retrievals && retrievals->enabledConnectionCount() > 0;
}

}  // namespace

BaseVM getFolder(WebMailApiSession& api) {
    FolderView& view = api.session().folderView();
    if (!selectFolder(api, view)) return errorResponse("errorFolder");

    const SpecialFolders special(api);
    const bool isSent = equalsNoCase(view.getName(), special.sent);
    JsonValue emails;
    std::size_t unreadOnPage = 0;
    for (std::uint32_t i = view.pager().getPageStart(); i < view.pager().getPageEnd(); ++i) {
        emails.append(messageEntry(api.account(), view.getMail(i), isSent));
        unreadOnPage += !view.getMail(i).flags.has(MailFlags::seen);
    }

    const std::uint64_t size = api.account().getAccountSizeKb(), most = api.account().getMaxAccountSizeKb();
    const bool isFull = size >= (most < 2 ? most : most - 2);
    BaseVM reply = dataResponse({
        {"params", listParams(view)},
        {"archiveFolder", special.archive},
        {"junkFolder", special.junk},
        {"useDeletedFolder", api.session().accountOptions().usePutDeletedIntoDir},
        {"isSentFolder", isSent},
        {"isDeletedFolder", equalsNoCase(view.getName(), special.deleted)},
        {"isDraftsFolder", equalsNoCase(view.getName(), special.drafts)},
        {"canTriggerPop3Retrievals", canTriggerRetrievals(api)},
        {"pageCount", view.pager().getPageCount()},
        {"mailCount", view.getCount()},
        {"unreadCount", view.search() ? unreadOnPage : view.listing().getUnseenCount()},
        {"accountSizeKB", size},
        {"maxAccountSizeKB", most},
        {"accountFull", isFull},
        {"accountNearlyFull", !isFull && most >= 100 && size >= most - 100},
    });
    reply.data["emails"] = std::move(emails);
    return reply;
}

}  // namespace ovx
