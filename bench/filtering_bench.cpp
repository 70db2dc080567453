#include <benchmark/benchmark.h>

#include <memory>

#include "filtering/content_filter.h"
#include "message/mime/message_lines.h"
#include "testing/message/test_emails.h"
#include "testing/service/test_systems.h"

// What 200 rules about the text of a message of 1 MB cost, beside reading it once.
namespace {
using namespace ovx;

constexpr std::size_t mailSize = 1024 * 1024;
constexpr int ruleCount = 200;

EmailPtr makeMail() {
    constexpr std::string_view words[] = {"offer", "meeting", "the", "quarterly", "report", "and", "please", "review"};
    std::string text = "Subject: numbers\nFrom: ann@far.example\nX-Mailer: test\n\n";
    for (unsigned i = 7; text.size() < mailSize; i = i * 1103515245 + 12345)
        text.append(words[i >> 16 & 7]).append(i >> 20 & 15 ? " " : "\n");
    return TestEmails::make(text);
}

ContentFilteringSettings makeRules() {
    ContentFilteringSettings settings;
    for (int i = 0; i < ruleCount; ++i) {
        ContentFilterRuleSettings rule;
        rule.name = "Rule " + std::to_string(i);
        ContentFilterConditionSettingsEx entry;
        entry.condition.type = i % 2 ? ConditionType::anyBodyTextLine : ConditionType::anyMessageTextLine;
        entry.condition.match.setText("unwanted phrase " + std::to_string(i) + ";cheap thing " + std::to_string(i));
        entry.condition.match.useStringList = true;
        rule.conditions.push_back(entry);
        rule.actions.emplace_back().type = FilterActionType::setSpamFlag;
        settings.rules.items.push_back(rule);
    }
    return settings;
}

void readOnce(benchmark::State& state) {
    const TestEmails folder;
    const EmailPtr mail = makeMail();
    for (auto _ : state) {
        MessageLines lines;
        std::string_view line;
        if (!lines.open(mail->getTempFilePath())) state.SkipWithError("not readable");
        std::size_t count = 0;
        while (lines.next(line)) ++count;
        benchmark::DoNotOptimize(count);
    }
    state.SetBytesProcessed(std::int64_t(state.iterations() * mailSize));
}

void filterWith200Rules(benchmark::State& state) {
    const TestEmails folder;
    TestSystems systems;
    LogFile log;
    log.setLevel(LogFile::Level::nothing);
    const platform::WakeUp stop;
    const ContentFilteringSettings settings = makeRules();
    EmailPtr mail = makeMail();
    std::vector<EmailPtr> newMails;
    for (auto _ : state)
        (void)ContentFilter(settings, systems, Logging(log, systems.messages), stop).run(mail, newMails);
    if (mail->isSpamFlagged()) state.SkipWithError("a rule matched");
    state.SetBytesProcessed(std::int64_t(state.iterations() * mailSize));
}

BENCHMARK(readOnce)->Unit(benchmark::kMicrosecond);
BENCHMARK(filterWith200Rules)->Unit(benchmark::kMicrosecond);

}  // namespace
BENCHMARK_MAIN();
