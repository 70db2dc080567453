#pragma once
#include <gmock/gmock.h>

#include <QScopeGuard>
#include <filesystem>

#include "remoteadmin/ra_server.h"
#include "testing/gui/person.h"
#include "testing/tools/test_installation.h"
namespace ovx {

// For tests: a whole server for a `Person` to work on. Each fixture declares him last.
struct Desk : TestInstallation, testing::Test {
    Desk() : TestInstallation(RAServer::create) {}

    static void writeProgram(const std::string& name, const std::string& script) {
        write(name, "#!/bin/sh\n" + script + "\n");
        std::filesystem::permissions(name, std::filesystem::perms::owner_all);
    }
    // In place of the file dialog: somebody who picks this at once. Its order is kept in the file "order".
    static void browseAnswers(const std::string& path) {
        writeProgram("browse", "printf %s \"${1%@*}\" > order; printf '%s\\r\\n' '" + path + "' > \"${1##*@}\"");
    }
    // While the result lives, what is to be opened on the desktop is named in the file "opened".
    [[nodiscard]] static auto noteWhatIsOpened() {
        writeProgram("xdg-open", "printf %s \"$1\" > opened");
        const QByteArray programs = qgetenv("PATH");
        qputenv("PATH", ".:" + programs);
        return qScopeGuard([=] { qputenv("PATH", programs); });
    }
    template <class Record, class Change>
    void change(Change&& make) {
        Record record = *server.getSettings<Record>();
        make(record);
        ASSERT_TRUE(server.updateSettings(record));
    }
    void giveAdministrator(bool loginRequired = false) {
        change<MailServerSettings>([&](MailServerSettings& s) {
            s.primaryDomain = "example.org";
            s.adminEmail = EmailAddress("ann@example.org");
            s.adminUser = "admin";
            s.adminPass.text = "secret";
            s.useRequiresAdminLogin = loginRequired;
        });
    }
};

}  // namespace ovx
