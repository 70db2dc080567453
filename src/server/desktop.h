#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "platform/wake_up.h"
namespace ovx {
class MailSystem;

// What the main program is to its desktop.
struct DesktopHost {
    const platform::WakeUp& end;          // closes all windows, with open questions cancelled, and no more stay open
    std::function<void()> onDisplayLost;  // called from amid the windows; it has to end the process
};

// The person at the machine, as far as the main program deals with one.
class Desktop {
public:
    virtual ~Desktop() = default;
    virtual void showWarning(std::string_view title, std::string_view text) = 0;
    // Introduces the server on its first run, and saves each step.
    virtual bool hasWizard() const = 0;
    virtual void runWizard(MailSystem& system) = 0;
    // Shows how the server does until the person closes it, which is true, or the host's end has come.
    virtual bool runStatusWindow(MailSystem& system) = 0;
};

// Nobody sits there: warnings go to standard error, and there is no window to wait for.
class HeadlessDesktop : public Desktop {
public:
    void showWarning(std::string_view title, std::string_view text) override;
    bool hasWizard() const override { return false; }
    void runWizard(MailSystem&) override {}
    bool runStatusWindow(MailSystem&) override { return false; }
};

// The windows are a module of their own, "ovxdesktop.so", so that a server without them needs none of their libraries.
// Call it once, before other threads begin. Null where the environment names no display, and with a reason where the
// module does not load or the display does not answer.
std::unique_ptr<Desktop> loadDesktop(const DesktopHost& host, std::string& whyNot);
extern "C" void ovxOpenDesktop(const DesktopHost& host, std::unique_ptr<Desktop>& desktop, std::string& whyNot);

}  // namespace ovx
