#pragma once
#include <filesystem>
#include <string>
#include <string_view>

#include "message/email.h"
#include "testing/test_folder.h"
namespace ovx {

// For tests: a program folder of their own, where messages find their "temp\", as the current one.
class TestEmails {
public:
    TestEmails() : before_(std::filesystem::current_path()) {
        (void)platform::makeFolder(folder_ / "temp");
        std::filesystem::current_path(platform::nativePath(folder_.path()));
    }
    ~TestEmails() { std::filesystem::current_path(before_); }

    const TestFolder& folder() const { return folder_; }

    // A finished message of lines that are divided by "\n".
    static EmailPtr make(std::string_view text, bool trustedSender = false) {
        EmailPtr mail = createEmail(trustedSender, IPAddress("10.0.0.1"));
        if (!mail || !appendLines(*mail, text) || !mail->finishData()) return nullptr;
        return mail;
    }
    static bool appendLines(Email& mail, std::string_view text) {
        for (std::size_t end = 0; !text.empty(); text.remove_prefix(std::min(end + 1, text.size()))) {
            end = std::min(text.find('\n'), text.size());
            if (!mail.appendLine(text.substr(0, end))) return false;
        }
        return true;
    }
    static std::string textOf(const Email& mail) { return platform::readFile(mail.getTempFilePath()).value_or(""); }

private:
    std::filesystem::path before_;
    TestFolder folder_;
};

}  // namespace ovx
