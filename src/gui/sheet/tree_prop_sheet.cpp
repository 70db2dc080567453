#include "gui/sheet/tree_prop_sheet.h"

#include <QBoxLayout>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QTabWidget>
#include <QTreeWidget>
#include <algorithm>
#include <utility>

#include "gui/banner.h"
namespace ovx {
namespace {

// Stands for a node, or turns the list page of one.
class TreeItem : public QTreeWidgetItem {
public:
    TreeItem(QTreeWidgetItem* parent, CTreePropSheetNode& node, int step = 0)
        : QTreeWidgetItem(parent), node(node), step(step) {}
    CTreePropSheetNode& node;
    const int step;
};

}  // namespace

CTreePropSheet::CTreePropSheet(QWidget* owner, const QString& title) : CTreeDialogBasic(owner, title) {
    layOut();
    // The tree finishes its click before anything is asked.
    connect(tree_, &QTreeWidget::currentItemChanged, this, [this] { post([this] { followTree(); }); });
    connect(tree_, &QTreeWidget::itemCollapsed, this, [this](QTreeWidgetItem* item) {
        if (static_cast<TreeItem*>(item)->node.isSelfOrDescendant(*current_)) tree_->setCurrentItem(item);
    });
    connect(tree_, &QWidget::customContextMenuRequested, this,
            [this](const QPoint& place) { post([this, place] { showContextMenu(place); }); });
}
CTreePropSheet::~CTreePropSheet() { dropNodes(); }

void CTreePropSheet::dropNodes() {
    tree_->disconnect(this);
    if (current_) std::exchange(current_, nullptr)->unloadPages();
    tree_->clear();
    roots_.clear();
}

void CTreePropSheet::layOut() {
    const int line = fontMetrics().height();
    tree_ = new QTreeWidget(this);
    tree_->setAccessibleName(windowTitle());
    tree_->setHeaderHidden(true);
    tree_->setUniformRowHeights(true);
    tree_->setIconSize(QSize(20, 20));
    tree_->setFixedWidth(line * 14);
    tree_->setContextMenuPolicy(Qt::CustomContextMenu);

    titleIcon_ = new QLabel(this);
    titleText_ = new QLabel(this);
    titleText_->setTextFormat(Qt::PlainText);
    titleText_->setFont(headingFont(*this));
    auto* title = new QHBoxLayout;
    title->setSpacing(line * 2 / 3);
    title->addWidget(titleIcon_);
    title->addWidget(titleText_, 1);

    tabs_ = new QTabWidget(this);

    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    const auto addButton = [&](const QString& text, Icon icon, const form::Action& action) {
        auto* button = new QPushButton(iconOf(icon), " " + text, this);
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, action);
        buttons->addWidget(button);
        buttons_.push_back(button);
    };
    addButton("Save", Icon::save, [this] { applyCurrent(); });
    addButton("Close", Icon::close, [this] { reject(); });
    addButton("Help", Icon::help, [this] { showHelp(); });

    auto* layout = new QGridLayout(this);
    layout->setSpacing(line * 2 / 3);
    layout->addWidget(tree_, 0, 0, 2, 1);
    layout->addLayout(title, 0, 1);
    layout->addWidget(tabs_, 1, 1);
    layout->addLayout(buttons, 2, 0, 1, 2);
    layout->setRowStretch(1, 1);
    resizeInLines(*this, 74, 46);
}

void CTreePropSheet::addRootNode(std::unique_ptr<Node> node) {
    Node& root = *roots_.emplace_back(std::move(node));
    insertItem(root, tree_->invisibleRootItem());
    itemOf(root)->setExpanded(true);
    if (!current_) enter(root);
}

void CTreePropSheet::post(const form::Action& action) { runBetweenCommands(this, action); }

void CTreePropSheet::showState() {
    if (current_) buttons_.front()->setEnabled(current_->needsSave());
}

void CTreePropSheet::showCurrent() {
    const QSignalBlocker quiet(tree_);
    if (QTreeWidgetItem* item = itemOf(*current_)) {
        item->setText(0, toQt(current_->caption()));
        item->setIcon(0, current_->icon());
        tree_->setCurrentItem(item);
        tree_->scrollToItem(item);  // which opens what lies above it
    }
    titleIcon_->setPixmap(current_->icon().pixmap(32));
    titleText_->setText(toQt(current_->caption()));
    showState();
}

std::string CTreePropSheet::helpTopic() const {
    if (!current_ || tabs_->currentIndex() < 0) return {};
    const std::string& anchor = current_->pages()[tabs_->currentIndex()]->helpAnchor;
    return current_->helpTopic() + (anchor.empty() ? "" : "#" + anchor);
}

void CTreePropSheet::showContextMenu(const QPoint& place) {
    if (!tree_->itemAt(place) || tree_->itemAt(place) != itemOf(*current_)) return;
    auto* menu = new QMenu(this);  // it waits in no loop of its own: a command may leave the node
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction("&Edit");  // the click has done that
    menu->addSeparator();
    for (const Node::MenuCommand& command : current_->buildContextMenu()) {
        const auto run = [this, command] {
            for (int i = 0; i < tabs_->count(); ++i)
                if (current_->pages()[i]->caption == command.page) tabs_->setCurrentIndex(i);
            current_->pages()[tabs_->currentIndex()]->perform(command.run);
        };
        QAction* entry = menu->addAction(command.text, run);
        entry->setEnabled(command.enabled);
        entry->setSeparator(command.text.isEmpty());
    }
    menu->popup(tree_->viewport()->mapToGlobal(place));
}

// --- From node to node ---

void CTreePropSheet::followTree() {
    const auto* item = static_cast<TreeItem*>(tree_->currentItem());
    if (!item) return;
    Node& node = item->node;
    const int step = item->step;
    if (selectNode(node) && step != 0) {
        node.pager_.setPage(node.pager_.getPage() + step);
        insertChildren(node);
    }
    showCurrent();
}

// True when it is the current one now.
bool CTreePropSheet::selectNode(Node& node) {
    if (&node == current_) return true;
    const BoxAnswer answer = current_->needsSave() ? askSaveChanges(this) : BoxAnswer::no;
    if (answer == BoxAnswer::yes) applyCurrent(&node);
    if (answer == BoxAnswer::no) enter(node);
    return &node == current_;
}

// What was not saved is gone, and so is a new item.
void CTreePropSheet::enter(Node& node) {
    if (&node == current_) return;
    if (!node.loadPages()) {
        if (!node.isListItem()) return;
        Node& list = *node.parent();
        enter(list);
        return rebuildWithLinked(list);
    }
    Node* left = std::exchange(current_, &node);
    if (left) left->unloadPages();
    while (tabs_->count() > 0) delete tabs_->widget(tabs_->count() - 1);
    for (const auto& page : node.pages()) {
        page->applyRules();
        tabs_->addTab(form::scrolling(page.get(), tabs_), page->caption);
    }
    putLastInTabOrder(buttons_);
    if (left && left->isNew()) {
        Node& list = *left->parent();
        const auto dropped = std::move(list.children_.back());
        list.children_.pop_back();
        insertChildren(list);
    }
    if (node.isNew()) insertChildren(*node.parent());
    showCurrent();
}

// Then goes on to the target. An item that got a new name makes its list anew, and is selected there again unless the
// target lies elsewhere.
bool CTreePropSheet::applyCurrent(Node* target) {
    Node& node = *current_;
    const std::string formerName = node.caption();
    if (!node.apply()) return false;
    if (node.isListItem() && (node.isNew() || node.caption() != formerName)) {
        Node& list = *node.parent();
        const std::string name = node.caption();
        const bool staysInList = !target || list.ownsObject(*target);
        enter(list);
        rebuildWithLinked(list);
        staysInList ? selectChildByName(list, name) : enter(*target);
    } else if (target) {
        showCurrent();
        enter(*target);
    } else {
        for (const auto& page : node.pages()) page->refresh();
        showCurrent();
    }
    return true;
}

bool CTreePropSheet::saveIfNeeded() { return !current_ || !current_->needsSave() || applyCurrent(); }

bool CTreePropSheet::canClose() {
    const BoxAnswer answer = current_ && current_->needsSave() ? askSaveChanges(this) : BoxAnswer::no;
    return answer == BoxAnswer::no || (answer == BoxAnswer::yes && applyCurrent());
}
void CTreePropSheet::reject() {
    isClosing_ = true;
    const bool closes = reopenRequested_ || canClose();
    isClosing_ = false;
    if (closes) CTreeDialogBasic::reject();
}

CTreePropSheetNode::Names CTreePropSheet::currentPath() const {
    Node::Names path;
    for (const Node* node = current_; node; node = node->parent()) path.insert(path.begin(), node->caption());
    return path;
}
void CTreePropSheet::enterPath(const Node::Names& path) {
    const Node::Children* level = &roots_;
    Node* found = nullptr;
    for (const std::string& caption : path) {
        const auto next = std::ranges::find(*level, caption, [](const auto& node) { return node->caption(); });
        if (next == level->end()) break;
        found = next->get();
        level = &found->children();
    }
    if (found) enter(*found);
}
void CTreePropSheet::restartSheet() {
    if (current_->needsSave() &&
        confirm(this, "Refresh required",
                "The settings dialog needs to refresh. Do you want to save your changes before continuing?"))
        while (!applyCurrent() && confirm(this, "Error", "Unable to save changes, try again?")) continue;
    if (isClosing_) return;
    post([this] {
        reopenRequested_ = true;
        reject();
    });
}

// --- The tree's items ---

void CTreePropSheet::rebuildWithLinked(Node& list) {
    std::vector<Node*> lists = list.linked_;
    lists.insert(lists.begin(), &list);
    for (Node* each : lists) {
        each->repopulate();
        insertChildren(*each);
    }
    for (const auto& page : current_->pages()) page->refresh();
    showCurrent();
}

// A name that is not there may have come since the list was made.
void CTreePropSheet::selectChildByName(Node& list, const std::string& name) {
    const auto find = [&] {
        return std::find_if(list.children_.begin(), list.children_.end(),
                            [&](const auto& child) { return child->caption() == name; });
    };
    if (find() == list.children_.end()) rebuildWithLinked(list);
    const auto found = find();
    if (found == list.children_.end()) return;
    list.pager_.setPageOfItem(unsigned(found - list.children_.begin()));
    insertChildren(list);
    selectNode(**found);
    showCurrent();
}

void CTreePropSheet::insertItem(Node& node, QTreeWidgetItem* parent) {
    auto* item = new TreeItem(parent, node);
    item->setText(0, toQt(node.caption()));
    item->setIcon(0, node.icon());
    item->setSizeHint(0, QSize(0, std::max(20, fontMetrics().height()) + 6));
    if (!node.children().empty()) insertChildren(node, item);
}

void CTreePropSheet::insertChildren(Node& node, QTreeWidgetItem* item) {
    if (!item) item = itemOf(node);
    const QSignalBlocker quiet(tree_);
    qDeleteAll(item->takeChildren());
    const Node::Children& children = node.children();
    if (node.type_ != Node::Type::listContainer) {
        for (const auto& child : children) insertItem(*child, item);
        return;
    }
    const LargeListControl& pager = node.pager_;
    const auto addTurner = [&](const QString& text, Icon icon, int step) {
        auto* turner = new TreeItem(item, node, step);
        turner->setText(0, text);
        turner->setIcon(0, iconOf(icon));
    };
    const auto addTurners = [&] {
        if (pager.getPage() < pager.getPageCount()) addTurner("Next", Icon::next, +1);
        if (!pager.isFirstPage()) addTurner("Prev", Icon::previous, -1);
    };
    if (!children.empty() && children.back()->isNew()) insertItem(*children.back(), item);
    addTurners();
    for (unsigned i = pager.getPageStart(); i < pager.getPageEnd(); ++i) insertItem(*children[i], item);
    addTurners();
}

QTreeWidgetItem* CTreePropSheet::itemOf(const Node& node) const {
    QTreeWidgetItem* parent = node.parent() ? itemOf(*node.parent()) : tree_->invisibleRootItem();
    for (int i = 0; parent && i < parent->childCount(); ++i)
        if (&static_cast<TreeItem*>(parent->child(i))->node == &node) return parent->child(i);
    return nullptr;
}

}  // namespace ovx
