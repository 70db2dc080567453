// What WebMail's requests cost as mailboxes and messages grow, each beside a yardstick of the same run.
#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "core/files/folders.h"
#include "core/text/base64.h"
#include "message/html/html_text.h"
#include "records/store/address_book.h"
#include "seconds_for.h"
#include "testing/webmail/test_web_mail.h"
#include "webmail/html/html_filter.h"
using namespace ovx;

namespace {

void check(bool holds) {
    if (!holds) std::abort();
}

// The machine may have other things to do: the best of several counts. `prepare` is not timed.
template <class Work, class Prepare = void (*)()>
double bestOf(
    int times, Work&& work, Prepare&& prepare = [] {}) {
    double best = 1e9;
    for (int i = 0; i < times; ++i) {
        prepare();
        best = std::min(best, secondsFor(1, work));
    }
    return best;
}

void report(const char* what, double seconds, double yardstick, int bound) {
    std::printf("%-52s %9.2f ms %9.2f ms %6.2f %6d\n", what, seconds * 1000, yardstick * 1000, seconds / yardstick,
                bound);
}

std::string repeated(std::string_view piece, std::size_t size) {
    std::string text;
    while (text.size() < size) text += piece;
    return text;
}

std::string messageText(std::uint32_t number, std::size_t size) {
    return "From: Sender <sender@example.net>\r\nTo: ann@example.com\r\nSubject: Number " +
           std::to_string(number * 7919 % 100003) + "\r\n\r\n" +
           repeated("The quick brown fox jumps over the lazy dog, again and again.\r\n", size);
}

// Straight onto the disk, before the server knows the folder; answers its path.
std::string fill(TestWebMail& server, const std::string& user, std::uint32_t count, std::size_t size) {
    const std::string folder = server.file("example.com\\" + user + "\\Inbox\\");
    check(createFolderPath(folder));
    for (std::uint32_t uid = 1; uid <= count; ++uid) {
        const MessageFileName name{uid, {0}, MessageFileName::makeSuffix(uid)};
        check(platform::File(folder + name.text(), FileOpen::createNew).write(messageText(uid, size)));
    }
    return platform::nativePath(folder);
}

void listing() {
    TestWebMail server;
    fill(server, "ann", 100, 100);
    fill(server, "bob", 100000, 100);
    for (const std::string order : {"date", "subject"}) {
        const auto page = [&] { check(server.fetch("folder?sortMode=" + order).size() > 5000); };
        server.logIn("ann");
        const double small = bestOf(200, page);
        server.logIn("bob");
        report(("a page by " + order + " of 100,000 beside one of 100").c_str(), bestOf(200, page), small, 3);
        const auto deliver = [&] { check(server.deliver("bob", "Inbox", messageText(1, 100)) > 0); };
        report("  just after a delivery", bestOf(20, page, deliver), small, 20);
    }
}

// Ten times as much should take ten times as long.
void growing() {
    TestWebMail server;
    const auto lookAtFolders = [&](const std::string& user, int count) {
        for (int i = 0; i < count; ++i) {
            const std::string number = std::to_string(i * 7919 % 10007);
            check(createFolderPath(server.file("example.com\\" + user + "\\Customer " + number + ".Orders")));
        }
        server.logIn(user);
        return bestOf(20, [&] { check(server.fetch("folders").size() > std::size_t(count) * 100); });
    };
    const double few = lookAtFolders("ann", 500);
    report("a look at 5,000 folders beside 500", lookAtFolders("bob", 5000), few, 13);

    const auto import = [&](int count) {
        std::string file = "Name,E-mail Address\r\n";
        for (int i = 0; i < count; ++i) {
            const std::string number = std::to_string(std::int64_t(i) * 7919 % 100003);
            file += "Contact " + number + ",c" + number + "@example.net\r\n";
        }
        check(bool(platform::replaceFile("contacts.csv", file)));
        CsvColumnMap map;
        map.columns[CsvColumnMap::displayName] = "Name";
        map.columns[CsvColumnMap::emailAddress] = "E-mail Address";
        return bestOf(3, [&] {
            AddressBook book(1'000'000);
            SettingsFileCSV csv;
            check(csv.openRead("contacts.csv") && book.importCsv(csv, map, false)->imported == unsigned(count));
        });
    };
    const double fewContacts = import(5000);
    report("50,000 contacts imported beside 5,000", import(50'000), fewContacts, 13);
}

void searching() {
    TestWebMail server;
    const std::string grep = "LC_ALL=C grep -rliF 'the needle' " + fill(server, "ann", 10000, 8000);
    server.logIn("ann");
    const auto search = [&] { server.fetch("folder?searchMode=searchEntireMail&searchText=the+needle"); };
    report("a search in 10,000 beside grep", bestOf(10, search, [&] { server.fetch("folder?stopSearch=true"); }),
           bestOf(10, [&] { check(std::system(grep.c_str()) != -1); }), 2);
}

void downloading() {
    TestWebMail server;
    const std::size_t size = 57 * 368000;
    const std::string line = base64Encode(std::string(57, 'x'));
    const auto uid =
        server.deliver("ann", "Inbox",
                       "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: a/b; name=c\r\n"
                       "Content-Transfer-Encoding: base64\r\n\r\n" +
                           repeated(line + "\r\n", 78 * 368000) + "--b--\r\n");
    check(bool(platform::replaceFile("encoded", repeated(line + "\n", 77 * 368000))));
    server.logIn("ann");
    server.fetch("folder");
    const auto download = [&] {
        check(server.fetch("emailattachment?index=1&uid=" + std::to_string(uid)).size() == size);
    };
    report("an attachment of 20 MB beside base64 -d", bestOf(10, download),
           bestOf(10, [] { check(std::system("base64 -d encoded > decoded") == 0); }), 2);
}

template <class Read>
void readHostile(const std::string& what, Read read) {
    const auto secondsOn = [&](const std::string& html) { return bestOf(5, [&] { read(html); }); };
    constexpr std::size_t size = 10 << 20;
    const double plain =
        secondsOn(repeated("<p>The quick brown fox jumps over the lazy dog, <b>again</b> and again.</p>\r\n", size));
    report((what + " on 10 MB of nesting beside paragraphs").c_str(),
           secondsOn(repeated("<div><table><tr><td><b><i>", size)), plain, 3);
    report("  on stray end tags", secondsOn(repeated("</div></b></x>", size)), plain, 3);
    report("  on nested drawings", secondsOn(repeated("<svg><math>", size)), plain, 3);
    report("  on one tag", secondsOn("<p " + repeated("title=a b ", size) + ">"), plain, 3);
    report("  on open comments", secondsOn(repeated("<!--", size)), plain, 3);
    report("  on entities", secondsOn(repeated("&notin;&#8364;&x", size)), plain, 3);
}

}  // namespace

int main() {
    std::printf("%-52s %12s %12s %6s %6s\n", "", "WebMail", "yardstick", "ratio", "bound");
    listing();
    growing();
    searching();
    downloading();
    readHostile("the filter", [](const std::string& html) { check(filterHtml(html, {}, [](auto) { return true; })); });
    readHostile("plain text", [](const std::string& html) { (void)htmlToText(html); });
}
