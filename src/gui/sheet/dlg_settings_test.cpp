#include "gui/sheet/dlg_settings.h"

#include "testing/gui/desk.h"
namespace ovx {
namespace {

struct SheetAtTheEnd : Desk {
    Person person;
};

TEST_F(SheetAtTheEnd, AnUnsavedPageIsDropped) {
    person.open([this] { runSettings(nullptr, system); });
    person.await("Settings");
    person.type("Primary domain", "dropped.example");
    person.press("Close");
    person.await("Unsaved changes");
    WindowThread::closeAll();
    EXPECT_NE(server.getSettings<MailServerSettings>()->primaryDomain, "dropped.example");
}

}  // namespace
}  // namespace ovx
