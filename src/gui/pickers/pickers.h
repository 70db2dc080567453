#pragma once
#include <string>
#include <vector>

#include "address/email_address.h"
#include "gui/dialogs.h"

// Small dialogs that ask for one thing. Their public members may be set before `run`, and hold the answer when it was
// true:
//
//     DlgGetDomain picker(this, "Add domain");
//     if (picker.run()) add(picker.domain);
namespace ovx {
class Accounts;

class DlgGetAddress : public CTreeDialog {
public:
    DlgGetAddress(QWidget* owner, const QString& title, bool validate = true);
    std::string address;
};

class DlgGetAddressMultiLine : public CTreeDialog {
public:
    DlgGetAddressMultiLine(QWidget* owner, const QString& title, bool validate = true);
    std::string text;
    std::vector<EmailAddress> addresses;

private:
    bool parseAddressList(bool validate);
};

// A user of the registry: `addresses` has just one.
class DlgGetAddressExisting : public CTreeDialog {
public:
    DlgGetAddressExisting(QWidget* owner, const Accounts& accounts, const QString& title = defaultTitle,
                          const std::string& fixedDomain = {})
        : DlgGetAddressExisting(owner, accounts, title, fixedDomain, true) {}
    std::vector<EmailAddress> addresses;

protected:
    static constexpr const char* defaultTitle = "Add Existing Email Address";
    DlgGetAddressExisting(QWidget* owner, const Accounts& accounts, const QString& title,
                          const std::string& fixedDomain, bool justOne);

private:
    std::string domain_;
    ListCtrlEx* users_ = nullptr;
};
class DlgGetAddressExistingMultiSelect : public DlgGetAddressExisting {
public:
    DlgGetAddressExistingMultiSelect(QWidget* owner, const Accounts& accounts, const QString& title = defaultTitle,
                                     const std::string& fixedDomain = {})
        : DlgGetAddressExisting(owner, accounts, title, fixedDomain, false) {}
};

class DlgGetDomain : public CTreeDialog {
public:
    DlgGetDomain(QWidget* owner, const QString& title);
    std::string domain;
};

class DlgGetStringEdit : public CTreeDialog {
public:
    DlgGetStringEdit(QWidget* owner, const QString& title, const QString& label = "&String");
    std::string value;  // never empty
};

class DlgGetStringList : public CTreeDialog {
public:
    DlgGetStringList(QWidget* owner, const QString& title, const QString& label, const std::vector<std::string>& items);
    unsigned selectedIndex = 0;
};

class DlgGetStringListMultiSelect : public CTreeDialog {
public:
    DlgGetStringListMultiSelect(QWidget* owner, const QString& title, const QString& label,
                                const std::vector<std::string>& items);
    std::vector<std::size_t> selectedIndices;  // ascending

private:
    ListCtrlEx* list_ = nullptr;
};

// For a message box: each on an indented line of its own, ten at most.
std::string listSomeAddresses(const std::vector<std::string>& addresses);
void askForSelection(QWidget* owner);  // "Please make a selection and try again."

}  // namespace ovx
