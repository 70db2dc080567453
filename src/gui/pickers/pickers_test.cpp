#include "gui/pickers/pickers.h"

#include "gui/pickers/file_browse.h"
#include "testing/gui/desk.h"
namespace ovx {
namespace {
using testing::ElementsAre, testing::HasSubstr;

struct Pickers : Desk {
    // Its `member` becomes the answer when it is accepted.
    template <class Picker>
    void open(auto member, auto... arguments) {
        person.open([=, this] {
            Picker picker(nullptr, arguments...);
            if (picker.run()) keep(picker.*member);
        });
    }
    void keep(const std::string& text) { answer = {text}; }
    void keep(const std::vector<EmailAddress>& addresses) {
        for (const EmailAddress& address : addresses) answer.push_back(address.getAddress());
    }
    void keep(const std::vector<std::size_t>& indices) {
        for (const std::size_t index : indices) answer.push_back(std::to_string(index));
    }
    Person::Texts accepted() {
        person.await("");
        return std::exchange(answer, {});
    }
    Person::Texts answer;
    Person person;
};

TEST_F(Pickers, WhatIsRefusedKeepsThemOpen) {
    const auto tryBoth = [&](const char* field, const char* wrong, const char* caption, const char* right) {
        person.screenshot(std::string("picker ") + field);
        person.type(field, wrong);
        person.press("OK");
        person.answer(caption, "OK");
        person.type(field, right);
        person.press("OK");
        EXPECT_THAT(accepted(), ElementsAre(right));
    };
    open<DlgGetAddress>(&DlgGetAddress::address, "Add");
    tryBoth("Email address", "ann", "Enter email address", "ann@example.org");
    open<DlgGetDomain>(&DlgGetDomain::domain, "Add");
    tryBoth("Domain", "two words", "Enter domain", "[192.0.2.1]");
    open<DlgGetStringEdit>(&DlgGetStringEdit::value, "Add");
    tryBoth("String", " ", "Invalid settings", "two words");

    open<DlgGetStringListMultiSelect>(&DlgGetStringListMultiSelect::selectedIndices, "Add", "&List",
                                      Person::Texts{"a", "b", "c"});
    person.press("OK");
    person.answer("Select item", "OK");
    person.select("List", {2, 0});
    person.press("OK");
    EXPECT_THAT(accepted(), ElementsAre("0", "2"));
}

TEST_F(Pickers, ManyAddressesAreLinesOfAnyLength) {
    const std::string longOne = std::string(60, 'a') + "@" + std::string(50, 'b') + ".example";
    std::string text = " " + longOne + "\t\n\n";
    for (int i = 1; i <= 12; ++i) text += "<b>" + std::to_string(i) + "\n";
    open<DlgGetAddressMultiLine>(&DlgGetAddressMultiLine::addresses, "Add");
    person.type("Email addresses", text);
    person.screenshot("picker lines");
    person.press("OK");
    person.screenshot("picker question");
    const std::string question = person.answer("Invalid email addresses", "No");
    EXPECT_THAT(question, HasSubstr("12 of the 13 email addresses were not valid:\n\t<b>1\n"));
    EXPECT_THAT(question, HasSubstr("<b>10\n\t(Further email addresses not shown)"));
    person.press("OK");
    person.answer("Invalid email addresses", "Yes");
    EXPECT_THAT(accepted(), ElementsAre(longOne));
}

TEST_F(Pickers, ExistingUsersArePickedByDomain) {
    addUser("ann", "a.example");
    addUser("bob", "b.example");
    open<DlgGetAddressExistingMultiSelect>(&DlgGetAddressExisting::addresses, std::cref(accounts));
    person.select("User", {0});
    person.screenshot("picker users");
    person.type("Domain", "b.example");
    person.press("OK");
    person.answer("Select existing user", "OK");
    person.select("User", {0});
    person.press("OK");
    EXPECT_THAT(accepted(), ElementsAre("bob@b.example"));
}

TEST_F(Pickers, TheWaitForAFileEndsWithTheProgramThatAsks) {
    const auto browse = [&] {
        person.open([&] {
            std::string path;
            keep(browseToOpen(nullptr, path, {{"Key", "key"}, {"", "skipped"}}, "key") ? path : "none");
        });
    };
    browse();
    EXPECT_THAT(person.answer("Browse file path", "OK"), HasSubstr("Unable to open browse window."));
    browseAnswers("/two words/a@b.key");
    browse();
    EXPECT_THAT(accepted(), ElementsAre("/two words/a@b.key"));
    EXPECT_EQ(read("order"), "@Okey@@Key (*.key)|*.key|");
    EXPECT_THAT(platform::listNames("temp"), testing::Optional(testing::IsEmpty()));

    writeProgram("browse", "kill -9 $$");
    browse();
    EXPECT_THAT(accepted(), ElementsAre("none"));

    writeProgram("browse", "printf $$ > id; exec sleep 600");
    browse();
    ASSERT_TRUE(waitUntil([] { return platform::getFileSize("id").value_or(0) > 0; }));
    person.screenshot("picker wait");
    person.key(Qt::Key_Escape);
    EXPECT_THAT(accepted(), ElementsAre("none"));
    EXPECT_TRUE(waitUntil([] { return !platform::folderExists("/proc/" + read("id")); }));
}

}  // namespace
}  // namespace ovx
