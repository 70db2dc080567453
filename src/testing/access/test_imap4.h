#pragma once
#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "access/imap4.h"
#include "testing/access/test_neighbours.h"
#include "testing/accounts/test_service.h"
#include "testing/net/dialogue.h"
namespace ovx {

// For tests: a mail program that has heard the greeting.
class IMAP4Dialogue : public Dialogue {
public:
    explicit IMAP4Dialogue(int port) : Dialogue(port), greeting(hear()) {}

    // One command with all that it is answered, a line each, the tagged one last and without its tag.
    std::vector<std::string> ask(std::string_view command) {
        say("t " + std::string(command) + "\r\n");
        std::vector<std::string> lines;
        do lines.push_back(hear());
        while (!lines.back().starts_with("t ") && lines.back() != "(gone)");
        if (lines.back().starts_with("t ")) lines.back().erase(0, 2);
        return lines;
    }
    std::string greeting;
};

// For tests: the IMAP4 service, for accounts that have an inbox alone.
class TestIMAP4 : public Neighbours, public TestService<IMAP4> {
public:
    TestIMAP4() : TestService(static_cast<Neighbours&>(*this)) {
        Group group = *registry.findGroup(defaultGroupName);
        group.useDefaultDirs = group.usePermanentDirs = false;
        registry.groups.put(group);
        load();
    }

    // A client that has logged in and maybe selected a folder.
    IMAP4Dialogue connect(std::string_view user, std::string_view folder = {}) {
        IMAP4Dialogue client(port());
        client.ask("LOGIN " + std::string(user) + "@example.com secret");
        if (!folder.empty()) client.ask("SELECT \"" + std::string(folder) + "\"");
        return client;
    }
    static void expect(IMAP4Dialogue& client, std::string_view script) { EXPECT_EQ(client.follow(script), script); }
};

}  // namespace ovx
