#pragma once
#include <QWidget>
#include <algorithm>
#include <concepts>
#include <cstdint>
#include <functional>
#include <limits>
#include <map>
#include <string>
#include <type_traits>
#include <vector>

#include "core/text/extension_list.h"
#include "gui/list_ctrl_ex.h"
#include "gui/windows.h"
class QButtonGroup;
class QDate;
class QFormLayout;

// A form is one table. Each row says what is shown, which setting it edits and when it can be used; the layout follows
// from the nesting. The settings are a working copy that outlives the form. Every widget is owned by its Qt parent.
//
//     check("&Use SSL", s.useSsl).under({
//         check("Try impli&cit SSL port", s.useImplicitSsl).beside({number({}, s.implicitSslPort)}),
//         text("&Folder", s.folder).beside({button("&Browse", [&] { browseForFolder(this, s.folder); })}),
//     }),
namespace ovx::form {
class Form;
struct Row;
using Rows = std::vector<Row>;
using Rule = std::function<bool()>;
using Action = std::function<void()>;
using Shown = std::function<std::string()>;

struct Row {
    QString label;  // left of the field; check boxes, radio buttons, buttons and groups carry their own
    std::function<QWidget*(Form&)> make;
    bool isWide = false;  // its label stands above it

    Row when(Rule usable) const;
    // Rows that stand indented below it, and fields on its line. Those of a check box or radio button can be used while
    // it is on.
    Row under(Rows rows) const;
    Row beside(Rows fields) const;
    Row master() const;             // stays usable while its whole form is switched off
    Row titled(Shown text) const;   // of any button: its text follows the settings
    Row named(QString name) const;  // for screen readers, where no label or check box tells it
    Row monospaced() const;         // of shown lines: a key, a certificate, whose line breaks must not seem to matter
    Row fitted() const;             // of a drop-down list: as wide as its longest offer
    Row alike(std::vector<QWidget*>& others) const;  // of a button: as wide as the widest of them

    Rule rule = {};
    Rows below = {}, besides = {};
    Shown title = {};
    QString name = {};
    bool isMaster = false;
};

// A setting is written when somebody changes its field and at no other time, so looking at a page alters nothing.
class Form : public QWidget {
public:
    explicit Form(QWidget* parent = nullptr) : QWidget(parent) {}
    // Once. While `usable` is false all rows but the master are grey.
    void setRows(const Rows& rows, const Rule& usable = {});

    Action onChange = [] {};  // after a field was changed, and after every button and command

    // Shows the settings anew. A form does so by itself when it comes into sight and after its buttons and commands; a
    // setting that changes what other fields stand for asks for it.
    void refresh();
    void applyRules();                   // only what is grey, and the rows that are never edited
    void perform(const Action& action);  // as if it were one of its buttons

    // --- For the kinds of row ---
    // `changed` is a signal that every change sends, not only a click or a key: screen readers use neither.
    template <class Widget>
    Widget* bind(Widget* widget, auto changed, Action show, Action store) {
        onRefresh(std::move(show));
        connect(widget, changed, this, storing(std::move(store)));
        return widget;
    }
    void onRefresh(Action show) { shows_.push_back(std::move(show)); }
    void onEveryChange(Action follow) { follows_.push_back(std::move(follow)); }
    QButtonGroup& buttonsOf(const void* setting);
    // A field without a label has the `name`.
    QWidget* layOut(const Rows& rows, QWidget* box, const QString& name = {});
    QWidget* layOutColumn(const Rows& rows);  // its labels are aligned among themselves
    QWidget* layOutAcross(const Rows& rows, const QString& name = {});

protected:
    void showEvent(QShowEvent* event) override;
    int longestAlignedLabel = 42;  // in letters

private:
    Action storing(Action store);
    QWidget* makeField(const Row& row, const QString& name);
    void addRow(QFormLayout& layout, const Row& row, const QString& name);
    void enableWhen(QWidget* widget, const Rule& usable);
    void alignLabels(const QWidget& box);

    std::vector<Action> shows_, follows_;
    std::map<const void*, QButtonGroup*> buttonGroups_;  // radio buttons belong together by their setting
    bool isRefreshing_ = false;
};

// As large as its content wants, and scrolls when it gets less.
QWidget* scrolling(QWidget* content, QWidget* parent);

// --- What a field edits: a setting of any such kind, or a pair of functions ---

struct Text {
    Shown get;
    std::function<void(const std::string&)> set;

    Text(Shown getter, std::function<void(const std::string&)> setter) : get(getter), set(setter) {}
    Text(std::string& s) : Text([&s] { return s; }, [&s](const std::string& text) { s = text; }) {}
    template <class S>  // a cut text, a folder
    requires requires(S& s) { s.str(); }
    Text(S& s) : Text([&s] { return s.str(); }, [&s](const std::string& text) { s = S(text); }) {}
    template <class S>  // a password, a text of many lines
    requires requires(S& s) { s.text; }
    Text(S& s) : Text(s.text) {}
    template <class S>
    requires requires(S& s) { s.getAddress(); }
    Text(S& s) : Text([&s] { return s.getAddress(); }, [&s](const std::string& text) { s = S(text); }) {}
};

struct Number {
    std::function<std::int64_t()> get;
    std::function<void(std::int64_t)> set;

    Number(std::function<std::int64_t()> getter, std::function<void(std::int64_t)> setter) : get(getter), set(setter) {}
    template <class S>
    requires std::same_as<S, int> || std::same_as<S, unsigned> Number(S& s)
        : Number([&s] { return s; },
                 [&s](std::int64_t n) { s = S(std::min<std::int64_t>(n, std::numeric_limits<S>::max())); }) {}
};

// What a drop-down list offers; a function is asked again at every refresh.
struct Offers {
    std::function<std::vector<std::string>()> get;

    Offers(std::vector<std::string> texts) : get([texts] { return texts; }) {}
    Offers(std::initializer_list<const char*> texts) : Offers(std::vector<std::string>(texts.begin(), texts.end())) {}
    template <std::invocable Function>
    Offers(Function function) : get(function) {}
};

// --- The kinds of row ---

Row group(const QString& title, const Rows& rows);
Row section(const Rows& rows);  // rows that share a rule, without a frame
Row columns(const Rows& left, const Rows& right);
Row across(const QString& label, const Rows& fields);  // on one line: buttons, radio buttons

Row note(const QString& text);  // wrapped
Row hint(const QString& text);  // and quieter

Row check(const QString& text, bool& setting);
Row radio(const QString& text, const void* setting, Rule isChosen, Action choose);
template <class Value>
Row radio(const QString& text, Value& setting, std::type_identity_t<Value> meaning) {
    return radio(
        text, &setting, [=, &setting] { return setting == meaning; }, [=, &setting] { setting = meaning; });
}
Row button(const QString& text, Action action);

Row text(const QString& label, Text setting);
Row password(const QString& label, Text setting);
// Digits only. An empty field is 0, and whether that will do is for the record to say when it is saved. A number that
// is too large is the largest.
Row number(const QString& label, Number setting);
Row date(const QString& label, QDate& setting);
Row lines(const QString& label, ExtensionList& setting);  // one entry a line, or between commas: none holds one
Row paragraphs(const QString& label, Text setting);       // grows with the window; an edited text has CR LF
// A setting that is not among the offers, letter case aside, shows as no selection and stays until another is picked.
Row choice(const QString& label, Text setting, Offers offers);
Row choiceAt(const QString& label, Number position, Offers offers);  // by its place among them

// Never edited; they follow every change, and can be selected and copied.
Row shown(const QString& label, Shown text);
enum class Height { grows, fixed };
Row shownLines(const QString& label, Shown text, Height height = Height::grows);
Row status(Shown text);  // a wrapped label
Row progress(std::function<int()> percent);

// A list's commands are its buttons and its context menu.
struct ListCommand {
    enum Kind {
        always,       // "Add"
        onSelection,  // grey in the menu, and does nothing, while no item is selected; so are the next two
        open,         // also the double click. It can rely on `focusedSelectedIndex`
        remove,       // also the Delete key
        onAll,        // as `always`; in the menu it stands with `onSelection`, below the others
    };
    QString text;
    Kind kind;
    std::function<void(ListCtrlEx&)> run;
    QString menuText = {};  // where it differs
};
// `items` is asked at every refresh, never at a keystroke.
Row list(const QString& label, const ListLook& look, std::function<ListItems()> items,
         const std::vector<ListCommand>& commands = {});
// One that its dialog fills and asks itself, through `made`.
Row list(const QString& label, const ListLook& look, ListCtrlEx*& made, const std::vector<ListCommand>& commands = {});

}  // namespace ovx::form
