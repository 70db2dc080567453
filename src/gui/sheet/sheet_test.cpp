#include <gmock/gmock.h>

#include <set>

#include "gui/sheet/tree_prop_sheet.h"
#include "testing/gui/person.h"
namespace ovx {
namespace {
using testing::ElementsAre;
using testing::HasSubstr;
using namespace form;

struct Kettle {
    bool enabled = true, whistles = false;
    unsigned degrees = 90, volume = 3;
    std::string name = "copper", spout = "gone", manual = "one\ntwo\xff";
    std::vector<std::string> teas{"green", "black", "white"};
    bool operator==(const Kettle&) const = default;
};

class NodeKettle : public CTreePropSheetNode {
public:
    NodeKettle(CTreePropSheet& sheet, std::string caption, Kettle& live)
        : CTreePropSheetNode(sheet, std::move(caption), Icon::tools), live_(live) {}

private:
    bool createPages() override {
        k_ = live_;
        const auto remove = [this](ListCtrlEx& list) {
            for (const std::size_t index : list.getSelectedIndices(true)) k_.teas.erase(k_.teas.begin() + index);
        };
        // clang-format off
        addPage("Kettle", {
            check("&Enable", k_.enabled).master(),
            group("Water", {
                text  ("&Name",    k_.name).beside({button("&Reset", [this] { k_.name = "copper"; })}),
                number("&Degrees", k_.degrees),
                check ("&Whistle", k_.whistles).beside({number({}, k_.volume)}),
                choice("&Spout",   k_.spout, {"long", "short"}),
                hint  ("A hint is wrapped at the edge of its group, however long it may grow, and reads more quietly."),
            }),
            paragraphs("&Manual", k_.manual),
        });
        addPage("Teas", {
            list("&Teas", {.icon = Icon::key}, [this] { return listItemsOf(k_.teas); }, {
                {"&Add",    ListCommand::always, [this](ListCtrlEx&) { k_.teas.push_back("red"); }},
                {"&Delete", ListCommand::remove, remove},
            }),
        });
        // clang-format on
        return true;
    }
    bool isUnchanged() const override { return k_ == live_; }
    bool isSettingDisabled() const override { return !k_.enabled; }
    bool apply() override {
        if (k_.degrees == 0) return warn(nullptr, "Refused", "<b>Too cold.</b>"), false;
        live_ = k_;
        return true;
    }
    Kettle &live_, k_;
};

class Sheet : public testing::Test {
protected:
    void SetUp() override {
        person.open([this] {
            CTreePropSheet sheet(nullptr, "Settings");
            sheet.addRootNode(std::make_unique<NodeKettle>(sheet, "First", kettle));
            sheet.addRootNode(std::make_unique<NodeKettle>(sheet, "Second", other));
            opened = &sheet;
            sheet.run();
            reopens = sheet.reopenRequested();
        });
    }
    Kettle kettle, other;
    CTreePropSheet* opened = nullptr;
    bool reopens = false;
    Person person;
};

TEST_F(Sheet, LookingChangesNothingAndFieldsWriteAtOnce) {
    person.screenshot("sheet");
    person.showTab("Teas");
    person.showTab("Kettle");
    EXPECT_EQ(person.value("Spout"), "");
    EXPECT_FALSE(person.isEnabled("Save"));
    EXPECT_FALSE(person.isFieldEnabled("Whistle"));

    person.press("Whistle");
    person.type("Whistle", "99999999999999999999999");
    person.type("Manual", "a\u00a0b\nc");
    person.type("Name", "tin");
    person.press("Reset");
    EXPECT_EQ(person.value("Name"), "copper");
    person.showTab("Teas");
    person.press("Add");
    person.select("Teas", {2, 0});
    person.screenshot("sheet_list");
    person.key(Qt::Key_Delete, "Teas");
    person.press("Save");
    EXPECT_FALSE(person.isEnabled("Save"));
    EXPECT_EQ(kettle,
              (Kettle{.whistles = true, .volume = 4294967295, .manual = "a\u00a0b\r\nc", .teas = {"black", "red"}}));
}

TEST_F(Sheet, ANodeThatIsOffLeavesOnlyItsMaster) {
    person.press("Enable");
    EXPECT_TRUE(person.isEnabled("Enable"));
    EXPECT_FALSE(person.isEnabled("Name"));
    person.showTab("Teas");
    EXPECT_FALSE(person.isEnabled("Add"));
}

TEST_F(Sheet, LeavingAChangedNodeAsks) {
    const struct {
        const char *degrees, *answer, *nodeAfter;
        unsigned saved;
    } cases[] = {{"70", "Cancel", "First", 90}, {"70", "Discard", "Second", 90}, {"70", "Save", "Second", 70}};
    for (const auto& c : cases) {
        person.goTo("First");
        person.type("Degrees", c.degrees);
        person.goTo("Second");
        EXPECT_EQ(person.answer("Unsaved changes", c.answer), "Do you want to save before leaving?");
        EXPECT_EQ(person.node(), c.nodeAfter);
        EXPECT_EQ(kettle.degrees, c.saved);
    }
}

TEST_F(Sheet, ARefusedSaveKeepsItOpen) {
    person.type("Degrees", "");
    person.key(Qt::Key_Return);
    person.key(Qt::Key_Escape);
    person.answer("Unsaved changes", "Save");
    person.answer("Refused", "OK");
    EXPECT_EQ(person.title(), "Settings");
    person.press("Close");
    person.answer("Unsaved changes", "Discard");
    EXPECT_EQ(person.title(), "");
    EXPECT_EQ(kettle, Kettle());
}

TEST_F(Sheet, RestartOffersToSaveAndAsksToBeOpenedAgain) {
    person.type("Degrees", "70");
    person.open([&] { opened->restartSheet(); });
    person.answer("Refresh required", "Yes");
    person.await("");
    EXPECT_TRUE(reopens);
    EXPECT_EQ(kettle.degrees, 70u);
}

// --- Lists of nodes ---

using Cups = std::set<std::string>;

class NodeCup : public CTreePropSheetNode {
public:
    NodeCup(CTreePropSheet& sheet, const std::string& name, Cups& cups)
        : CTreePropSheetNode(sheet, name, Icon::user, Type::listItem), cups_(cups) {}

private:
    bool createPages() override {
        name_ = caption();
        addPage("Cup", {text("Name", name_), button("Break", [this] { cups_.erase(caption()), requestReload(); })});
        return isNew() || cups_.contains(name_);
    }
    bool isUnchanged() const override { return name_ == caption(); }
    bool apply() override {
        cups_.erase(caption());
        cups_.insert(name_);
        setCaption(name_);
        return true;
    }
    Cups& cups_;
    std::string name_;
};

class NodeCups : public CTreePropSheetNode {
public:
    NodeCups(CTreePropSheet& sheet, Cups& cups)
        : CTreePropSheetNode(sheet, "Cups", Icon::accounts, Type::listContainer), sheet_(sheet), cups_(cups) {
        populateChildren();
    }

private:
    bool createPages() override {
        addPage("Cups", {button("New", [this] { requestNewChild(); })});
        return true;
    }
    void populateChildren() override {
        for (const std::string& name : cups_) addChild(std::make_unique<NodeCup>(sheet_, name, cups_));
    }
    std::unique_ptr<CTreePropSheetNode> createNewChild() override {
        return std::make_unique<NodeCup>(sheet_, "New cup", cups_);
    }
    CTreePropSheet& sheet_;
    Cups& cups_;
};

TEST(SheetList, ShowsAThousandAtATimeAndFollowsItsItems) {
    Cups cups;
    for (int i = 1000; i < 3500; ++i) cups.insert(std::to_string(i));
    Person person;
    person.open([&] {
        CTreePropSheet sheet(nullptr, "Settings");
        sheet.addRootNode(std::make_unique<NodeCups>(sheet, cups));
        sheet.run();
    });
    const auto beginning = [&] {
        return person.ask([] {
            const QTreeWidgetItem& list = *Person::window().findChild<QTreeWidget*>()->topLevelItem(0);
            QString seen = QString::number(list.childCount()) + ":";
            for (int i = 0; i < 3; ++i) seen += " " + list.child(i)->text(0);
            return seen.toStdString();
        });
    };
    EXPECT_EQ(beginning(), "1002: Next 1000 1001");
    person.goTo("Next");
    EXPECT_EQ(beginning(), "1004: Next Prev 2000");
    EXPECT_EQ(person.node(), "Cups");

    person.goTo("2000");
    person.type("Name", "3000a");
    person.press("Save");
    EXPECT_EQ(person.node(), "3000a");
    EXPECT_EQ(beginning(), "502: Prev 3000a 3001");
    person.press("Break");
    EXPECT_EQ(beginning(), "501: Prev 3001 3002");

    person.press("New");
    EXPECT_EQ(beginning(), "502: New cup Prev 3001");
    person.goTo("3001");
    person.answer("Unsaved changes", "Discard");
    EXPECT_EQ(beginning(), "501: Prev 3001 3002");
    person.ask([&] { cups.erase("3002"); });
    person.goTo("3002");
    EXPECT_EQ(beginning(), "500: Prev 3001 3003");
    EXPECT_EQ(person.node(), "Cups");
}

TEST(SheetPage, ShowsTheFieldThatAnAltKeyReaches) {
    bool first = false, last = false;
    Person person;
    person.open([&] {
        Rows rows(99, note("A"));
        rows.front() = check("First", first);
        rows.push_back(check("Last", last));
        editInDialog(nullptr, "Long", rows);
    });
    person.ask([] {
        for (const char* name : {"First", "Last"}) {
            auto& field = Person::find<QWidget>(name);
            field.setFocus(Qt::ShortcutFocusReason);
            EXPECT_FALSE(field.visibleRegion().isEmpty()) << name;
        }
    });
}

TEST(SheetPage, ScrollsWhereItIsWiderThanTheScreen) {
    Person person;
    person.open([] { editInDialog(nullptr, "Wide", {note("A"), button(QString(500, 'm'), [] {})}); });
    person.ask([] { EXPECT_LT(Person::window().width(), Person::window().screen()->availableSize().width()); });
}

}  // namespace
}  // namespace ovx
