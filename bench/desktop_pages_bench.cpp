// The settings pages, painted on no screen: how soon a node with a long list is there, a keystroke beside that list
// against one beside none, and a hundred thousand users added to a list of addresses against a tenth of them.
#include <cstdio>

#include "core/text/strings.h"
#include "seconds_for.h"
#include "testing/gui/test_settings_sheet.h"
namespace ovx {
namespace {

// Calls text with 0 up to times - 1 and joins the answers in that order. Zero times gives an empty
// string, which is how the lists are emptied.
std::string repeated(unsigned times, const std::function<std::string(unsigned)>& text) {
    std::string all;
    for (unsigned i = 0; i < times; ++i) all += text(i);
    return all;
}

struct Pages : SettingsSheetTest {
    // Writes both lists anew, replacing what an earlier call configured. With length 0 the
    // settings stay enabled and only the lists are empty, so both cases of a comparison show the
    // same pages.
    void fillLists(unsigned length) {
        configure("smtp", "enabled=1\nuseblockedips=1\nblockedips=" + repeated(length, [](unsigned i) {
                              // The last number runs from 1 to 250 and the third grows by one
                              // every 250 entries: i = 9999 gives 10.0.39.250. The addresses are
                              // distinct and valid up to a length of 64,000.
                              return "10.0." + uintToString(i / 250) + "." + uintToString(i % 250 + 1) + ";";
                          }));
        // Counting from 100000 gives every domain six digits, so that all routes are equally long.
        const std::string routes =
            repeated(length, [](unsigned i) { return "{ -\ndomain=d" + uintToString(100000 + i) + ".example\n}\n"; });
        configure("outmail", "enabled=1\n{ staticroutes\n" + routes + "}\n");
    }
    void paint() {
        person.ask([] { Person::window().repaint(); });
    }

    double secondsToOpen(const std::string& node) {
        double best = 1e9;
        // The fastest of five rounds counts, as other work on the machine can only make a round
        // slower. Going to Filters first is not timed; it makes each timed goTo a real change of
        // node.
        for (int round = 0; round < 5; ++round) {
            goTo("Filters");
            best = std::min(best, secondsFor(1, [&] { person.goTo(node), paint(); }));
        }
        return best;
    }

    // A digit is typed and taken back, behind one that stays.
    double secondsPerKeystroke(const std::string& node, const std::string& tab, const std::string& field) {
        goTo(node, tab);
        // The whole loop runs inside one ask, so the cost of ask itself is not counted with each
        // keystroke.
        const double best = person.ask([&] {
            auto& edit = Person::find<QLineEdit>(field);
            const auto strike = [&](int code, const QString& text) {
                QKeyEvent key(QEvent::KeyPress, code, Qt::NoModifier, text);
                QApplication::sendEvent(&edit, &key);
                edit.repaint();
            };
            // Puts the cursor behind the text without selecting any of it. A digit is then
            // appended, and Backspace takes away just that digit.
            edit.end(false);
            // With this digit in place, neither text of the timed loop is the one the field began
            // with.
            strike(Qt::Key_1, "1");
            double least = 1e9;
            for (int round = 0; round < 30; ++round)
                least = std::min(least, secondsFor(50, [&] { strike(Qt::Key_2, "2"), strike(Qt::Key_Backspace, {}); }));
            // Takes the first digit back, so that the field has its old text again before the page
            // is left.
            strike(Qt::Key_Backspace, {});
            // Each timing covers 50 runs of two strokes, a digit and a Backspace, which makes 100
            // keystrokes.
            return least / 100;
        });
        goTo("Filters");
        return best;
    }

    // The caller must have brought up a page or dialog with the button "Add existing". Writing the
    // accounts, loading them and selecting them all is preparation; only pressing OK and the
    // repaint after it are timed.
    double secondsToAddAll(unsigned users) {
        write("config\\accounts\\users.ini", repeated(users, [](unsigned i) {
                  const std::string name = "user" + uintToString(i);
                  return "{ -\ndomain=example.org\nenabled=1\npass=x\nuser=" + name + "\ndir=" + name + "\\\n}\n";
              }));
        load();
        person.press("Add existing");
        person.ask([] { Person::find<ListCtrlEx>("User").selectAll(); });
        return secondsFor(1, [&] { person.press("OK"), paint(); });
    }
};

TEST_F(Pages, Nodes) {
    fillLists(10000);
    for (const char* node : {"SMTP", "Outgoing email"})
        std::printf("%-18s %6.1f ms with a list of 10,000\n", node, secondsToOpen(node) * 1000);
}

TEST_F(Pages, Keystrokes) {
    const char* const fields[][3] = {{"SMTP", "SMTP", "Maximum connections"},
                                     {"SMTP", "Security", "Maximum hop count"},
                                     {"Outgoing email", "Advanced", "Maximum queue size"}};
    for (const auto& [node, tab, field] : fields) {
        // Each field is measured without the lists first and then with them, so a ratio near 1
        // means that the long list doesn't slow down typing.
        fillLists(0);
        const double alone = secondsPerKeystroke(node, tab, field);
        fillLists(10000);
        const double beside = secondsPerKeystroke(node, tab, field);
        std::printf("%-20s %5.0f µs beside 10,000, %5.0f µs beside none: ratio %.2f\n", field, beside * 1e6,
                    alone * 1e6, beside / alone);
    }
}

TEST_F(Pages, AddExisting) {
    configure("mailserver", std::string(general) + "usemailloopprotection=1\nuseinsertcopyofloopedmailsinto=1\n");
    configure("pop3retr", "enabled=1\n");
    for (const unsigned users : {10000, 100000}) {
        goTo("General", "Loop protection");
        const double notices = secondsToAddAll(users);
        // The page answers with a message box, whose second line is kept for the output. If there
        // were only one line, at() would throw and the test would fail.
        const std::string refused = splitString(person.answer("Add email addresses", "OK"), '\n').at(1);
        person.goTo("POP3 retrievals");
        // The addresses added to the notices are thrown away, so that the next size doesn't begin
        // with them.
        person.answer("Unsaved changes", "Discard");
        person.showTab("Automatic POP3 retrievals");
        person.press("Add");
        const double deliveries = secondsToAddAll(users);
        // Makes sure that the time was spent on adding every user and not on a list that stayed
        // short.
        EXPECT_EQ(person.rows("Always deliver to email addresses").size(), users);
        // Drops the unfinished retrieval, so that the next round starts again from the settings
        // configured above.
        person.press("Cancel");
        std::printf("%6u users: %4.0f ms into a retrieval, %4.0f ms into the notices (%s)\n", users, deliveries * 1000,
                    notices * 1000, refused.c_str());
    }
}

}  // namespace
}  // namespace ovx
