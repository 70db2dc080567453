#include <algorithm>

#include "accounts/accounts_state.h"
#include "accounts/registry/former_addresses.h"

// Which names are taken for visitors.
namespace ovx {
namespace {

// Whoever writes to these, or hears from them, takes them for those who run the server. Marks between letters do not
// count: "no-reply" is one of them as well.
constexpr std::string_view namesOfTheHouse[] = {
    "abuse",    "admin",    "administrator", "billing",   "contact",      "daemon",    "donotreply", "ftp",
    "help",     "helpdesk", "hostmaster",    "info",      "mailerdaemon", "marketing", "news",       "noc",
    "noreply",  "office",   "postmaster",    "root",      "sales",        "security",  "service",    "support",
    "sysadmin", "usenet",   "uucp",          "webmaster", "www"};
bool isOfTheHouse(std::string_view name) {
    std::string letters = toLowerCase(name);
    std::erase_if(letters, [](char c) { return !isMadeOf({&c, 1}, {}); });
    return std::ranges::count(namesOfTheHouse, letters) > 0;
}

}  // namespace

Status Accounts::checkVisitorName(const EmailAddress& wanted, Look look) const {
    const auto registry = state_->get();
    const std::string_view name = wanted.getLocalPart(), domain = wanted.getDomain();
    if (!registry->isNameFree(name, domain) || isOfTheHouse(name)) return MessageId::userAlreadyExists;
    const auto isFormer = isFormerAddress(*registry, wanted);
    if (!isFormer) return {MessageId::accountAccessFailed, isFormer.cause()};
    if (*isFormer) return MessageId::userAlreadyExists;
    if (look == Look::intoRegistry) return {};
    // A record, a mailbox or a setting may name somebody who need not exist: whoever gets his name gets what is meant
    // for him.
    const NameChange gone{RecordKind::users, std::string(domain), std::string(name)};
    const bool isNamed = registry->namesAny(gone) || state_->namesElsewhere.hasAny(*registry, gone);
    return isNamed ? Status(MessageId::userAlreadyExists) : Status();
}

}  // namespace ovx
