#pragma once
#include <string>

#include "store/mailbox/account_data_file.h"
#include "store/mailbox/file_store.h"
#include "store/mailbox/folder_tree.h"
#include "store/mailbox/kept_settings.h"
#include "store/mailbox/mail_files.h"
namespace ovx {

// All that lies in an account's folder; each member changes its files and what it remembers of them together. For
// whoever has entered the account's lock.
struct Mailbox {
    Mailbox(const std::string& folder, const AccountDataFile::MakeFolder& provideFolder, AccountLock& lock,
            const Logging& log)
        : data(folder, provideFolder, lock, log),
          files(folder + std::string(fileStoreFolderName) + "\\"),
          settings(folder) {}
    Mailbox(const Mailbox&) = delete;
    Mailbox& operator=(const Mailbox&) = delete;

    AccountDataFile data;
    FolderTree folders{data};
    MailFiles mails{data, folders};
    FileStore files;
    KeptSettings settings;

    std::uint64_t getSizeKb(MailFiles::Size how) { return (mails.getBytes(how) + files.getBytes() + 512) / 1024; }
};

}  // namespace ovx
