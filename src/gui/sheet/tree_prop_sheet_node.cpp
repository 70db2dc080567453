#include "gui/sheet/tree_prop_sheet_node.h"

#include "gui/sheet/tree_prop_sheet.h"
namespace ovx {

CTreePropPage::CTreePropPage(CTreePropSheetNode& node, QString caption, std::string helpAnchor)
    : caption(std::move(caption)), helpAnchor(std::move(helpAnchor)), node_(node) {
    onChange = [this] { node_.sheet_.showState(); };
}
void CTreePropPage::setRows(const form::Rows& rows) {
    Form::setRows(rows, [this] { return !node_.isDisabled(); });
}

CTreePropSheetNode::CTreePropSheetNode(CTreePropSheet& sheet, std::string caption, Icon icon, Type type)
    : sheet_(sheet), caption_(std::move(caption)), icon_(icon), type_(type) {}
CTreePropSheetNode::~CTreePropSheetNode() = default;

bool CTreePropSheetNode::isSelfOrDescendant(const CTreePropSheetNode& node) const {
    for (const CTreePropSheetNode* above = &node; above; above = above->parent_)
        if (above == this) return true;
    return false;
}

CTreePropPage& CTreePropSheetNode::addPage(const QString& caption, const form::Rows& rows, std::string helpAnchor) {
    CTreePropPage& page = addPage<CTreePropPage>(*this, caption, std::move(helpAnchor));
    page.setRows(rows);
    return page;
}
bool CTreePropSheetNode::loadPages() {
    isLoaded_ = createPages();
    if (!isLoaded_) unloadPages();
    return isLoaded_;
}
void CTreePropSheetNode::unloadPages() {
    isLoaded_ = false;
    pages_.clear();
    releasePages();
}

void CTreePropSheetNode::addChild(std::unique_ptr<CTreePropSheetNode> child) {
    child->parent_ = this;
    children_.push_back(std::move(child));
    if (type_ == Type::listContainer) pager_.setItemCount(unsigned(children_.size()));
}

// --- Lists ---

void CTreePropSheetNode::repopulate() {
    children_.clear();
    pager_.setItemCount(0);
    populateChildren();
    pager_.setPage(pager_.getPage());
}
bool CTreePropSheetNode::ownsObject(const CTreePropSheetNode& node) const {
    const auto holds = [&](const CTreePropSheetNode* list) { return list != &node && list->isSelfOrDescendant(node); };
    return holds(this) || std::any_of(linked_.begin(), linked_.end(), holds);
}

void CTreePropSheetNode::requestNewChild() {
    if (!isLoaded_) return;
    sheet_.post([this] {
        auto child = createNewChild();
        if (!child) return;
        child->parent_ = this;
        child->type_ = Type::newListItem;
        CTreePropSheetNode& added = *children_.emplace_back(std::move(child));  // it is shown first
        if (!sheet_.selectNode(added)) children_.pop_back();
    });
}
void CTreePropSheetNode::requestSelectChild(const std::string& name) {
    if (isLoaded_) sheet_.post([this, name] { sheet_.selectChildByName(*this, name); });
}
void CTreePropSheetNode::requestReload() {
    if (!isLoaded_) return;
    sheet_.post([&sheet = sheet_, &list = isListItem() ? *parent_ : *this] {
        sheet.enter(list);
        sheet.rebuildWithLinked(list);
    });
}

}  // namespace ovx
