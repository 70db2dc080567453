#pragma once
#include <memory>
#include <string>

#include "core/settings/settings_store.h"
#include "records/retrieval/pop3_retr_user.h"
#include "records/store/delivery_control.h"
#include "records/store/personal_data.h"
#include "records/store/signatures.h"
#include "store/mailbox/account_data_file.h"
namespace ovx {

// One settings file of an account, as it was last read.
template <class Record>
class KeptFile {
public:
    explicit KeptFile(std::string path) : path_(std::move(path)) {}
    // As the file says now. The group's limits are not applied.
    Result<std::shared_ptr<const Record>> load() {
        if (const auto loaded = store_.loadIfChanged(path_); !loaded) return accessStatus(loaded);
        return store_.get();
    }
    // What was not written is not in force either; what the file says already costs no flush.
    Status save(Record record, bool encryptPasswords) {
        SettingsFileIni next(true);
        writeFields(next, record, {encryptPasswords});
        if (const auto stored = platform::readFile(path_); stored && *stored == next.text()) {
            store_.set(std::move(record));
            return {};
        }
        const auto before = store_.get();
        store_.set(std::move(record));
        const platform::Done saved = store_.save(path_, encryptPasswords);
        if (!saved) store_.set(*before);
        return accessStatus(saved);
    }

private:
    std::string path_;
    SettingsStoreIni<Record> store_;
};

// What an account keeps in files of its own, beside its data.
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
