// What a mail program waits for when it looks somebody up among 100,000, and what compiling them costs.
#include <array>
#include <cstdlib>
#include <iostream>
#include <thread>

#include "ldap/ldap.h"
#include "seconds_for.h"
#include "testing/accounts/test_service.h"
#include "testing/ldap/test_ldap.h"
#include "testing/net/connected_pair.h"
using namespace ovx;
using namespace ldap_request;

namespace {

std::vector<AddressBookEntry> makeCards(unsigned count) {
    std::vector<AddressBookEntry> cards;
    for (unsigned i = 0; i < count; ++i) {
        // 7919 has no common factor with 10,000 or 100,000, so each number below count comes up
        // once, but out of order: 0, 7919, then 15,838 % 10,000 = 5838. One card in 10,000 is a
        // Smith, which makes ten among 100,000.
        const std::string number = std::to_string(i * 7919 % count), surname = i % 10000 == 0 ? "Smith" : "Miller";
        AddressBookEntry& card = cards.emplace_back(testCard("user" + number, "Pat " + surname + number, surname));
        card.givenName = "Pat";
        card.organization = "Example Industries";
        card.street = number + " Long Street";
        card.locality = "Springfield";
        card.telephoneNumber = "+1 555 " + number;
    }
    return cards;
}

// Gives the time of three complete runs together, each with a new compiler that takes all cards
// and then writes the file at path. Without that file the later measurements would mean nothing,
// so a failure ends the program.
double secondsToCompile(const std::vector<AddressBookEntry>& cards, const std::string& path) {
    return secondsFor(3, [&] {
        LDAPCompiler compiler;
        for (const AddressBookEntry& card : cards) (void)compiler.addEntry(card);
        if (!compiler.finish(path)) std::abort();
    });
}

// Reads until a result of success has come; answers how many bytes there were.
std::size_t ask(TCPSocket& client, const std::string& request) {
    static std::array<char, 262144> buffer;
    // An LDAP result ends with its code, here 0 for success, and two strings that are empty when
    // there is nothing to tell.
    const std::string success = number(0, 10) + text("") + text("");
    (void)client.send(request);
    std::size_t total = 0;
    for (std::string end; !end.ends_with(success);) {
        const std::size_t got = client.receive(buffer, std::chrono::seconds(60)).value();
        total += got;
        // Keeps just enough of each block to recognize the result, even if it is split between two
        // of them. With any other result the loop goes on until receive has no value, and value()
        // throws.
        end.append(std::string_view(buffer.data(), got).substr(got - std::min(got, success.size())));
    }
    return total;
}

// Sends whole blocks of 64 KB, so the amount is rounded up: 100,000 bytes become 131,072. The
// thread is declared after the pair and is therefore joined before the sockets are destroyed.
void sendPlainly(std::size_t bytes) {
    static std::array<char, 262144> buffer;
    ConnectedPair<TCPSocket> pair;
    const std::jthread server([&] {
        const std::string block(65536, 'x');
        for (std::size_t sent = 0; sent < bytes; sent += block.size()) (void)pair.server.send(block);
        pair.server.close();
    });
    while (pair.client.receive(buffer, std::chrono::seconds(60)).value_or(0) > 0) continue;
}

}  // namespace

int main() {
    TestService<LDAP> server;
    const std::string path = server.emails.folder() / "all.ldap";
    server.set([&](LDAPSettings& s) { s.databases = {{true, "all", false, {}, {}, {}, {}, path}}; });
    // Both write to the same path, one after the other. The larger set must come last, because the
    // file it leaves is the one searched below.
    const double few = secondsToCompile(makeCards(10000), path), many = secondsToCompile(makeCards(100000), path);
    std::cout << "compiling 100,000 cards: " << many / few << " times the time of 10,000\n";

    TCPSocket client;
    if (!client.connect("127.0.0.1", std::uint16_t(server.port()), {})) return 1;
    ask(client, ldap_request::bind("all"));

    // 0xA1 is the tag of an "or" in an LDAP filter: an entry is found if any of the three
    // attributes contains the word.
    const std::string smith = element(0xA1, holds("cn", "smith") + holds("mail", "smith") + holds("sn", "smith"));
    const std::string grep =
        "grep -ci smith '" + platform::nativePath(path) + "' > '" + platform::nativePath(path) + ".count'";
    const double searched = secondsFor(20, [&] { ask(client, search({smith, {}})); });
    // The exit status is of no interest here; the count goes to a file beside the database.
    const double grepped = secondsFor(20, [&] { (void)!std::system(grep.c_str()); });
    std::cout << "a search with few hits: " << searched / grepped << " times the time of grep\n";

    // The listing has to run first, since it tells how many bytes the plain socket must send. Its
    // time is the divisor, so 0.5 would mean half the rate of the plain socket.
    std::size_t bytes = 0;
    const double listed = secondsFor(10, [&] { bytes = ask(client, search({.attributes = {}})); });
    std::cout << "all entries: " << secondsFor(10, [&] { sendPlainly(bytes); }) / listed
              << " of a plain socket's rate\n";
}
