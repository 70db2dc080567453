#pragma once
#include <memory>
#include <string>
#include <vector>

#include "core/catalogue/message_store.h"
#include "core/files/paths.h"
#include "message/server_mails.h"
#include "service/mail_send_usage.h"
#include "store/account_control.h"
#include "testing/test_folder.h"
namespace ovx {

// For tests: an account in a folder of its own.
class TestAccount {
public:
    TestAccount() {
        domain.enabled = user.enabled = true;
        domain.name = "example.com";
        user.name = "ann";
        user.dir = root / "example.com\\ann\\";
        (void)platform::makeFolder(root / "example.com");
        open();
    }
    // The same account as another process would open it, or this one after a restart.
    std::unique_ptr<AccountControl> openAgain() {
        return std::make_unique<AccountControl>(
            domain, user, group, AccountControl::AccessLogSettings{0, 500, LogFile::Level::normal, false, 60},
            AccountControl::Surroundings{general, texts, automaticAnswers, sendUsage, mergeSharedAddressBooks,
                                         getOnwardAddresses});
    }
    void open() { account = openAgain(); }
    void parkRecords() { account->parkRecords(domain, user, group); }
    AccountControl* operator->() { return account.get(); }

    std::string file(std::string_view name) const { return user.dir + std::string(name); }
    void write(std::string_view name, std::string_view text) const {
        platform::File out(file(name), platform::File::Open::createEmpty);
        (void)out.write(text);
    }
    std::uint32_t insert(std::string_view folder, std::string_view text, MailFlags flags = {}) {
        const std::string path = root / "mail.txt";
        (void)platform::replaceFile(path, text);
        auto uid = account->insertFinishedFile("TEST", path, folder, flags);
        return uid ? *uid : 0;
    }
    // The texts of a folder's messages by their numbers: "1:hello 2:bye".
    std::string show(std::string_view folder) {
        auto listing = account->viewDirectory("TEST", folder);
        if (!listing) return "error " + std::to_string(int(listing.error()));
        std::string out;
        for (std::size_t i = 0; i < listing->getCount(); ++i) {
            const MailState mail = listing->getMail(i);
            if (i > 0) out += ' ';
            out += std::to_string(mail.uid) + ":" + platform::readFile(mail.getPath()).value_or("(no file)");
        }
        return out;
    }
    std::string log() const {
        std::string all;
        for (const auto& name : platform::listNames(file("@@@logs")).value_or(std::vector<std::string>()))
            all += platform::readFile(file("@@@logs\\" + name)).value_or("");
        return all;
    }

    TestFolder root;
    Domain domain;
    User user;
    Group group;
    SettingsStoreIni<MailServerSettings> general;
    MessageStore texts;
    AutomaticAnswers automaticAnswers;
    MailSendUsage sendUsage;
    std::function<void(std::string_view, AddressBook&)> mergeSharedAddressBooks;
    std::function<std::vector<EmailAddress>(const EmailAddress&)> getOnwardAddresses;
    std::unique_ptr<AccountControl> account;
};

}  // namespace ovx
