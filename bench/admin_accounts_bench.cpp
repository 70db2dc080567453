// What an administrator waits for among 100,000 users, each beside the least that it could cost, and how long others
// wait for a login and a delivery while he imports, clones and deletes.
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <thread>

#include "accounts/edit_session.h"
#include "accounts/user_edit.h"
#include "admin_browser.h"
#include "core/files/folders.h"
#include "remoteadmin/ra_server.h"
#include "seconds_for.h"
#include "testing/message/test_emails.h"
using namespace ovx;
namespace fs = std::filesystem;

namespace {

constexpr int userCount = 100'000;
// The same folder that writeConfiguration() names with backslashes in users.ini; here it is the
// path for direct work on the disk.
const std::string mailboxes = "config/accounts/a.com/";

// Ends the program at the first failure, so no time is printed for work that was not done. A
// string_view need not end in a zero, hence the length in the format.
void require(bool holds, std::string_view what) {
    if (holds) return;
    std::fprintf(stderr, "failed: %.*s\n", int(what.size()), what.data());
    std::abort();
}
// The text "error is left without its closing quote, so it also matches longer keys such as
// "errors". A reply that reports a lock counts as a failure too, since the edit was then not made.
void post(Browser& browser, const std::string& path, const std::string& form) {
    const std::string reply = browser.post(path, form);
    require(!containsText(reply, "\"error") && !containsText(reply, "\"locked\" : true"), path + ": " + reply);
}
// Calls work once in each round and keeps the shortest time; a work with a state of its own, such
// as the one that posts the books, moves on from round to round.
template <class Work>
double bestOf(int rounds, Work&& work) {  // the machine may be busy
    double best = 1e9;
    for (int i = 0; i < rounds; ++i) best = std::min(best, secondsFor(1, work));
    return best;
}
// With 0.030 and 0.010 seconds it prints 30.0 ms, 3.00 times the other (10.0 ms).
void report(const char* what, double seconds, const char* other, double otherSeconds) {
    std::printf("%-36s %8.1f ms, %6.2f times %s (%.1f ms)\n", what, seconds * 1000, seconds / otherSeconds, other,
                otherSeconds * 1000);
}

// Has to run before the settings are loaded. The four backslashes in a literal put two into the
// file.
void writeConfiguration() {
    fs::create_directories(mailboxes);
    std::ofstream("config/mailserver.ini") << "adminuser=admin\nadminpass=secret\nusebindips=1\nbindips=127.0.0.1\n";
    // Port 0 lets the system choose a free one; main() asks the running server which it was.
    std::ofstream("config/remoteadmin.ini") << "enabled=1\nports=0\n";
    std::ofstream("config/accounts/domains.ini")
        << "{ -\nenabled=1\ndomain=a.com\ndir=config\\\\accounts\\\\a.com\n}\n";
    std::ofstream users("config/accounts/users.ini");
    for (int i = 0; i < userCount; ++i)
        users << "{ -\ndomain=a.com\nenabled=1\nuser=user" << i
              << "\npass=secret\ningroup=<Default>\ndir=config\\\\accounts\\\\a.com\\\\user" << i << "\\\\\n}\n";
}

// With all the folders and files that an account has once it was used.
void fillMailbox(Accounts& accounts, const std::string& user, int mails) {
    // Saves the user as he is, and only then writes mails: an ofstream makes no folders, so Inbox
    // has to exist by that time. With mails = 5 the files are 1_0_a.txt to 5_0_a.txt, of 4,000
    // bytes each.
    Accounts::Errors errors;
    EditHandle session = accounts.beginEdit(true, errors);
    require(session->saveUser(user, "a.com", *accounts.getUser(user, "a.com")) && accounts.endEdit(session, errors),
            "a mailbox");
    for (int i = 1; i <= mails; ++i)
        std::ofstream(mailboxes + user + "/Inbox/" + intToString(i) + "_0_a.txt") << std::string(4000, 'x');
}

// An edit that changes nothing writes the file that is missing; while another one is open, it reads none.
double secondsToWriteUsers(Browser& browser, Accounts& accounts) {
    Accounts::Errors errors;
    const EditHandle other = accounts.beginEdit(true, errors);
    // Without this there would be nothing to write, as the request below names no group to delete.
    fs::remove("config/accounts/users.ini");
    const double seconds = secondsFor(1, [&] { post(browser, "groups/delete", "names=[]"); });
    // Shows that the request did write the file: 100,000 users take more than a byte each. A file
    // that is still missing makes file_size throw.
    require(fs::file_size("config/accounts/users.ini") > userCount, "users.ini");
    return seconds;
}

// Takes the three times in turn within each round, so that a busy moment of the machine does not
// fall on one of them alone, and keeps the least of each. The time for the bare file is returned,
// as measureDeletion() needs it.
double measureSaves(Browser& browser, Accounts& accounts) {
    double file = 1e9, user = 1e9, group = 1e9;
    for (int round = 0; round < 15; ++round) {
        // The round's number goes into the password and into the group's limit, so each post
        // differs from the one of the round before.
        const std::string number = intToString(round),
                          userForm =
                              "originalUser=user7&originalDomain=a.com&user=user7&domain=a.com&isEnabled=true"
                              "&inGroup=<Default>&userDirectory=" +
                              mailboxes + "user7&password=new" + number;
        file = std::min(file, secondsToWriteUsers(browser, accounts));
        user = std::min(user, secondsFor(1, [&] { post(browser, "user", userForm); }));
        group = std::min(
            group, secondsFor(1, [&] { post(browser, "group", "originalGroup=<Default>&maxPOP3Retrs=" + number); }));
    }
    report("saving a user", user, "writing users.ini", file);
    report("saving a group", group, "writing users.ini", file);
    return file;
}

// The save passed in is the time to write users.ini once; together with a plain rm of equal
// folders it makes the least that a deletion could cost.
void measureDeletion(Browser& browser, Accounts& accounts, double save) {
    fillMailbox(accounts, "user1", 5);
    double bare = 1e9, all = 1e9;
    for (int round = 0; round < 3; ++round) {
        // Needed in each round, because the rm at its end removes the folder itself.
        fs::create_directory("others");
        std::string names;
        for (int i = 0; i < 1000; ++i) {
            // Steps of 97 spread the names over the registry. Round 0 takes user1000, user1097 and
            // so on; round 2 ends at 1000 + 999 × 97 + 2 = 97905, still below 100,000. As the
            // rounds differ by less than 97, no user is picked twice.
            const std::string name = "user" + intToString(1000 + i * 97 + round);
            // One copy is for the server to delete, the other, equal one for rm.
            for (const std::string& folder : {mailboxes, std::string("others/")})
                fs::copy(mailboxes + "user1", folder + name, fs::copy_options::recursive);
            names += name + ",";
        }
        require(std::system("sync -f .") == 0, "sync");  // or the save's flush would wait for all these copies
        const std::string form = "domain=a.com&deleteFiles=true&names=" + names;
        all = std::min(all, secondsFor(1, [&] { post(browser, "users/delete", form); }));
        bare = std::min(bare, secondsFor(1, [] { require(std::system("rm -r others") == 0, "rm"); }));
    }
    // Three rounds of 1,000 different users leave 97,000; a name that was passed over would show
    // in the count.
    require(!fs::exists(mailboxes + "user1000") && accounts.getUserCount() == userCount - 3000, "the deletion");
    report("deleting 1,000 users with files", all, "rm -r and one save", bare + save);
}

// The JSON is written on a thread of its own as well: the first thread's memory is cheaper.
void measureList(Browser& browser, const Accounts& accounts) {
    // Fetched before the timing, so the comparison holds only the building and writing of the
    // JSON.
    const std::vector<UserListEntry> users = accounts.listUsers("a.com");
    const auto writeJson = [&] {
        JsonValue::List rows(users.size());
        for (std::size_t i = 0; i < users.size(); ++i) {
            rows[i]["name"] = users[i].name;
            rows[i]["group"] = users[i].group;
            rows[i]["enabled"] = users[i].enabled;
        }
        JsonValue reply;
        // Moved, since a copy of 100,000 rows would be added to the time.
        reply["data"]["users"] = std::move(rows);
        (void)writeStyledJson(reply);
    };
    double list = 1e9, json = 1e9;
    for (int round = 0; round < 9; ++round) {
        list = std::min(list, secondsFor(1, [&] { browser.get("users?domain=a.com"); }));
        // The temporary jthread joins at the end of the statement, so the time covers all of its
        // work.
        json = std::min(json, secondsFor(1, [&] { std::jthread{writeJson}; }));
    }
    report("listing the users", list, "making and writing that JSON", json);
}

// Over the book of the round before, and in no order.
double secondsToPostBook(Browser& browser, int count) {
    // The count is part of the name, so the books of two calls do not meet.
    const std::string name = "book" + intToString(count);
    post(browser, "sharedaddressbook", "name=" + name);
    // All the forms are made before the timing; only the posts are measured.
    std::vector<std::string> forms;
    for (int round = 0; round < 5; ++round) {
        JsonValue entries;
        for (int i = 0; i < count; ++i) {
            // 7919 is a prime that divides neither 2,000 nor 20,000, so each number below count
            // comes up once, but out of order: with 20,000, i = 1 gives 7919 and i = 3 gives 3757.
            // Each round shifts the range by 100, so 100 contacts leave the book and 100 new ones
            // enter.
            const std::string contact = "contact" + intToString(i * 7919 % count + round * 100);
            entries.append(JsonValue::Object{{"commonName", contact}, {"email", contact + "@x.org"}, {"city", "Bonn"}});
        }
        forms.push_back("originalName=" + name + "&name=" + name + "&entries=" + writeCompactJson(entries));
    }
    // The five rounds use up the five forms exactly; more rounds would step past the end of the
    // vector.
    const double best = bestOf(5, [&, next = forms.begin()]() mutable { post(browser, "sharedaddressbook", *next++); });
    post(browser, "sharedaddressbooks/delete", "names=[\"" + name + "\"]");
    return best;
}

// Runs the work on a second thread while this one repeats a login and a delivery until the work is
// over, and reports how many fitted in and the slowest of them.
template <class Work>
void measureOthersDuring(const char* what, Accounts& accounts, Work&& work) {
    std::atomic<bool> over{false};
    double lasted = 0, longest = 0;
    std::jthread worker([&] {
        lasted = secondsFor(1, work);
        over = true;
    });
    // Goes to user2, whom the other measurements leave alone: his password is still the one from
    // users.ini, and the deletions start at user1000. Making the mail counts towards the time as
    // well.
    const auto logInAndDeliver = [&] {
        const EmailPtr mail = TestEmails::make("Subject: Meanwhile\n\nText");
        std::vector<EmailPtr> notices;
        require(accounts.logIn("BENCH", "user2@a.com", "secret", true) &&
                    mail->addRecipient(EmailAddress("user2@a.com"), 1, false) &&
                    accounts.deliverLocal("BENCH", *mail, notices).empty() && notices.empty(),
                "a login and a delivery");
    };
    unsigned count = 0;
    for (; !over; ++count) longest = std::max(longest, secondsFor(1, logInAndDeliver));
    // Has to come before lasted is read, which the worker writes without a lock.
    worker.join();
    std::printf("a login and a delivery during %s (%.1f s): %u of them, %.0f ms at the longest\n", what, lasted, count,
                longest * 1000);
}

void measureOthers(Browser& browser, Accounts& accounts) {
    fillMailbox(accounts, "user3", 20'000);
    {
        // The braces close the stream, so the whole file is on hand before the import reads it.
        std::ofstream csv("new.csv");
        csv << "User,Pass\n";
        for (int i = 0; i < 1000; ++i) csv << "new" << i << ",secret\n";
    }
    // Judges the reply by one text of its own instead of using post(); whether the users have
    // arrived is checked after the clone.
    const auto during = [&](const char* what, const std::string& path, const std::string& form) {
        measureOthersDuring(what, accounts,
                            [&] { require(!containsText(browser.post(path, form), "Failed\" ]"), what); });
    };
    // The measure for the others: the same logins and deliveries for two seconds with nothing
    // beside them.
    measureOthersDuring("nothing", accounts, [] { std::this_thread::sleep_for(std::chrono::seconds(2)); });
    during("an import of 1,000 users",
           "importuserscsv?phase=commit&path=new.csv&userField=User&passField=Pass&domainSet=a.com&groupSet=<Default>",
           {});
    during("a clone of 20,000 mails", "user/clone", "sourceUser=user3&sourceDomain=a.com&user=twin&domain=a.com");
    // new999 is the last row of the CSV file, so its presence shows that the import came to its
    // end.
    require(accounts.userExists("new999", "a.com") && accounts.userExists("twin", "a.com"), "the import and the clone");
    during("their deletion", "users/delete", "domain=a.com&names=twin&deleteFiles=true");
}

}  // namespace

int main() {
    const TestEmails programFolder;
    writeConfiguration();
    // Declared before the system that uses it, and so destroyed after it.
    ThreadPool pool;
    MailSystem system(pool, RAServer::create);
    MailSystem::Errors errors;
    system.setBaseFolder("config\\");
    // The settings have to be loaded before the server starts; && keeps that order and stops at
    // the first failure.
    require(system.loadSettings(errors) && system.initServer(errors), "the start");
    Accounts& accounts = system.server().getAccounts();
    Browser browser(dynamic_cast<RAServer&>(*system.server().getRemoteAdmin()).listeningPorts().at(0));

    // Comes first, while all 100,000 users are there; the deletion takes 3,000 of them away.
    measureList(browser, accounts);
    // The argument is worked out first, so the saves are measured before the deletion begins.
    measureDeletion(browser, accounts, measureSaves(browser, accounts));
    // The compiler may make the two calls in either order; each makes and deletes a book of its
    // own, so both orders will do.
    report("posting a book of 20,000 contacts", secondsToPostBook(browser, 20'000), "one of 2,000",
           secondsToPostBook(browser, 2000));
    measureOthers(browser, accounts);
}
