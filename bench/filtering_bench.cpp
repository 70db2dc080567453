/*
 * Measures the content filter on a generated message of 1 MB, with one plain pass over its lines
 * as the yardstick. One benchmark runs 200 text rules of which none may match, so that no rule can
 * end its search early. The other splits a message among 1000 recipients by three overlapping
 * rules. All three get their message from makeMail, which gives the same text each time, and
 * report bytes per second for the same size, so their rates can be compared directly. A result
 * that contradicts the setup turns the benchmark into an error.
 */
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

// The words are picked by a generator with a fixed start, so each call makes the same text; the
// unsigned overflow is part of it. Bits 16 to 18 choose the word, and a line ends when bits 20 to
// 23 are all zero, about once in 16 words. The start value 7 gives "offer" and a line break, the
// next value "report" and a space.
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
        // Even rules look at the whole message and odd ones at the body alone, so both ways to
        // read the text are used in the same run.
        entry.condition.type = i % 2 ? ConditionType::anyBodyTextLine : ConditionType::anyMessageTextLine;
        // Two phrases for each rule, divided by the semicolon. None of their words is in the list
        // of makeMail, so no rule can match.
        entry.condition.match.setText("unwanted phrase " + std::to_string(i) + ";cheap thing " + std::to_string(i));
        entry.condition.match.useStringList = true;
        rule.conditions.push_back(entry);
        // The flag makes a match visible: filterWith200Rules looks for it after the loop and
        // reports an error if it is set.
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
        // Keeps the compiler from dropping a count that nothing else uses.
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
    std::vector<EmailPtr> newMails, parts;
    for (auto _ : state)
        (void)ContentFilter(settings, systems, Logging(log, systems.messages), stop).run(mail, newMails, parts);
    if (mail->isSpamFlagged()) state.SkipWithError("a rule matched");
    state.SetBytesProcessed(std::int64_t(state.iterations() * mailSize));
}

// Three rules, each about half of a thousand recipients: eight parts.
void partAmong1000Recipients(benchmark::State& state) {
    const TestEmails folder;
    TestSystems systems;
    LogFile log;
    log.setLevel(LogFile::Level::nothing);
    const platform::WakeUp stop;
    ContentFilteringSettings settings;
    // The rules go by the first digit of the recipient's number. Digit 1 meets only the first
    // rule, 3 the first two, 7 all three, and 0 and 8 none. Every combination of the three rules
    // occurs, which makes 2 * 2 * 2 = 8 groups.
    for (const char* digits : {"1;3;5;7;9", "2;3;6;7", "4;5;6;7"}) {
        ContentFilterRuleSettings& rule = settings.rules.items.emplace_back();
        rule.name = digits;
        ContentFilterConditionSettings& condition = rule.conditions.emplace_back().condition;
        condition.type = ConditionType::anySmtpRecipient;
        condition.match.type.value = StringCompare::startsWith;
        condition.match.setText(digits);
        condition.match.useStringList = true;
        ContentFilterActionSettings& action = rule.actions.emplace_back();
        action.type = FilterActionType::addCustomEvent;
        action.text1.text = digits;
    }
    const EmailPtr original = makeMail();
    for (int i = 0; i < 1000; ++i)
        (void)original->addRecipient(EmailAddress(std::to_string(i) + "@far.example"), 1000, false);
    std::vector<EmailPtr> newMails, parts;
    for (auto _ : state) {
        // Each run needs the undivided message with all 1000 recipients, so it works on a copy and
        // leaves the original as it was. The copying is timed too.
        EmailPtr mail = copyEmail(*original);
        parts.clear();
        (void)ContentFilter(settings, systems, Logging(log, systems.messages), stop).run(mail, newMails, parts);
        // The message handed to run is itself one of the groups, hence the one added to the parts
        // split off.
        if (parts.size() + 1 > 8) state.SkipWithError("too many parts");
    }
    state.SetBytesProcessed(std::int64_t(state.iterations() * mailSize));
}

BENCHMARK(readOnce)->Unit(benchmark::kMicrosecond);
BENCHMARK(filterWith200Rules)->Unit(benchmark::kMicrosecond);
BENCHMARK(partAmong1000Recipients)->Unit(benchmark::kMicrosecond);

}  // namespace
BENCHMARK_MAIN();
