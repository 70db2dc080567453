#pragma once
#include <memory>
#include <string>
#include <vector>

#include "core/text/list_paging.h"
#include "gui/form.h"
#include "gui/icons.h"
namespace ovx {
class CTreePropSheet;
class CTreePropSheetNode;

// One tab of a node. While the node is switched off all its rows but the master are grey.
class CTreePropPage : public form::Form {
public:
    CTreePropPage(CTreePropSheetNode& node, QString caption, std::string helpAnchor = {});
    void setRows(const form::Rows& rows);

    const QString caption;
    const std::string helpAnchor;

private:
    CTreePropSheetNode& node_;
};

// One node of the settings tree. It has pages only while it is selected; they edit a working copy, which `apply` hands
// to the engine. A node without settings overrides `createPages` alone.
class CTreePropSheetNode {
public:
    enum class Type { plain, listContainer, listItem, newListItem };
    using Pages = std::vector<std::unique_ptr<CTreePropPage>>;
    using Children = std::vector<std::unique_ptr<CTreePropSheetNode>>;
    using Names = std::vector<std::string>;
    struct MenuCommand {
        QString text;  // none: a line between the others
        QString page;  // its caption: it comes into sight, and the action runs like one of its buttons
        form::Action run;
        bool enabled = true;
    };

    CTreePropSheetNode(CTreePropSheet& sheet, std::string caption, Icon icon, Type type = Type::plain);
    virtual ~CTreePropSheetNode();

    CTreePropSheetNode* parent() const { return parent_; }
    const Children& children() const { return children_; }
    const Pages& pages() const { return pages_; }
    const std::string& caption() const { return caption_; }
    QIcon icon() const { return iconOf(icon_, enabled_); }
    bool isEnabled() const { return enabled_; }  // as it was saved
    bool isDisabled() const { return isLoaded_ && isSettingDisabled(); }
    bool needsSave() const { return !isLoaded_ || isNew() || !isUnchanged(); }
    bool isSelfOrDescendant(const CTreePropSheetNode& node) const;

    virtual std::string helpTopic() const { return {}; }
    virtual std::vector<MenuCommand> buildContextMenu() { return {}; }  // what stands below "Edit"

    // --- Lists: the children of a container are its items, shown a thousand at a time. The requests are for the
    // selected node, and take effect once the running command has returned.
    bool isListItem() const { return type_ == Type::listItem || isNew(); }
    bool isNew() const { return type_ == Type::newListItem; }
    void addLinkedNode(CTreePropSheetNode& other) { linked_.push_back(&other); }  // it is rebuilt with this one
    void requestNewChild();
    void requestSelectChild(const std::string& name);
    // Of a container that has added, cloned, moved or deleted items, or of an item that did so to itself: the list is
    // made anew, and its container is selected.
    void requestReload();

protected:
    // Makes the copies and adds the pages. False when what the node stands for is gone.
    virtual bool createPages() = 0;
    virtual void releasePages() {}  // the pages are destroyed: drop the copies
    virtual bool isUnchanged() const { return true; }
    virtual bool apply() { return true; }                     // false when nothing was applied; it has said why
    virtual bool isSettingDisabled() const { return false; }  // in the working copy

    template <class Page, class... Arguments>
    Page& addPage(Arguments&&... arguments) {
        pages_.push_back(std::make_unique<Page>(std::forward<Arguments>(arguments)...));
        return static_cast<Page&>(*pages_.back());
    }
    CTreePropPage& addPage(const QString& caption, const form::Rows& rows, std::string helpAnchor = {});

    void addChild(std::unique_ptr<CTreePropSheetNode> child);
    void setEnabled(bool enabled) { enabled_ = enabled; }
    void setCaption(std::string caption) { caption_ = std::move(caption); }  // in `apply` it renames a list's item
    virtual void populateChildren() {}                                       // of a container, whenever it is rebuilt
    virtual std::unique_ptr<CTreePropSheetNode> createNewChild() { return nullptr; }

private:
    friend class CTreePropSheet;
    friend class CTreePropPage;
    static constexpr unsigned itemsPerListPage = 1000;
    bool loadPages();
    void unloadPages();
    void repopulate();
    bool ownsObject(const CTreePropSheetNode& node) const;  // rebuilding the list destroys it

    CTreePropSheet& sheet_;
    CTreePropSheetNode* parent_ = nullptr;
    std::string caption_;
    const Icon icon_;
    Type type_;
    bool enabled_ = true, isLoaded_ = false;
    Children children_;
    std::vector<CTreePropSheetNode*> linked_;
    LargeListControl pager_{1, itemsPerListPage, 10};  // counts a container's items
    Pages pages_;
};

}  // namespace ovx
