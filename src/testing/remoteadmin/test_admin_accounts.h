#pragma once
#include <map>
#include <string>

#include "testing/remoteadmin/test_admin.h"
namespace ovx {

// For tests: Remote Admin with the domains "a.com" and "b.com", the group "staff" and the user "ann@a.com".
struct AdminAccountsTest : RemoteAdminTest {
    using Form = AdminClient::Form;
    using Texts = std::map<std::string, std::string>;

    AdminAccountsTest() {
        for (const char* domain : {"a.com", "b.com"})
            EXPECT_EQ(told(admin.post("domain", {{"domain", domain}})), "saved");
        EXPECT_EQ(told(admin.post("group", {{"group", "staff"}})), "saved");
        EXPECT_EQ(addUser("ann"), "saved");
    }

    // "saved", "locked", an error's key, or nothing for the empty envelope.
    static std::string told(const AdminReply& reply) {
        return reply["reinitRequired"].asBool() ? "saved" : reply["locked"].asBool() ? "locked" : reply.error();
    }
    static Texts textsOf(const AdminReply& reply) {
        Texts texts;
        for (const auto& [key, value] : reply.data().members())
            texts[key] = value.isText() ? value.asText() : writeCompactJson(value);
        return texts;
    }
    // As a page posts what it got, with these changes.
    std::string change(std::string_view path, const Form& query, Texts changes) {
        changes.merge(textsOf(admin.get(path, query)));
        return told(admin.post(path, {changes.begin(), changes.end()}));
    }
    std::string addUser(const std::string& name, Texts changes = {}) {
        changes.merge(Texts{{"user", name}, {"password", "secret"}});
        return change("user", {{"domain", "a.com"}}, changes);
    }
    std::string changeUser(const std::string& name, Texts changes) {
        changes.merge(Texts{{"originalUser", name}, {"originalDomain", "a.com"}});
        return change("user", {{"domain", "a.com"}, {"user", name}}, changes);
    }
    Texts user(const std::string& name) {
        Texts texts = textsOf(admin.get("user", {{"domain", "a.com"}, {"user", name}}));
        texts.erase("shown");
        return texts;
    }
    std::string users(const std::string& domain = "a.com") {  // "ann/staff bob/<Default> "
        std::string all;
        const AdminReply reply = admin.get("users", {{"domain", domain}});
        for (const JsonValue* row : PostedValue(reply["users"]).items())
            all += row->get("name").asText() + "/" + row->get("group").asText() + " ";
        return all;
    }

    // All that the registry and its accounts have on disk, but for logs and locks.
    static Texts files() {
        Texts all;
        const auto note = [&](const std::string& file) {
            if (!file.ends_with("sync")) all[file] = read(root + file);
            return true;
        };
        EXPECT_TRUE(walkFolder(root, note, [](const std::string& below) { return !below.ends_with("@@@logs"); }));
        return all;
    }
    // The names of those that came, went or changed.
    static std::string changedSince(Texts before) {
        std::string names;
        for (const auto& [file, text] : files())
            if (const auto was = before.extract(file); !was || was.mapped() != text) names += file + " ";
        for (const auto& [file, text] : before) names += file + " ";
        return names;
    }
    static inline const std::string root = "config\\accounts\\";
    Accounts& accounts = server.getAccounts();
};

}  // namespace ovx
