// Lookups and tests: each window runs its tool once.
#include "gui/dialogs.h"
#include "gui/tools/tool_dialogs.h"
#include "tools/test_tool.h"
namespace ovx {
namespace {
using namespace form;

// Runs one lookup, started by the constructor, and adds its lines to a text as they arrive. Where
// the start fails, the window still opens and shows the failure and its reason in place of
// progress and results.
class DlgBasicTools : public JobDialog {
public:
    DlgBasicTools(QWidget* owner, MailSystem& system, BasicToolMode mode, std::string_view subject,
                  std::string_view expected, std::string helpTopic)
        : JobDialog(owner, texts[int(mode)].title, std::move(helpTopic)),
          tool_(makePoolJob<MailServerBasicTools>(system)) {
        addCancel();
        setRows({shown("Progress", [this] { return progress_; }), shownLines("Results", [this] { return results_; })},
                40, 28);
        // The rows above read progress_ and results_ through functions, so what is set here after
        // setRows() is still shown.
        if (const Status started = tool_->start(mode, subject, expected)) {
            watch(*tool_);
        } else {
            progress_ = texts[int(mode)].failure;
            results_ = messageText(system, started);
        }
    }

private:
    // clang-format off
    static constexpr struct {
        // Found by the number of the BasicToolMode, so the rows must keep the order of that enum,
        // and a new mode needs its row at the same place.
        const char *title, *failure;
    } texts[] = {
        {"MX Lookup",              "MX Lookup Failed."},
        {"TXT Lookup",             "TXT Lookup Failed."},
        {"Detect DNS List",        "Detect DNS List Failed."},
        {"What SMTP?",             "What SMTP Lookup Failed."},
        {"Test DNS",               "DNS Test Failed."},
        {"Test Auto-Detected DNS", "Auto-Detect DNS Test Failed."},
        {"A Lookup",               "A Lookup Failed."},
        {"PTR Lookup",             "PTR Lookup Failed."},
    };
    // clang-format on

    void showProgress() override {
        progress_ = tool_->getStatusText();
        // Asks just for the lines after those already taken. The break goes before each line but
        // the very first: "a" and "b" give "a", a break and "b", with lineCount_ at 2, and the
        // next call reads on from there.
        for (const std::string& line : tool_->getLines(lineCount_)) results_ += (lineCount_++ ? "\r\n" : "") + line;
    }

    const PoolJob<MailServerBasicTools> tool_;
    std::string progress_, results_;
    std::size_t lineCount_ = 0;
};

// Serves the diagnostics and both connection tests, which differ in how they start the tool and in
// what is said when that fails; the caller gives both as a Test.
class DlgTestTool : public JobDialog {
public:
    struct Test {
        // Takes a member function of the tool as well as a lambda. The two texts beside it are
        // views, so what they point to must outlive the window; the callers pass literals.
        std::function<Status(MailServerTestTool&)> start;
        std::string_view failureCaption, failure;
    };
    DlgTestTool(QWidget* owner, MailSystem& system, Test test, std::string helpTopic = {})
        : JobDialog(owner, "System diagnostics", std::move(helpTopic)), system_(system), test_(std::move(test)) {
        addCancel();
        setRows(
            {shown("Progress", [this] { return progress_; }),
             list("Failures",
                  {.columns = {{"System", 16}, {"Failure reason", 42}, {"Possible solution", 42}}, .linesPerRow = 3},
                  failures_)},
            72, 34);
    }

private:
    void begin() override {
        const Status started = test_.start(*tool_);
        if (started) return watch(*tool_);
        progress_ = messageText(system_, started);
        // Brings the reason into the window before the box opens, so that it can be read behind
        // it.
        showState();
        warn(this, test_.failureCaption, test_.failure);
    }
    void showProgress() override {
        progress_ = tool_->getStatusText();
        ListItems rows;
        // The number of rows serves as the position to read on from. The list must therefore hold
        // exactly one row for each line received and must not be cleared during the run.
        for (const TestResultLine& line : tool_->getLines(failures_->items().size()))
            rows.push_back({{line.system, line.message, line.solution}});
        failures_->addItems(rows);
    }

    MailSystem& system_;
    const Test test_;
    // Uses system_ and so has to be declared after it.
    const PoolJob<MailServerTestTool> tool_ = makePoolJob<MailServerTestTool>(system_);
    std::string progress_;
    ListCtrlEx* failures_ = nullptr;
};

}  // namespace

void runBasicTool(QWidget* owner, MailSystem& system, BasicToolMode tool, std::string_view subject,
                  std::string_view expected, std::string helpTopic) {
    // Callers without a topic of their own get the general one on lookups.
    DlgBasicTools(owner, system, tool, subject, expected, helpTopic.empty() ? "Tools#lookup-utilities" : helpTopic)
        .run();
}

void runDiagnostics(QWidget* owner, MailSystem& system) {
    DlgTestTool(owner, system, {&MailServerTestTool::startDiagnostics, "System diagnostics", "Diagnostics failed."},
                "Tools#diagnostics-report")
        .run();
}
void runRouteTest(QWidget* owner, MailSystem& system, const OutgoingRoute& route) {
    // Holding the route by reference is enough: the test starts within run(), which ends before
    // this function returns.
    const auto start = [&](MailServerTestTool& tool) { return tool.startRouteTest(route); };
    DlgTestTool(owner, system, {start, "Test static route", "Static route test failed."}).run();
}
void runRetrievalTest(QWidget* owner, MailSystem& system, const POP3RetrConnection& connection) {
    // The connection is held by reference on the same ground as the route above.
    const auto start = [&](MailServerTestTool& tool) { return tool.startPOP3RetrievalTest(connection); };
    DlgTestTool(owner, system, {start, "Test POP3 retrieval", "POP3 retrieval test failed."}).run();
}

}  // namespace ovx
