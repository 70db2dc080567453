#include "gui/sheet/dlg_settings.h"

#include "testing/gui/desk.h"
namespace ovx {
namespace {
using testing::HasSubstr;

struct SheetAccounts : Desk {
    void openAndAdd(const std::string& domain) {
        person.open([=, this] {
            DlgSettings sheet(nullptr, system);
            addRootNodes(sheet);
            DlgSettings::Errors errors;
            ASSERT_TRUE(sheet.ensureAccountsEdit(errors));
            ASSERT_TRUE(sheet.getAccountsEditHandleSlot()->addDomain(initNewDomain(accounts, domain)));
            sheet.run();
        });
        person.await("Settings");
    }
    const std::string file = "config\\accounts\\domains.ini";
    Person person;
};

TEST_F(SheetAccounts, TheProgramsEndSavesThemAndDropsAnUnsavedPage) {
    openAndAdd("kept.example");
    person.type("Primary domain", "dropped.example");
    person.press("Close");
    person.await("Unsaved changes");
    WindowThread::closeAll();
    EXPECT_THAT(read(file), HasSubstr("kept.example"));
    EXPECT_NE(server.getSettings<MailServerSettings>()->primaryDomain, "dropped.example");
}

TEST_F(SheetAccounts, AFailedSaveCanBeTriedAgain) {
    openAndAdd("kept.example");
    (void)platform::removeFile(file);
    ASSERT_TRUE(createFolderPath(file));
    person.press("Close");
    person.answer("Save accounts", "Retry");
    person.await("Save accounts");
    ASSERT_TRUE(platform::removeFolder(file));
    person.press("Retry");
    person.await("");
    EXPECT_THAT(read(file), HasSubstr("kept.example"));
}

}  // namespace
}  // namespace ovx
