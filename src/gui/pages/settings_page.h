#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "gui/sheet/dlg_settings.h"
namespace ovx {
class Accounts;

// A page of the settings sheet. Its constructor sets its rows, on the working copy of its node.
class SettingsPage : public CTreePropPage {
public:
    SettingsPage(SettingsNode& node, const QString& caption, std::string helpAnchor = {})
        : CTreePropPage(node, caption, std::move(helpAnchor)), node(node) {
        longestAlignedLabel = 60;
    }

protected:
    SettingsNode& node;
};

// The dialog in which one entry of a list is added or changed. It edits a copy, and checks nothing: the list does.
class SettingsDialog : public CTreeDialog {
public:
    SettingsDialog(QWidget* owner, SettingsNode& node, std::string_view title, std::string helpTopic = {})
        : CTreeDialog(owner, toQt(title), std::move(helpTopic)), node(node) {}

    // OK hands the entry to `store`. A refusal is shown under `caption`, and the dialog is there again with what was
    // typed. False when it was cancelled.
    bool runUntilStored(std::string_view caption, const std::function<Status()>& store);
    bool runUntilStored(std::string_view caption, const std::function<std::string()>& store);  // empty: it is stored

protected:
    virtual bool isComplete() { return true; }  // asked at OK, before the entry is handed on

    SettingsNode& node;
};

Accounts& accountsOf(const SettingsNode& node);

// The warning, and below it "Are you sure you want to continue?"
bool confirmToContinue(QWidget* owner, std::string_view caption, std::string_view warning);
// Before a test of `what` ("DNS") that connects to the specified `whom` ("remote hosts").
bool confirmRemoteTest(QWidget* owner, std::string_view caption, std::string_view what, std::string_view whom);

form::Row folderRow(QWidget* owner, const QString& label, const form::Text& folder);  // with "Browse"

// What a list shows of these entries, whenever it asks.
template <class Entries, class ItemOf>
std::function<ListItems()> itemsOf(const Entries& entries, ItemOf itemOf) {
    return [&entries, itemOf] {
        ListItems items;
        items.reserve(entries.size());
        for (const auto& entry : entries) items.push_back(itemOf(entry));
        return items;
    };
}

}  // namespace ovx
