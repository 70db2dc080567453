#include "delivery/outgoing/recipient_fail_application.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>

#include "testing/test_folder.h"
namespace ovx {
namespace {

TEST(RecipientFailApplication, HearsOfTheRecipientWhateverTheAddressHolds) {
    TestFolder folder;
    const std::string pipe = platform::nativePath(folder / "pipe");
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    OutMailSettings settings;
    settings.recipientFailApplicationPath = "\\bin\\sh";
    settings.recipientFailApplicationParameters = "-c \"echo $#:$1 > $0\" " + pipe + " <%s>";
    settings.useRecipientFailApplication = true;
    runRecipientFailApplication(settings, EmailAddress("\"a b\" $(id)@one.example"));
    std::string said;
    std::getline(std::ifstream(pipe), said);  // waits for the program
    EXPECT_EQ(said, "1:<\"a b\" $(id)@one.example>");
}

}  // namespace
}  // namespace ovx
