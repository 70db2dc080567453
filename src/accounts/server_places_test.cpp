/*
 * Checks which paths `kindOf` counts as the server's own, on a real folder tree with a symbolic
 * link in it. The table pairs paths below the test folder with the kind expected. The lines after
 * it ask the same about the program folder and about a kind of place left out with `except`.
 */
#include "accounts/server_places.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "accounts/registry/registry.h"
#include "core/files/folders.h"
#include "platform/system.h"
#include "testing/test_folder.h"
namespace ovx {
namespace {
using Kind = ServerPlaces::Kind;

TEST(ServerPlaces, KnowsTheServersOwnHoweverTheyAreWritten) {
    TestFolder root;
    ASSERT_TRUE(createFolderPath(root / "config\\outmail"));
    // The target is relative to the link's own folder, so `link\ann\` has to be resolved to
    // `config\outmail\ann\` before it can match.
    std::filesystem::create_directory_symlink("config/outmail", platform::nativePath(root / "link"));
    const ServerPlaces places(root / "config\\", root / "config\\accounts\\",
                              {.mailPages = {root / "pages\\"}, .directories = {root / "staff.ldap"}, .spamTraps = {}},
                              std::make_shared<Registry>());

    // Near misses stand beside the hits: `config\outmail2\` only begins like `config\outmail\`, so
    // it is free. The empty path is the test folder itself, which is own because places lie below
    // it.
    const std::pair<std::string_view, Kind> cases[] = {
        {"config\\outmail\\", Kind::own},
        {"config/OutMail/ann", Kind::own},
        {"link\\ann\\", Kind::own},
        {"config\\accounts\\..\\smtp.ini", Kind::own},
        {"config\\accounts\\users.ini", Kind::own},
        {"config\\accounts", Kind::own},
        {"", Kind::own},
        {"config\\ldap\\", Kind::own},
        {"config\\ldap\\people.dat", Kind::working},
        {"config\\outmail2\\", Kind::none},
        {"config\\accounts\\example.com\\list.ini", Kind::none},
        {"config\\accounts\\example.com\\logs\\", Kind::none},
        {"users.ini", Kind::none},
        {"pages\\assets\\all.backup", Kind::own},
        {"Staff.ldap", Kind::own},
        {"staff.ldap.old", Kind::none},
    };
    for (const auto& [path, kind] : cases) EXPECT_EQ(places.kindOf(root / std::string(path)), kind) << path;
    for (const auto* program : {"ovxmain", "ovxdesktop.so", "browse"})
        EXPECT_EQ(places.kindOf(platform::programFolder() + program), Kind::own) << program;
    EXPECT_EQ(places.kindOf(root / "pages\\index.html", ServerPlace::mailPages), Kind::none);
    EXPECT_EQ(places.kindOf(platform::programFolder() + "users.csv"), Kind::none);
}

}  // namespace
}  // namespace ovx
