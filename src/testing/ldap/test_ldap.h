/*
 * Encodes LDAP requests as BER bytes and plays them to an LDAPSession without a network. The
 * helpers in ldap_request are nested from the inside out, and message() puts the outer envelope
 * around the operation. TestDirectory compiles cards into a database file and serves as the
 * session's connection: what the session sends gathers in `sent`, and its close() sets the flag
 * that isEnding() reports. connect() resets both, so read `sent` before the next connect().
 */
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/catalogue/message_store.h"
#include "ldap/directory/ldap_compiler.h"
#include "ldap/protocol/ldap_session.h"
#include "testing/test_folder.h"
namespace ovx {

// For tests: requests as a client encodes them.
namespace ldap_request {

// The content goes in as finished bytes, so inner elements must be encoded before the outer one.
inline std::string element(int identifier, std::string_view content = {}) {
    BerWriter out;
    out.add(BerWriter::Identifier(identifier), content);
    return std::string(out.bytes());
}
inline std::string text(std::string_view content) { return element(4, content); }
// Has room for a single content byte, so values go from 0 to 127: in BER a set top bit makes an
// integer negative. The identifier is 2 for an integer, 10 for an enumeration and 1 for a boolean.
inline std::string number(int value, int identifier = 2) { return element(identifier, std::string(1, char(value))); }
// Each request bears the message ID 7, so replies to several requests can't be told apart by their
// ID.
inline std::string message(const std::string& operation) { return element(0x30, number(7) + operation); }

// A simple bind of protocol version 3. With both arguments empty it is an anonymous one.
inline std::string bind(std::string_view name, std::string_view password = {}) {
    return message(element(0x60, number(3) + text(name) + element(0x80, password)));
}

inline std::string has(std::string_view attribute) { return element(0x87, attribute); }
// A substring filter whose one part may stand anywhere in the value, not just at its start or end.
inline std::string holds(std::string_view attribute, std::string_view part) {
    return element(0xA4, text(attribute) + element(0x30, element(0x81, part)));
}
struct Search {
    std::string filter = has("objectClass");
    std::vector<std::string> attributes = {"uid"};
    std::string base = {};
    // Scope 2 is the whole subtree below the base, and a size limit of 0 means none.
    int scope = 2, sizeLimit = 0;
    bool typesOnly = false;
};
inline std::string search(const Search& s) {
    std::string names;
    for (const std::string& name : s.attributes) names += text(name);
    // LDAP knows these fields by their order: base, scope, alias handling, size limit, time limit,
    // types only, filter, attributes.
    return message(element(0x63, text(s.base) + number(s.scope, 10) + number(0, 10) + number(s.sizeLimit) + number(0) +
                                     number(s.typesOnly, 1) + s.filter + element(0x30, names)));
}

}  // namespace ldap_request

inline AddressBookEntry testCard(std::string_view user, std::string_view name, std::string_view surname = {}) {
    AddressBookEntry card;
    card.userId = user;
    card.domainComponent = "example.org";
    card.commonName = name;
    card.surname = surname;
    return card;
}

// For tests: a server without a socket. Its databases "Staff" and, with the password "sécret", "Board" share one file.
class TestDirectory : public LDAPConnection {
public:
    explicit TestDirectory(const std::vector<AddressBookEntry>& cards) {
        settings.setDatabasesPath(folder.path());
        // The order matters: path() reads the second entry, so "Staff" must stay there and the
        // list must be filled before path() is called.
        settings.databases = {settings.makeNewDatabase("Board"), settings.makeNewDatabase("Staff")};
        settings.databases[0].usePass = true;
        settings.databases[0].pass.text = "sécret";
        settings.databases[0].filePath = path();
        LDAPCompiler compiler;
        for (const AddressBookEntry& card : cards) (void)compiler.addEntry(card);
        (void)compiler.finish(path());
    }
    virtual ~TestDirectory() = default;
    std::string path() const { return settings.databases[1].filePath; }
    // Clears `closed` as well, since a session after a closed one would otherwise find its
    // connection ending at once. The session is given this object, which has to outlive it.
    LDAPSession connect() {
        sent.clear();
        closed = false;
        return LDAPSession(*this, Logging(log, texts));
    }

    // Declared first and so destroyed last: the settings hold paths inside it.
    TestFolder folder;
    LDAPSettings settings;
    LogFile log;
    MessageStore texts;
    std::string sent;
    bool closed = false;
    unsigned punished = 0;

private:
    std::shared_ptr<const LDAPSettings> ldapSettings() const override {
        // A fresh copy for each call: a test may change `settings`, and the next call shows it
        // while copies handed out before stay as they were.
        return std::make_shared<LDAPSettings>(settings);
    }
    bool send(std::string_view bytes) override {
        sent += bytes;
        return true;
    }
    bool isRightPassword(const LDAPDatabaseSettings& database, std::string_view given) override {
        // Counts wrong passwords only, so a test can tell how many attempts failed.
        if (given != database.pass.text) ++punished;
        return given == database.pass.text;
    }
    bool isEnding() const override { return closed; }
    void close() override { closed = true; }
};

}  // namespace ovx
