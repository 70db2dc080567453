// What an account keeps besides its mail, as its owner and administrators edit it.
#include "records/store/account_settings.h"
#include "records/retrieval/download_histories.h"

#include <functional>
#include <type_traits>

#include "records/retrieval/pop3_retr_server_state.h"
#include "records/store/folder_names.h"
#include "store/account_access.h"
#include "store/mailbox_files.h"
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

// What the log calls a record, and where it stands: a file, or a part of one.
template <class File, class Part = std::identity>
struct Place {
    std::string_view name;
    KeptFile<File> KeptSettings::*file;
    Part part = {};
    static constexpr bool evenIfDisabled = true;
};
template <class File, class Part = std::identity>
Place(std::string_view, KeptFile<File> KeptSettings::*, Part = {}) -> Place<File, Part>;

// The options stand among the account's data, which a disabled account keeps to itself.
struct AmongData {
    std::string_view name;
    static constexpr bool evenIfDisabled = false;
};
template <class Record>
constexpr auto placeOf = AmongData{"Account Options"};
// clang-format off
template <> constexpr auto placeOf<AccountFilter> = Place{"Filter",          &KeptSettings::delivery, &DeliveryControl::filter};
template <> constexpr auto placeOf<AutoResponses> = Place{"Auto Responses",  &KeptSettings::delivery, &DeliveryControl::autoResponses};
template <> constexpr auto placeOf<Redirection>   = Place{"Redirection",     &KeptSettings::delivery, &DeliveryControl::redirection};
template <> constexpr auto placeOf<AddressBook>   = Place{"Address Book",    &KeptSettings::addressBook};
template <> constexpr auto placeOf<PersonalData>  = Place{"Personal Data",   &KeptSettings::personalData};
template <> constexpr auto placeOf<Signatures>    = Place{"Signatures",      &KeptSettings::signatures};
template <> constexpr auto placeOf<POP3RetrUser>  = Place{"POP3 Retrievals", &KeptSettings::pop3Retrievals};
// clang-format on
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

    Status runOn(const auto& place, std::string_view verb, Access::Purpose purpose, const Work& work) {
        return run(std::string(place.name) + " " + std::string(verb), purpose, work, {}, place.evenIfDisabled);
    }

    template <class File>
    Status readFile(Access& account, KeptFile<File> KeptSettings::*file, File& out) {
        const auto kept = (account->settings.*file).load();
        if (!kept) return kept.status();
        out = **kept;
        complete(out, ownerOf(account));
        return {};
    }
    template <class File>
    Status writeFile(Access& account, KeptFile<File> KeptSettings::*file, File record) {
        complete(record, ownerOf(account));
        return (account->settings.*file).save(std::move(record), encryptPasswords_);
    }
    Status writeRetrievals(Access& account, const POP3RetrUser& record) {
        const auto former = account->settings.pop3Retrievals.load();
        const Status written = writeFile(account, &KeptSettings::pop3Retrievals, record);
        if (written && former) followRetrievals(stateRoot(account), (*former)->connections(), record.connections());
        return written;
    }

    // One record, wherever it stands.
    template <class Record, class File, class Part>
    Status read(Access& account, const Place<File, Part>& place, Record& out) {
        File whole;
        const Status known = readFile(account, place.file, whole);
        if (known) out = std::move(std::invoke(place.part, whole));
        return known;
    }
    static Status read(Access& account, const AmongData&, AccountOptions& out) {
        out = account->data->choices.options;
        return {};
    }
    template <class Record, class File, class Part>
    Status write(Access& account, const Place<File, Part>& place, const Record& record) {
        Status written;
        if constexpr (std::is_same_v<Record, POP3RetrUser>) {
            written = writeRetrievals(account, record);
        } else {
            File whole;
            if constexpr (!std::is_same_v<Record, File>) written = readFile(account, place.file, whole);
            std::invoke(place.part, whole) = record;
            if (written) written = writeFile(account, place.file, std::move(whole));
        }
        if (written) (void)account->data.save();  // tells others that something changed
        return written;
    }
    static Status write(Access& account, const AmongData&, const AccountOptions& record) {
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

// What cannot be read or written now names a folder that is not there, and its mail goes to the inbox.
void AccountControl::followFolder(Access& account, const std::string& oldName, const std::string& newName) {
    const AccountOptions& options = account->data->choices.options;
    // Many mail programs delete a folder by moving it there.
    const bool isDeleted =
        newName.empty() || (options.usePutDeletedIntoDir && isBelowDir(newName, options.putDeletedIntoDir.str()));
    const auto next = [&](const std::string& given) -> std::optional<std::string> {
        const std::string name = cleanStoreName(given).value_or("");
        const bool isIt = equalsNoCase(name, oldName) || (!newName.empty() && isBelowDir(name, oldName));
        if (!isIt || account->data->findDir(name)) return {};
        const DirListEntry* now = account->data->findDir(newName + name.substr(oldName.size()));
        return isDeleted || !now ? std::string() : now->name;
    };
    Settings settings(*this);
    AccountFilter filter;
    if (settings.read(account, placeOf<AccountFilter>, filter) && followFolders(filter, next))
        (void)settings.write(account, placeOf<AccountFilter>, filter);
    if (AccountOptions changed = options; followFolders(changed, next))
        (void)Settings::write(account, AmongData(), changed);
}

template <class Record>
Result<Record> AccountControl::Setting<Record>::load(AccountControl& control) {
    Settings settings(control);
    Record record;
    const Status status = settings.runOn(placeOf<Record>, "Load", Access::reading, [&](Access& account) {
        return settings.read(account, placeOf<Record>, record);
    });
    if (!status) return status;
    return record;
}
template <class Record>
Status AccountControl::Setting<Record>::save(AccountControl& control, const Record& record) {
    if (const Status valid = record.validate(); !valid) return valid;
    Settings settings(control);
    return settings.runOn(placeOf<Record>, "Save", Access::changing,
                          [&](Access& account) { return settings.write(account, placeOf<Record>, record); });
}
template <class Record>
Status AccountControl::Setting<Record>::change(AccountControl& control, const std::function<Status(Record&)>& change) {
    Settings settings(control);
    return settings.runOn(placeOf<Record>, "Save", Access::changing, [&](Access& account) {
        Record record;
        Status status = settings.read(account, placeOf<Record>, record);
        if (status) status = change(record);
        if (status) status = record.validate();
        if (status) status = settings.write(account, placeOf<Record>, record);
        return status;
    });
}
template struct AccountControl::Setting<AccountFilter>;
template struct AccountControl::Setting<AccountOptions>;
template struct AccountControl::Setting<AddressBook>;
template struct AccountControl::Setting<AutoResponses>;
template struct AccountControl::Setting<PersonalData>;
template struct AccountControl::Setting<POP3RetrUser>;
template struct AccountControl::Setting<Redirection>;
template struct AccountControl::Setting<Signatures>;

Status AccountControl::loadAllSettings(AccountSettings& out) {
    Settings settings(*this);
    return settings.run("Settings Load", Access::reading, [&](Access& account) -> Status {
        AccountSettings all;
        DeliveryControl delivery;
        const Status read = firstFailure({settings.readFile(account, &KeptSettings::personalData, all.personalData),
                                          settings.readFile(account, &KeptSettings::addressBook, all.addressBook),
                                          settings.readFile(account, &KeptSettings::pop3Retrievals, all.pop3Retrievals),
                                          settings.readFile(account, &KeptSettings::signatures, all.signatures),
                                          settings.readFile(account, &KeptSettings::delivery, delivery)});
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
        return firstFailure(
            {settings.writeRetrievals(account, record.pop3Retrievals),
             settings.writeFile(account, &KeptSettings::personalData, record.personalData),
             settings.writeFile(account, &KeptSettings::addressBook, record.addressBook),
             settings.writeFile(account, &KeptSettings::signatures, record.signatures),
             settings.writeFile(account, &KeptSettings::delivery,
                                DeliveryControl{record.autoResponses, record.redirection, record.filter}),
             Settings::write(account, AmongData(), record.options)});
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
        (void)makeMailboxFolder(root + POP3RetrServerState::stateFolderName(connection));
        if (const auto saved = state.save(POP3RetrServerState::statePath(root, connection)); !saved)
            return accessStatus(saved);
        (void)account->data.save();
        return {};
    };
    return Settings(*this).run("POP3 Retrievals Server State Save", Access::changing, work, connection.describe(false));
}

}  // namespace ovx
