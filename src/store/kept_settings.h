#pragma once
#include <memory>
#include <string>

#include "core/settings/settings_store.h"
#include "records/retrieval/pop3_retr_user.h"
#include "records/store/delivery_control.h"
#include "records/store/personal_data.h"
#include "records/store/signatures.h"
namespace ovx {

// One settings file of an account, as it was last read.
template <class Record>
class KeptFile {
public:
    explicit KeptFile(std::string path) : path_(std::move(path)) {}
    // As the file says now; null when it is there and cannot be read. The group's limits are not applied.
    std::shared_ptr<const Record> load() { return store_.loadIfChanged(path_) ? store_.get() : nullptr; }
    // What was not written is not in force either.
    [[nodiscard]] bool save(Record record, bool encryptPasswords) {
        const auto before = store_.get();
        store_.set(std::move(record));
        if (store_.save(path_, encryptPasswords)) return true;
        store_.set(*before);
        return false;
    }

private:
    std::string path_;
    SettingsStoreIni<Record> store_;
};

// What an account keeps in files of its own, beside its data. Guarded by the account's lock.
struct KeptSettings {
    explicit KeptSettings(const std::string& accountFolder)
        : delivery(accountFolder + "delivery.ini"),
          addressBook(accountFolder + "addrbook.ini"),
          pop3Retrievals(accountFolder + "pop3retr.ini"),
          personalData(accountFolder + "personal.ini"),
          signatures(accountFolder + "signtr.ini") {}

    KeptFile<DeliveryControl> delivery;
    KeptFile<AddressBook> addressBook;
    KeptFile<POP3RetrUser> pop3Retrievals;
    KeptFile<PersonalData> personalData;
    KeptFile<Signatures> signatures;
};

}  // namespace ovx
