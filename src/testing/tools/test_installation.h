#pragma once
#include <stdexcept>
#include <string>
#include <vector>

#include "accounts/edit_session.h"
#include "accounts/user_edit.h"
#include "core/files/folders.h"
#include "core/jobs/program_start.h"
#include "server/mail_system.h"
#include "store/account_control.h"
#include "testing/message/test_emails.h"
#include "tools/tool_job.h"
namespace ovx {

// For tests: a whole server in a program folder of its own, which is the current one while it lives.
class TestInstallation {
public:
    TestInstallation() : TestInstallation(RemoteAdminFactory()) {}
    explicit TestInstallation(const RemoteAdminFactory& remoteAdmin) : system(pool, remoteAdmin) {
        require(createDataFolders() && createFolderPath("webmail\\default"));
        system.setBaseFolder("config\\");
        load();
    }

    static void write(std::string_view path, std::string_view text) {
        require(createFilePath(path) && platform::replaceFile(path, text));
    }
    static std::string read(std::string_view path) { return platform::readFile(path).value_or("(no file)"); }

    void load() {
        MailSystem::Errors errors;
        (void)system.loadSettings(errors);
    }
    void start() {
        MailSystem::Errors errors;
        require(system.loadSettings(errors) && system.initServer(errors));
    }

    template <class Change>
    void edit(Change&& change) {
        Accounts::Errors errors;
        EditHandle session = accounts.beginEdit(false, errors);
        require(session != nullptr);
        change(*session);
        require(accounts.endEdit(session, errors));
    }
    void addUser(std::string_view name, std::string_view domain = "example.org", std::string_view password = "secret") {
        edit([&](EditSession& session) {
            if (!accounts.domainExists(domain)) require(bool(session.addDomain(initNewDomain(accounts, domain))));
            UserEdit user = initNewUser(accounts, name, domain);
            user.user.password = password;
            (void)createFolderPath(user.user.dir);  // in a folder that is there, mail is numbered from 1
            require(bool(session.addUser(user)));
        });
    }

    // Waits for the end of its run; then its rows as "text code".
    template <class Tool>
    static std::vector<std::string> rowsOf(const PoolJob<Tool>& tool) {
        await(*tool);
        std::vector<std::string> rows;
        for (const ToolLogLine& line : tool->getLines())
            rows.push_back(line.text + " " + std::to_string(int(line.code)));
        return rows;
    }
    static void await(const ToolJob& tool) { require(tool.ended().wait(std::chrono::minutes(10))); }

    TestEmails emails;
    ThreadPool pool;
    MailSystem system;
    MailServer& server = system.server();
    Accounts& accounts = server.getAccounts();

private:
    static void require(bool holds) {
        if (!holds) throw std::runtime_error("the test's server could not be set up");
    }
};

}  // namespace ovx
