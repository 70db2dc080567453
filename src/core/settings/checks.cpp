#include "core/settings/checks.h"

#include <algorithm>

namespace ovx {

std::string Fault::text() const {
    const std::string name = "\"" + option + "\" cannot be used";
    return consequence.empty() ? name + "." : name + ": " + consequence + ".";
}

bool isAnyFatal(const Faults& faults) { return std::ranges::any_of(faults, &Fault::isFatal); }

void logFaults(const Logging& log, std::string_view action, std::string_view title, const Faults& faults) {
    for (const Fault& fault : faults) {
        const std::string details = std::string(title) + ": " + fault.text();
        if (fault.error)
            log.logError(action, details, *fault.error);
        else
            log.logResult(action, details, false);
    }
}

}  // namespace ovx
