#include "gui/pages/address_list.h"

#include <unordered_set>

#include "accounts/accounts.h"
#include "address/notice_addresses.h"
#include "gui/pickers/pickers.h"
#include "records/retrieval/pop3_retr_auto.h"
namespace ovx {
namespace {
using form::ListCommand;
using Addresses = std::vector<EmailAddress>;
using Refused = std::vector<std::string>;

struct AddressList {
    QWidget* owner;
    SettingsNode& node;
    std::function<Refused(const Addresses&)> add;  // all at once: they may be a hundred thousand
    MessageId refusal;
    std::string titleOfOne, titleOfMany, titleOfExisting;

    void addOne(std::string_view address, std::string_view caption) const {
        if (!add({EmailAddress(address)}).empty()) inform(owner, caption, messageText(node.system(), refusal));
    }
    void addMany(const Addresses& addresses) const {
        const Refused refused = add(addresses);
        if (refused.empty()) return;
        warn(owner, titleOfMany,
             messageText(node.system(), refusal) + "\r\n\r\n" + std::to_string(refused.size()) + " of the " +
                 std::to_string(addresses.size()) +
                 " email addresses failed to be added:" + listSomeAddresses(refused));
    }

    void askForOne() const {
        DlgGetAddress picker(owner, toQt(titleOfOne));
        if (picker.run()) addOne(picker.address, titleOfOne);
    }
    void askForMany() const {
        DlgGetAddressMultiLine picker(owner, toQt(titleOfMany));
        if (picker.run()) addMany(picker.addresses);
    }
    void askForExisting() const {
        const Accounts& accounts = accountsOf(node);
        if (accounts.getUserCount() == 0)
            return inform(owner, "No users exist", "There are no existing users to choose from.");
        DlgGetAddressExistingMultiSelect picker(owner, accounts, toQt(titleOfExisting));
        if (picker.run()) addMany(picker.addresses);
    }

    std::vector<ListCommand> addCommands() const {
        return {{"&Add", ListCommand::always, [*this](ListCtrlEx&) { askForOne(); }},
                {"Add &list", ListCommand::always, [*this](ListCtrlEx&) { askForMany(); }},
                {"Add e&xisting", ListCommand::always, [*this](ListCtrlEx&) { askForExisting(); }}};
    }
};

ListItem itemOf(const EmailAddress& address) { return {{address.getAddress()}}; }

template <class List>
Addresses withoutSelected(const List& addresses, const ListCtrlEx& list) {
    const std::vector<std::size_t> selected = list.getSelectedIndices();
    Addresses left;
    for (std::size_t i = 0; i < addresses.size(); ++i)
        if (!std::ranges::binary_search(selected, i)) left.push_back(addresses[i]);
    return left;
}

// One that is there already is no failure.
Refused addNoticeAddresses(NoticeAddresses& list, const Addresses& addresses) {
    std::unordered_set<std::string, HashNoCase, EqualNoCase> present;
    for (const EmailAddress& address : list.items) present.insert(address.getAddress());
    Refused refused;
    for (const EmailAddress& each : addresses) {
        const std::string& address = each.getAddress();
        if (present.contains(address)) continue;
        list.add(address) ? void(present.insert(address)) : refused.push_back(address);
    }
    return refused;
}

Refused addDeliveryAddresses(POP3RetrAuto& retrieval, const Addresses& addresses) {
    Addresses all(retrieval.forAddresses.begin(), retrieval.forAddresses.end());
    Refused refused;
    for (const EmailAddress& address : addresses)
        address.isValid() ? all.push_back(address) : refused.push_back(address.getAddress());
    retrieval.setForAddresses(all);
    return refused;
}

}  // namespace

form::Row noticeAddressList(QWidget* owner, SettingsNode& node, NoticeAddresses& addresses, MessageId refusal,
                            const QString& adminButton) {
    const AddressList editor{.owner = owner,
                             .node = node,
                             .add = std::bind_front(addNoticeAddresses, std::ref(addresses)),
                             .refusal = refusal,
                             .titleOfOne = "Add email address",
                             .titleOfMany = "Add email addresses",
                             .titleOfExisting = "Add email addresses"};
    const auto addAdmin = [editor](ListCtrlEx&) { editor.addOne(NoticeAddresses::admin, "Add admin email"); };
    const auto remove = [&addresses](ListCtrlEx& list) { addresses.items = withoutSelected(addresses.items, list); };
    auto commands = editor.addCommands();
    commands.push_back({adminButton, ListCommand::always, addAdmin, "Add admin &email"});
    commands.push_back({"De&lete", ListCommand::remove, remove, "&Delete"});
    return form::list({}, {}, itemsOf(addresses.items, itemOf), commands);
}

form::Row deliveryAddressList(QWidget* owner, SettingsNode& node, POP3RetrAuto& retrieval) {
    const AddressList editor{.owner = owner,
                             .node = node,
                             .add = std::bind_front(addDeliveryAddresses, std::ref(retrieval)),
                             .refusal = MessageId::invalidEmailAddressFormat,
                             .titleOfOne = "Add delivery email address",
                             .titleOfMany = "Add delivery email addresses",
                             .titleOfExisting = "Add delivery email address"};
    const auto remove = [&retrieval](ListCtrlEx& list) {
        retrieval.setForAddresses(withoutSelected(retrieval.forAddresses, list));
    };
    auto commands = editor.addCommands();
    commands.push_back({"&Delete", ListCommand::remove, remove});
    return form::list({}, {}, itemsOf(retrieval.forAddresses, itemOf), commands);
}

}  // namespace ovx
