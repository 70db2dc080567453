#include "webmail/compose/recipient_texts.h"

#include <unordered_map>
#include <unordered_set>
namespace ovx {
namespace {

constexpr std::size_t longestToken = 255;

class Recipients {
public:
    explicit Recipients(const AddressBook& book) : book_(book) {
        for (const AddressBookEntry& contact : book.entries())
            contacts_.emplace(contact.getEmailAddress().getAddress(), &contact);
    }

    void addToken(const std::string& token, char separator) {
        if (token.empty() || token.size() > longestToken) return;
        const std::string before = std::exchange(fragment_, {});
        if ((!before.empty() && addName(trimRight(before + token))) || addName(trim(token))) return;
        if (const EmailAddress address(trim(token)); address.isValid())
            add(address);
        else
            fragment_ = trimLeft(token + separator);  // a name may hold one: "Smith, John"
    }

    std::vector<EmailAddress> all;

private:
    bool addName(std::string_view name) {
        std::vector<EmailAddress> addresses;
        if (!book_.expandName(name, addresses)) return false;
        for (const EmailAddress& address : addresses) add(address);
        return true;
    }

    void add(EmailAddress address) {
        if (!address.isValid() || !known_.insert(address.getAddress()).second) return;
        const auto contact = contacts_.find(address.getAddress());
        if (contact != contacts_.end() && !contact->second->getFullName().empty())
            address.setPersonalName(contact->second->getFullName());
        all.push_back(std::move(address));
    }

    const AddressBook& book_;
    std::unordered_map<std::string, const AddressBookEntry*, HashNoCase, EqualNoCase> contacts_;  // by address
    std::unordered_set<std::string, HashNoCase, EqualNoCase> known_;
    std::string fragment_;  // the last token, when it meant nobody
};

}  // namespace

std::vector<EmailAddress> splitRecipients(std::string_view text, const AddressBook& book) {
    Recipients recipients(book);
    std::string token, quoted;  // the latter is a name, unless an address begins with it
    bool inQuotes = false;
    for (const char c : text) {
        if (c == '"') {
            inQuotes = !inQuotes;
            if (inQuotes) quoted.clear();
        } else if (inQuotes) {
            if (quoted.size() <= longestToken) quoted += c;
        } else if (c == ',' || c == ';' || c == '<' || c == '>') {
            recipients.addToken(std::exchange(token, {}), c);
            quoted.clear();
        } else if (token.size() <= longestToken) {
            if (c == '@' && !quoted.empty() && trim(token).empty()) token = '"' + quoted + '"';
            token += c;
        }
    }
    recipients.addToken(token, ';');
    return std::move(recipients.all);
}

}  // namespace ovx
