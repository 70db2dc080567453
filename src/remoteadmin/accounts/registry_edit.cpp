#include "remoteadmin/accounts/registry_edit.h"

#include <algorithm>

#include "accounts/registry/registry_files.h"
#include "core/text/strings.h"
#include "remoteadmin/fields.h"
namespace ovx {

namespace {
std::string_view keyOfFailure(MessageId error) {
    switch (error) {
        case MessageId::odbcConnectFailed: return "errorDatabaseSilent";
        case MessageId::domainDoesNotExist:
        case MessageId::groupDoesNotExist:
        case MessageId::userDoesNotExist:
        case MessageId::mailingListDoesNotExist:
        case MessageId::sharedAddressBookDoesNotExist: return RegistryEdit::loadFailed;
        default: return RegistryEdit::saveFailed;
    }
}
}  // namespace

RegistryEdit::RegistryEdit(RAApi& api, Length length)
    : api_(api),
      turn_(api.context().changingAccounts, std::defer_lock),
      edit_(api.accounts(), EditSession::Editor::serverAdministrator) {
    if (length == Length::brief) turn_.lock();
}

bool RegistryEdit::fail(std::string_view action, std::string_view details, const Status& failure,
                        std::string_view error) {
    edit_.cancel();
    api_.log().logError(action, details, failure);
    error_ = error;
    return false;
}

bool RegistryEdit::begin(std::string_view action, std::string_view details) {
    const Status begun = edit_.begin();
    if (begun) return true;
    isLocked_ = begun.error() == MessageId::accountsDirectoryLocked;
    return fail(action, details, begun, keyOfFailure(begun.error()));
}

bool RegistryEdit::acceptLoaded(const Status& loaded, std::string_view action, std::string_view details) {
    return loaded || fail(action, details, loaded, loadFailed);
}

bool RegistryEdit::takeNames(std::string_view action, RecordKind kind, std::vector<std::string>& names) {
    const PostedValue posted(api_.form().getField("names"));
    names = posted.texts();
    const auto& fault = posted.getFault();
    if (fault) return accept(AccountChange::refuse(refuseEntry("names", *fault)), action, {});
    return acceptNames(action, kind, names);
}
bool RegistryEdit::acceptNames(std::string_view action, RecordKind kind, const std::vector<std::string>& names,
                               std::string_view domain) {
    const auto registry = api_.accounts().getRegistry();
    const bool isAnyThere = std::ranges::any_of(names, [&](const auto& name) {
        return registry->contains(kind, {domain, name});
    });
    return names.empty() || isAnyThere || accept(AccountChange::refuse(textsOf(kind).notThere), action, names.front());
}
bool RegistryEdit::accept(const AccountChange& change, std::string_view action, std::string_view details,
                          ErrorKeys errors) {
    if (!change) {
        std::string_view error = errorKeyOf(change.error(), errors, keyOfFailure(change.error()));
        if (change.error() == MessageId::recordInUse) {
            error = inUse;
            why_ = JsonValue::Object{{"usedBy", change.status.cause()}};
        } else if (auto entry = refusedEntryIn(change.status)) {
            error = entry->error;
            why_ = std::move(entry->data);
        }
        return fail(action, details, change.status, error);
    }
    if (!change.warning) return true;
    edit_.cancel();
    error_ = keyOfFailure(*change.warning);
    api_.log().logResult(action, std::string(details) + " (minor update failure: " + change.detail + ")", false);
    return false;
}

bool RegistryEdit::end(std::string_view action, std::string_view details) {
    const Status ended = edit_.end();
    return ended || fail(action, details, ended, saveFailed);
}

BaseVM RegistryEdit::refusal() const {
    if (isLocked_) return makeSaveResponse({.locked = true});
    return makeErrorResponse(error_, why_);
}
BaseVM RegistryEdit::refuse(std::string_view action, std::string_view details, const Status& failure,
                            std::string_view error) {
    fail(action, details, failure, error);
    return refusal();
}
BaseVM RegistryEdit::succeed(std::string_view action, std::string_view details) {
    api_.log().logResult(action, details, true);
    return makeSaveResponse({.reinitRequired = true});
}

BaseVM RegistryEdit::finishSave(const AccountChange& change, std::string_view kind, bool isNew, std::string_view name,
                                ErrorKeys errors) {
    const std::string action = (isNew ? "Create " : "Update ") + std::string(kind);
    if (!accept(change, action, name, errors) || !end("Save " + std::string(kind), name)) return refusal();
    if (goOn_) goOn_(name);
    return succeed(action, name);
}

// It never answers "locked", and nothing when all went well.
BaseVM deleteFromDomain(RAApi& api, std::string_view action, RecordKind kind, DeleteMany deleteMany) {
    const POSTReader form = api.form();
    const std::string domain = form.getField("domain");
    const auto names = splitString(form.getField("names"), ',');
    RegistryEdit edit(api);
    if (!edit.begin(action, domain)) return makeErrorResponse(RegistryEdit::saveFailed);
    if (!edit.acceptNames(action, kind, names, domain)) return edit.refusal();
    const AccountChange deleted = (edit.session().*deleteMany)(names, domain, form.isFieldTrue("deleteFiles"));
    if (!edit.accept(deleted, action, domain) || !edit.end(action, domain)) return edit.refusal();
    if (deleted.filesNotDeleted)
        api.log().logResult(action, domain + " (some account files could not be deleted)", false);
    api.log().logResult(action, withCount(domain, names.size(), "deleted"), true);
    return {};
}

std::string withCount(std::string_view details, std::size_t count, std::string_view what) {
    return std::string(details) + " (" + uintToString(count) + " " + std::string(what) + ")";
}

}  // namespace ovx
