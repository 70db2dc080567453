#include "server/desktop.h"

#include "core/jobs/program_start.h"
namespace ovx {

void HeadlessDesktop::showWarning(std::string_view title, std::string_view text) { warnPerson(title, text); }
bool HeadlessDesktop::runStatusWindow(MailSystem&, bool, const platform::WakeUp& end) {
    platform::waitForAny({&end});
    return false;
}

}  // namespace ovx
