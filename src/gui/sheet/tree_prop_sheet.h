#pragma once
#include "gui/dialogs.h"
#include "gui/sheet/tree_prop_sheet_node.h"
class QLabel;
class QTabWidget;
class QTreeWidget;
class QTreeWidgetItem;
namespace ovx {

// A tree of nodes on the left, the pages of the selected one on the right, and Save, Close and Help. Nobody leaves a
// changed node without being asked.
class CTreePropSheet : public CTreeDialogBasic {
public:
    using Node = CTreePropSheetNode;
    CTreePropSheet(QWidget* owner, const QString& title);
    ~CTreePropSheet() override;

    void addRootNode(std::unique_ptr<Node> node);  // the first is selected
    Node* currentNode() const { return current_; }
    std::string helpTopic() const override;  // of the node, with the anchor of the page in sight

    bool saveIfNeeded();
    // Closes the sheet for its owner to open a new one: after what changed more than one node can show.
    void restartSheet();
    bool reopenRequested() const { return reopenRequested_; }
    Node::Names currentPath() const;          // the captions from the root to the current node
    void enterPath(const Node::Names& path);  // as far as there are such nodes
    void reject() override;                   // Close

protected:
    void dropNodes();  // for a destructor, while what the nodes borrow is still there

private:
    friend class CTreePropSheetNode;
    friend class CTreePropPage;
    void layOut();
    void post(const form::Action& action);
    void showState();    // Save
    void showCurrent();  // and the item and title of the current node
    void showContextMenu(const QPoint& place);

    void followTree();
    bool selectNode(Node& node);
    void enter(Node& node);
    bool applyCurrent(Node* target = nullptr);
    bool canClose();

    void rebuildWithLinked(Node& list);
    void selectChildByName(Node& list, const std::string& name);
    void insertChildren(Node& node, QTreeWidgetItem* item = nullptr);
    void insertItem(Node& node, QTreeWidgetItem* parent);
    QTreeWidgetItem* itemOf(const Node& node) const;

    Node::Children roots_;
    Node* current_ = nullptr;
    bool isClosing_ = false, reopenRequested_ = false;
    QTreeWidget* tree_;
    QLabel *titleIcon_, *titleText_;
    QTabWidget* tabs_;
    std::vector<QWidget*> buttons_;  // Save first
};

}  // namespace ovx
