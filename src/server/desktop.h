#pragma once
#include <string>
#include <string_view>

#include "accounts/edit_session.h"
#include "platform/wake_up.h"
namespace ovx {
class MailSystem;

// The person at the machine, as far as the main program deals with one.
class Desktop {
public:
    virtual ~Desktop() = default;
    virtual void showWarning(std::string_view title, std::string_view text) = 0;
    // Introduces the server on its first run. The session is open, or null when accounts cannot be edited.
    virtual bool hasWizard() const = 0;
    virtual void runWizard(MailSystem& system, EditHandle& session) = 0;
    // Shows how the server does until the person closes it, which is true, or `end` is set. It may start hidden.
    virtual bool runStatusWindow(MailSystem& system, bool shown, const platform::WakeUp& end) = 0;
};

// Nobody sits there: warnings go to standard error, and in place of the window it waits for the end.
class HeadlessDesktop : public Desktop {
public:
    void showWarning(std::string_view title, std::string_view text) override;
    bool hasWizard() const override { return false; }
    void runWizard(MailSystem&, EditHandle&) override {}
    bool runStatusWindow(MailSystem& system, bool shown, const platform::WakeUp& end) override;
};

}  // namespace ovx
