#include "gui/list_ctrl_ex.h"

#include <QHeaderView>
#include <QKeyEvent>
#include <QStyledItemDelegate>
#include <algorithm>

#include "gui/windows.h"
namespace ovx {
namespace {

constexpr int airInRow = 4;
struct AiryRows : QStyledItemDelegate {
    AiryRows(int lines, QObject* parent) : QStyledItemDelegate(parent), lines(lines) {}
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& at) const override {
        QSize size = QStyledItemDelegate::sizeHint(option, at);
        if (lines > 1) size.setHeight(option.fontMetrics.lineSpacing() * lines + airInRow);
        return size + QSize(0, airInRow);
    }
    const int lines;
};

}  // namespace

ListItems listItemsOf(const std::vector<std::string>& texts) {
    ListItems items;
    items.reserve(texts.size());
    for (const std::string& text : texts) items.push_back({{text}});
    return items;
}

class ListCtrlEx::Model : public QAbstractTableModel {
public:
    Model(const ListLook& look, ListCtrlEx& list) : QAbstractTableModel(&list), look(look), list_(list) {}

    const ListLook look;
    ListItems items;

    void replace(ListItems others) {
        beginResetModel();
        items = std::move(others);
        endResetModel();
    }
    void append(const ListItems& more) {
        beginInsertRows({}, int(items.size()), int(items.size() + more.size()) - 1);
        items.insert(items.end(), more.begin(), more.end());
        endInsertRows();
    }

    int rowCount(const QModelIndex& parent) const override { return parent.isValid() ? 0 : int(items.size()); }
    int columnCount(const QModelIndex&) const override { return columnCount_; }
    Qt::ItemFlags flags(const QModelIndex&) const override { return flags_; }
    QVariant headerData(int column, Qt::Orientation, int role) const override {
        if (std::size_t(column) >= look.columns.size()) return {};
        if (role == Qt::TextAlignmentRole) return alignment(column);
        return role == Qt::DisplayRole ? look.columns[column].header : QVariant();
    }
    QVariant data(const QModelIndex& at, int role) const override {
        const ListItem& item = items[at.row()];
        if (std::size_t(at.column()) >= item.cells.size()) return {};
        const auto text = [&] { return toQt(item.cells[at.column()]).remove('\r').replace('\n', ' '); };
        const bool isFirst = at.column() == 0;
        switch (role) {
            case Qt::DisplayRole: return text();
            case Qt::ToolTipRole:  // for what the column cuts
                if (look.linesPerRow == 1 && list_.sizeHintForIndex(at).width() <= list_.columnWidth(at.column()))
                    return {};
                return QString("<p>" + text().toHtmlEscaped() + "</p>");
            case Qt::TextAlignmentRole: return look.columns.empty() ? QVariant() : alignment(at.column());
            case Qt::DecorationRole: return isFirst && !icon_.isNull() ? (item.enabled ? icon_ : grey_) : QVariant();
            case Qt::CheckStateRole:
                return isFirst && look.checkBoxes ? int(item.enabled ? Qt::Checked : Qt::Unchecked) : QVariant();
            default: return {};
        }
    }
    bool setData(const QModelIndex& at, const QVariant& value, int role) override {
        if (role != Qt::CheckStateRole) return false;
        items[at.row()].enabled = value.toInt() == Qt::Checked;
        dataChanged(at, at);
        list_.onChecked();
        return true;
    }

private:
    QVariant alignment(int column) const { return int(look.columns[column].alignment | Qt::AlignVCenter); }

    ListCtrlEx& list_;
    const QIcon icon_ = iconOf(look.icon), grey_ = iconOf(look.icon, false);
    const int columnCount_ = std::max(1, int(look.columns.size()));
    const Qt::ItemFlags flags_ = Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemNeverHasChildren |
                                 (look.checkBoxes ? Qt::ItemIsUserCheckable : Qt::NoItemFlags);
};

ListCtrlEx::ListCtrlEx(const ListLook& look, QWidget* parent) : QTreeView(parent), model_(new Model(look, *this)) {
    setModel(model_);
    setItemDelegate(new AiryRows(look.linesPerRow, this));
    setWordWrap(look.linesPerRow > 1);
    setAlternatingRowColors(look.linesPerRow > 1);
    setUniformRowHeights(true);
    setRootIsDecorated(false);
    setItemsExpandable(false);
    setAllColumnsShowFocus(true);
    setHeaderHidden(look.columns.empty());
    header()->setSectionsMovable(false);
    setSelectionMode(look.singleSelection ? SingleSelection : ExtendedSelection);
}

void ListCtrlEx::setItems(ListItems items) {
    if (items == model_->items) return;
    const auto selected = focusedSelectedIndex();
    const std::string name = selected ? model_->items[*selected].getName() : "";
    model_->replace(std::move(items));
    if (!selected) return;
    const auto isSame = [&](const ListItem& item) { return item.getName() == name; };
    const ListItems& now = model_->items;
    const auto found = *selected < now.size() && isSame(now[*selected]) ? now.begin() + std::ptrdiff_t(*selected)
                                                                        : std::ranges::find_if(now, isSame);
    if (found != now.end()) selectIndex(std::size_t(found - now.begin()));
}
void ListCtrlEx::addItems(const ListItems& items) {
    if (!items.empty()) model_->append(items);
}
const ListItems& ListCtrlEx::items() const { return model_->items; }
void ListCtrlEx::checkAll(bool checked) {
    for (ListItem& item : model_->items) item.enabled = checked;
    viewport()->update();
    onChecked();
}

std::optional<std::size_t> ListCtrlEx::focusedSelectedIndex() const {
    if (!selectionModel()->isSelected(currentIndex())) return {};
    return currentIndex().row();
}
std::vector<std::size_t> ListCtrlEx::getSelectedIndices(bool highestFirst) const {
    std::vector<std::size_t> indices;
    for (const QItemSelectionRange& range : selectionModel()->selection())
        if (range.left() == 0)
            for (int row = range.top(), last = range.bottom(); row <= last; ++row) indices.push_back(row);
    if (!std::is_sorted(indices.begin(), indices.end())) std::sort(indices.begin(), indices.end());
    if (highestFirst) std::reverse(indices.begin(), indices.end());
    return indices;
}
std::vector<std::string> ListCtrlEx::getSelectedTexts() const {
    std::vector<std::string> texts;
    for (const std::size_t index : getSelectedIndices()) texts.push_back(itemText(index));
    return texts;
}
void ListCtrlEx::selectIndex(std::size_t index) {
    if (items().empty()) return;
    selectionModel()->setCurrentIndex(model_->index(int(std::min(index, items().size() - 1)), 0),
                                      QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
}
bool ListCtrlEx::selectText(std::string_view text) {
    for (std::size_t index = 0; index < items().size(); ++index) {
        if (itemText(index) != text) continue;
        selectIndex(index);
        return true;
    }
    return false;
}

QSize ListCtrlEx::sizeForRows(int rows) const {
    const int line = fontMetrics().height() + airInRow;
    return {line * 10, line * rows + (isHeaderHidden() ? 0 : header()->sizeHint().height()) + 2 * frameWidth()};
}
QSize ListCtrlEx::sizeHint() const { return sizeForRows(5); }
QSize ListCtrlEx::minimumSizeHint() const { return sizeForRows(3); }

void ListCtrlEx::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Delete) return onDeleteKey();
    QTreeView::keyPressEvent(event);
}
void ListCtrlEx::resizeEvent(QResizeEvent* event) {
    QTreeView::resizeEvent(event);
    const auto& columns = model_->look.columns;
    for (std::size_t i = 0; i < columns.size(); ++i)
        setColumnWidth(int(i), viewport()->width() * columns[i].percent / 100);
}

}  // namespace ovx
