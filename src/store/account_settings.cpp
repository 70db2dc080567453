// What an account keeps besides its mail, as its owner and administrators edit it.
#include "records/store/account_settings.h"
#include "records/retrieval/download_histories.h"

#include <functional>
#include <type_traits>

#include "core/files/folders.h"
#include "records/retrieval/pop3_retr_server_state.h"
#include "store/account_access.h"
namespace ovx {
namespace {

Status firstFailure(std::initializer_list<Status> all) {
    for (const Status& one : all)
        if (!one) return one;
    return {};
}

// What the files leave to others: the group's limits, and whose card it is.
struct Owner {
    const Group& group;
    EmailAddress address;
};
void complete(DeliveryControl& record, const Owner& owner) { record.applyGroupLimits(owner.group); }
void complete(AddressBook& record, const Owner& owner) { record.applyGroupLimit(owner.group); }
void complete(POP3RetrUser& record, const Owner& owner) { record.applyGroupLimit(owner.group); }
void complete(PersonalData& record, const Owner& owner) { record.card.setEmailAddress(owner.address); }
void complete(Signatures&, const Owner&) {}
}  // namespace

// One operation on the settings. The account's own log notes it at the debug level.
class AccountControl::Settings {
public:
    explicit Settings(AccountControl& account) : control_(account) {}

    using Work = std::function<Status(Access& account)>;
    Status run(std::string_view action, Access::Purpose purpose, const Work& work, std::string_view details = {},
               bool evenIfDisabled = true) {
        Status result;
        {
            Access account(control_, purpose, evenIfDisabled);
            if (!account) return account.status();
            result = work(account);
        }
        const Logging& log = control_.state_->logging;
        if (result)
            log.logDebugResult(action, details, true);
        else
            log.logDebugError(action, details, result);
        return result;
    }

    template <class File>
    using FileIn = KeptFile<File> KeptSettings::*;

    template <class File>
    Status read(Access& account, FileIn<File> file, File& out) {
        const auto kept = (account->settings.*file).load();
        if (!kept) return kept.status();
        out = **kept;
        complete(out, ownerOf(account));
        return {};
    }
    template <class File>
    Status write(Access& account, FileIn<File> file, File record) {
        complete(record, ownerOf(account));
        return (account->settings.*file).save(std::move(record), encryptPasswords_);
    }

    Status writeRetrievals(Access& account, const POP3RetrUser& record) {
        const auto former = account->settings.pop3Retrievals.load();
        const Status written = write(account, &KeptSettings::pop3Retrievals, record);
        if (written && former) followRetrievals(stateRoot(account), (*former)->connections(), record.connections());
        return written;
    }

    // A file's record, or one `part` of it.
    template <class File, class Part = std::identity>
    auto load(std::string_view action, FileIn<File> file, Part part = {})
        -> Result<std::decay_t<std::invoke_result_t<Part, File&>>> {
        File record;
        const Status status =
            run(action, Access::reading, [&](Access& account) { return read(account, file, record); });
        if (!status) return status;
        return std::invoke(part, record);
    }
    template <class Record, class File, class Part = std::identity>
    Status save(std::string_view action, const Record& record, FileIn<File> file, Part part = {}) {
        if (const Status valid = record.validate(); !valid) return valid;
        return run(action, Access::changing, [&](Access& account) -> Status {
            File whole;
            if constexpr (!std::is_same_v<Record, File>)
                if (Status others = read(account, file, whole); !others) return others;
            std::invoke(part, whole) = record;
            if (Status written = write(account, file, std::move(whole)); !written) return written;
            (void)account->data.save();  // tells others that something changed
            return {};
        });
    }

    template <class Record, class File, class Part = std::identity>
    Status change(std::string_view action, const std::function<Status(Record&)>& change, FileIn<File> file,
                  Part part = {}) {
        return run(action, Access::changing, [&](Access& account) -> Status {
            File whole;
            if (Status known = read(account, file, whole); !known) return known;
            if (const Status made = changeAndCheck(std::invoke(part, whole), change); !made) return made;
            if (Status written = write(account, file, std::move(whole)); !written) return written;
            (void)account->data.save();
            return {};
        });
    }
    template <class Record>
    static Status changeAndCheck(Record& record, const std::function<Status(Record&)>& change) {
        const Status made = change(record);
        return made ? record.validate() : made;
    }

    static Status saveOptions(Access& account, const AccountOptions& record) {
        account->data->choices.options = record;
        return account->data.save();
    }
    static std::string stateRoot(const Access& account) {
        return account->data.accountFolder() + std::string(retrievalsFolderName) + "\\";
    }

private:
    static Owner ownerOf(const Access& account) {
        const auto& [domain, user, group, removed] = account.records();
        return {group, EmailAddress(user.name.str() + "@" + domain.name.str())};
    }

    AccountControl& control_;
    const bool encryptPasswords_ = control_.surroundings_.general.get()->encryptPasswords;
};

Result<AccountFilter> AccountControl::loadFilter() {
    return Settings(*this).load("Filter Load", &KeptSettings::delivery, &DeliveryControl::filter);
}
Result<AutoResponses> AccountControl::loadAutoResponses() {
    return Settings(*this).load("Auto Responses Load", &KeptSettings::delivery, &DeliveryControl::autoResponses);
}
Result<Redirection> AccountControl::loadRedirection() {
    return Settings(*this).load("Redirection Load", &KeptSettings::delivery, &DeliveryControl::redirection);
}
Result<AddressBook> AccountControl::loadAddressBook() {
    return Settings(*this).load("Address Book Load", &KeptSettings::addressBook);
}
Result<PersonalData> AccountControl::loadPersonalData() {
    return Settings(*this).load("Personal Data Load", &KeptSettings::personalData);
}
Result<Signatures> AccountControl::loadSignatures() {
    return Settings(*this).load("Signatures Load", &KeptSettings::signatures);
}
Result<POP3RetrUser> AccountControl::loadPop3Retrievals() {
    return Settings(*this).load("POP3 Retrievals Load", &KeptSettings::pop3Retrievals);
}

Status AccountControl::saveFilter(const AccountFilter& record) {
    return Settings(*this).save("Filter Save", record, &KeptSettings::delivery, &DeliveryControl::filter);
}
Status AccountControl::saveAutoResponses(const AutoResponses& record) {
    return Settings(*this).save("Auto Responses Save", record, &KeptSettings::delivery,
                                &DeliveryControl::autoResponses);
}
Status AccountControl::saveRedirection(const Redirection& record) {
    return Settings(*this).save("Redirection Save", record, &KeptSettings::delivery, &DeliveryControl::redirection);
}
Status AccountControl::saveAddressBook(const AddressBook& record) {
    return Settings(*this).save("Address Book Save", record, &KeptSettings::addressBook);
}
Status AccountControl::savePersonalData(const PersonalData& record) {
    return Settings(*this).save("Personal Data Save", record, &KeptSettings::personalData);
}
Status AccountControl::saveSignatures(const Signatures& record) {
    return Settings(*this).save("Signatures Save", record, &KeptSettings::signatures);
}
Status AccountControl::savePop3Retrievals(const POP3RetrUser& record) {
    if (const Status valid = record.validate(); !valid) return valid;
    Settings settings(*this);
    return settings.run("POP3 Retrievals Save", Access::changing, [&](Access& account) {
        const Status written = settings.writeRetrievals(account, record);
        if (written) (void)account->data.save();  // tells others that something changed
        return written;
    });
}

Status AccountControl::changeFilter(const std::function<Status(AccountFilter&)>& change) {
    return Settings(*this).change("Filter Save", change, &KeptSettings::delivery, &DeliveryControl::filter);
}
Status AccountControl::changeAddressBook(const std::function<Status(AddressBook&)>& change) {
    return Settings(*this).change("Address Book Save", change, &KeptSettings::addressBook);
}

// The options stand among the account's data, which a disabled account keeps to itself.
Result<AccountOptions> AccountControl::loadAccountOptions() {
    AccountOptions options;
    const auto work = [&](Access& account) -> Status {
        options = account->data->choices.options;
        return {};
    };
    const Status status = Settings(*this).run("Account Options Load", Access::reading, work, {}, false);
    if (!status) return status;
    return options;
}
Status AccountControl::saveAccountOptions(const AccountOptions& record) {
    if (const Status valid = record.validate(); !valid) return valid;
    const auto work = [&](Access& account) { return Settings::saveOptions(account, record); };
    return Settings(*this).run("Account Options Save", Access::changing, work, {}, false);
}
Status AccountControl::changeAccountOptions(const std::function<Status(AccountOptions&)>& change) {
    const auto work = [&](Access& account) {
        AccountOptions options = account->data->choices.options;
        const Status made = Settings::changeAndCheck(options, change);
        return made ? Settings::saveOptions(account, options) : made;
    };
    return Settings(*this).run("Account Options Save", Access::changing, work, {}, false);
}

Status AccountControl::loadAllSettings(AccountSettings& out) {
    Settings settings(*this);
    return settings.run("Settings Load", Access::reading, [&](Access& account) -> Status {
        AccountSettings all;
        DeliveryControl delivery;
        const Status read = firstFailure({settings.read(account, &KeptSettings::personalData, all.personalData),
                                          settings.read(account, &KeptSettings::addressBook, all.addressBook),
                                          settings.read(account, &KeptSettings::pop3Retrievals, all.pop3Retrievals),
                                          settings.read(account, &KeptSettings::signatures, all.signatures),
                                          settings.read(account, &KeptSettings::delivery, delivery)});
        if (!read) return read;
        all.autoResponses = std::move(delivery.autoResponses);
        all.redirection = std::move(delivery.redirection);
        all.filter = std::move(delivery.filter);
        all.options = account->data->choices.options;
        out = std::move(all);
        return {};
    });
}
// What can be saved is saved, whatever fails.
Status AccountControl::saveAllSettings(AccountSettings& record, const AccountSettings* before) {
    if (const Status valid = record.validate(before); !valid) return valid;
    Settings settings(*this);
    return settings.run("Settings Save", Access::changing, [&](Access& account) -> Status {
        return firstFailure({settings.writeRetrievals(account, record.pop3Retrievals),
                             settings.write(account, &KeptSettings::personalData, record.personalData),
                             settings.write(account, &KeptSettings::addressBook, record.addressBook),
                             settings.write(account, &KeptSettings::signatures, record.signatures),
                             settings.write(account, &KeptSettings::delivery,
                                            DeliveryControl{record.autoResponses, record.redirection, record.filter}),
                             Settings::saveOptions(account, record.options)});
    });
}

Result<POP3RetrServerState> AccountControl::loadPop3RetrServerState(const POP3RetrConnection& connection) {
    if (const Status valid = connection.validate(); !valid) return valid;
    POP3RetrServerState state;
    const auto work = [&](Access& account) -> Status {
        const std::string root = Settings::stateRoot(account);
        return accessStatus(state.load(POP3RetrServerState::statePath(root, connection)));
    };
    const Status status =
        Settings(*this).run("POP3 Retrievals Server State Load", Access::reading, work, connection.describe(false));
    if (!status) return status;
    return state;
}
Status AccountControl::savePop3RetrServerState(const POP3RetrConnection& connection, const POP3RetrServerState& state) {
    if (const Status valid = connection.validate(); !valid) return valid;
    const auto work = [&](Access& account) -> Status {
        const std::string root = Settings::stateRoot(account);
        (void)createFolderPath(root + POP3RetrServerState::stateFolderName(connection));
        if (const auto saved = state.save(POP3RetrServerState::statePath(root, connection)); !saved)
            return accessStatus(saved);
        (void)account->data.save();
        return {};
    };
    return Settings(*this).run("POP3 Retrievals Server State Save", Access::changing, work, connection.describe(false));
}

}  // namespace ovx
