#include "http/handed_files.h"

#include <gmock/gmock.h>

#include "core/catalogue/message_store.h"
#include "core/text/strings.h"
#include "testing/test_folder.h"

using namespace ovx;
using Life = HandedFiles::Life;

namespace {

TEST(HandedFiles, OnlyWhatWasHandedOutIsSentOrDeleted) {
    const TestFolder folder;
    const auto made = [&](std::string_view name) {
        EXPECT_TRUE(platform::replaceFile(folder / name, name));
        return folder / name;
    };
    const HTTPReq request(folder.path(), 0);
    const MessageStore texts;
    {
        HandedFiles files(3);
        const auto send = [&](std::string_view api, std::string path) {
            HTTPResp reply(request, texts);
            replaceChar(path, '\\', '/');
            return files.send(api, path, reply) && reply.next().ends_with(path.substr(path.rfind('/') + 1));
        };
        files.add("report", made("oldest"), Life::once);
        files.add("report", made("once"), Life::once);
        files.add("report", made("upload"), Life::session);
        files.add("backup", made("archive"), Life::lasting);
        EXPECT_TRUE(platform::fileIsAbsent(folder / "oldest"));

        EXPECT_FALSE(send("report", made("secret")));
        EXPECT_FALSE(send("backup", folder / "once"));
        EXPECT_TRUE(send("report", folder / "once"));
        EXPECT_FALSE(send("report", folder / "once"));
        EXPECT_TRUE(send("report", folder / "upload") && send("report", folder / "upload"));
        EXPECT_TRUE(send("backup", folder / "archive"));
    }
    EXPECT_THAT(*platform::listNames(folder.path()), ::testing::UnorderedElementsAre("archive", "secret"));
}

}  // namespace
