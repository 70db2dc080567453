#include "gui/pickers/pickers.h"

#include "accounts/accounts.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

bool require(bool holds, QWidget* owner, std::string_view caption, std::string_view otherwise) {
    if (!holds) inform(owner, caption, otherwise);
    return holds;
}
bool requireSelection(bool isThere, QWidget* owner) {
    if (!isThere) askForSelection(owner);
    return isThere;
}

}  // namespace

void askForSelection(QWidget* owner) { inform(owner, "Select item", "Please make a selection and try again."); }

std::string listSomeAddresses(const std::vector<std::string>& addresses) {
    constexpr std::size_t most = 10;
    std::string text;
    for (std::size_t i = 0; i < std::min(addresses.size(), most); ++i) text += "\r\n\t" + addresses[i];
    return addresses.size() > most ? text + "\r\n\t(Further email addresses not shown)" : text;
}

DlgGetAddress::DlgGetAddress(QWidget* owner, const QString& title, bool validate) : CTreeDialog(owner, title) {
    setRows({form::text("&Email address", address)});
    addOkCancel([this, validate] {
        return require(!validate || isValidEmailAddress(address), this, "Enter email address",
                       "Invalid email address specified, please try again.");
    });
}

DlgGetAddressMultiLine::DlgGetAddressMultiLine(QWidget* owner, const QString& title, bool validate)
    : CTreeDialog(owner, title) {
    setRows({form::paragraphs("&Email addresses", text)}, 26, 20);
    addOkCancel([this, validate] { return parseAddressList(validate); });
}
bool DlgGetAddressMultiLine::parseAddressList(bool validate) {
    addresses.clear();
    std::vector<std::string> invalid;
    for (const QString& each : toQt(text).remove('\r').split('\n')) {
        const std::string line(trim(each.toStdString()));
        if (line.empty()) continue;
        if (validate && !isValidEmailAddress(line))
            invalid.push_back(line);
        else
            addresses.emplace_back(line);
    }
    return invalid.empty() ||
           confirm(this, "Invalid email addresses",
                   std::to_string(invalid.size()) + " of the " + std::to_string(invalid.size() + addresses.size()) +
                       " email addresses were not valid:" + listSomeAddresses(invalid) +
                       "\r\n\r\nDo you want to ignore these addresses and continue anyway?");
}

DlgGetAddressExisting::DlgGetAddressExisting(QWidget* owner, const Accounts& accounts, const QString& title,
                                             const std::string& fixedDomain, bool justOne)
    : CTreeDialog(owner, title) {
    const auto domains = fixedDomain.empty() ? accounts.getDomainNames() : std::vector{fixedDomain};
    const auto showDomain = [this, &accounts](const std::string& domain) {
        domain_ = domain;
        users_->clearSelection();
        users_->setItems(listItemsOf(accounts.getUserNames(domain)));
    };
    setRows({form::choice("&Domain", {[this] { return domain_; }, showDomain}, domains).when([fixedDomain] {
                 return fixedDomain.empty();
             }),
             form::list("&User", {.singleSelection = justOne}, users_)},
            26, 26);
    if (!domains.empty()) showDomain(domains.front());
    addOkCancel([this] {
        addresses.clear();
        for (const std::string& user : users_->getSelectedTexts()) addresses.emplace_back(joinAddress(user, domain_));
        return require(!addresses.empty(), this, "Select existing user", "Please select a user.");
    });
}

DlgGetDomain::DlgGetDomain(QWidget* owner, const QString& title) : CTreeDialog(owner, title) {
    setRows({form::text("&Domain", domain)});
    addOkCancel([this] {
        return require(isValidMailDomain(domain), this, "Enter domain", "Invalid domain specified, please try again.");
    });
}

DlgGetStringEdit::DlgGetStringEdit(QWidget* owner, const QString& title, const QString& label)
    : CTreeDialog(owner, title) {
    setRows({form::text(label, value)});
    addOkCancel([this] {
        return require(!value.empty(), this, "Invalid settings", "Empty string specified, please try again.");
    });
}

DlgGetStringList::DlgGetStringList(QWidget* owner, const QString& title, const QString& label,
                                   const std::vector<std::string>& items)
    : CTreeDialog(owner, title) {
    setRows({form::choiceAt(label, selectedIndex, items)});
    addOkCancel([this, count = items.size()] { return requireSelection(selectedIndex < count, this); });
}

DlgGetStringListMultiSelect::DlgGetStringListMultiSelect(QWidget* owner, const QString& title, const QString& label,
                                                         const std::vector<std::string>& items)
    : CTreeDialog(owner, title) {
    setRows({form::list(label, {}, list_)}, 26, 24);
    list_->setItems(listItemsOf(items));
    addOkCancel([this] {
        selectedIndices = list_->getSelectedIndices();
        return requireSelection(!selectedIndices.empty(), this);
    });
}

}  // namespace ovx
