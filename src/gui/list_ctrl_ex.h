#pragma once
#include <QTreeView>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "gui/icons.h"
namespace ovx {

struct ListColumn {
    QString header;
    int percent;
    Qt::Alignment alignment = Qt::AlignLeft;
};
struct ListLook {
    std::vector<ListColumn> columns = {};  // none: one column without a header
    Icon icon = Icon::none;                // before each item; grey where that is not enabled
    bool singleSelection = false;
    bool checkBoxes = false;  // they show and change whether an item is enabled
    int linesPerRow = 1;      // with more, long texts are wrapped
};
struct ListItem {
    std::vector<std::string> cells;
    bool enabled = true;
    std::string name = {};  // what it stands for, where the first cell says something else
    const std::string& getName() const { return name.empty() && !cells.empty() ? cells.front() : name; }
    bool operator==(const ListItem&) const = default;
};
using ListItems = std::vector<ListItem>;
ListItems listItemsOf(const std::vector<std::string>& texts);

// The list of every page and dialog: rows of one height, of which only those in sight cost anything.
class ListCtrlEx : public QTreeView {
public:
    ListCtrlEx(const ListLook& look, QWidget* parent);

    std::function<void()> onDeleteKey = [] {}, onChecked = [] {};

    // The same items again change nothing. Among others he who was selected stays so, wherever he stands by now.
    void setItems(ListItems items);
    void addItems(const ListItems& items);
    const ListItems& items() const;
    const std::string& itemText(std::size_t index) const { return items()[index].cells.front(); }
    void checkAll(bool checked);

    std::optional<std::size_t> focusedSelectedIndex() const;
    std::vector<std::size_t> getSelectedIndices(bool highestFirst = false) const;
    std::vector<std::string> getSelectedTexts() const;
    void selectIndex(std::size_t index);  // beyond the end: the last
    bool selectText(std::string_view text);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

private:
    class Model;
    void keyPressEvent(QKeyEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    QSize sizeForRows(int rows) const;

    Model* model_;
};

}  // namespace ovx
