#pragma once
#include <string>
#include <type_traits>
#include <vector>

#include "gui/pages/settings_page.h"
namespace ovx {

struct EntryCaptions {
    std::string_view newEntry, add, edit;         // the title of the dialog, and those of its refusals
    std::string_view remove = {}, question = {};  // none: it deletes without asking
};

// The editor of `DomainEntries`. A `Dialog` is made of its owner, the node, its title and the entry.
template <class Dialog, class Entries>
struct DomainEntryList {
    using Entry = std::remove_cvref_t<decltype(std::declval<Entries>()[0])>;

    QWidget* owner;
    SettingsNode& node;
    Entries& entries;
    EntryCaptions captions;

    void add() const {
        Entry entry;
        Dialog(owner, node, captions.newEntry, entry).runUntilStored(captions.add, [&] { return entries.add(entry); });
    }
    void edit(ListCtrlEx& list) const {
        const std::size_t index = *list.focusedSelectedIndex();
        Entry entry = entries[index];
        const std::string oldDomain = entry.domain;
        Dialog(owner, node, list.itemText(index), entry).runUntilStored(captions.edit, [&] {
            return entries.update(oldDomain, entry);
        });
    }
    void remove(ListCtrlEx& list) const {
        if (!captions.question.empty() && !confirm(owner, captions.remove, captions.question)) return;
        for (const std::size_t index : list.getSelectedIndices(true))
            entries.remove(std::string(entries[index].domain));
    }

    std::vector<form::ListCommand> commands() const {
        using Command = form::ListCommand;
        return {{"&Add", Command::always, [*this](ListCtrlEx&) { add(); }},
                {"&Edit", Command::open, [*this](ListCtrlEx& list) { edit(list); }},
                {"&Delete", Command::remove, [*this](ListCtrlEx& list) { remove(list); }}};
    }
};

}  // namespace ovx
