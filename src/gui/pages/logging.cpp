#include "gui/pages/nodes.h"
#include "gui/pages/record_node.h"
namespace ovx {
namespace {
using namespace form;

Row activityColumns(LogCategories& categories) {
    Rows rows;
    for (LogCategories::Entry& log : categories.entries) {
        const Number level{[&log] { return log.depth.value - 1; },
                           [&log](std::int64_t place) { log.depth.value = unsigned(place) + 1; }};
        rows.push_back(
            choiceAt(toQt(log.displayName), level, {"No logging", "Normal logging", "Normal and debug logging"})
                .fitted());
    }
    const auto half = rows.begin() + (rows.size() + 1) / 2;
    return columns({rows.begin(), half}, {half, rows.end()});
}

// clang-format off
struct PageLogging : SettingsPage {
    PageLogging(SettingsNode& node, LoggingSettings& s) : SettingsPage(node, "Logging") {
        setRows({
            check("&Enable logging", s.enabled).master(),
            group("Log files", {
                check("A&uto-delete after (days)", s.useAutoDeleteAfterDays)
                    .beside({number({}, s.autoDeleteAfterDays)})
                    .under({number("Auto-cleanup &log check (minutes)", s.autoCleanupLogsTimeMins)}),
                number("&Cache size (KB)", s.cacheSizeKB),
                number("&File size (KB)",  s.fileSizeKB),
            }),
            group("Activity logging", {activityColumns(s.categories)}),
        });
    }
};
// clang-format on

class NodeLogging : public RecordNode<LoggingSettings> {
public:
    explicit NodeLogging(DlgSettings& sheet) : RecordNode(sheet, "Logging", Icon::logging, "Logging") {}

private:
    void addPages(LoggingSettings& s) override { addPage<PageLogging>(*this, s); }
};

}  // namespace

std::unique_ptr<SettingsNode> makeNodeLogging(DlgSettings& sheet) { return std::make_unique<NodeLogging>(sheet); }

}  // namespace ovx
