#include "core/jobs/program_start.h"

#include <iostream>

#include "core/files/folders.h"
#include "core/text/strings.h"
#include "platform/files.h"
#include "platform/system.h"
namespace ovx {

std::string joinArguments(int count, char** arguments) {
    std::string line;
    for (int i = 1; i < count; ++i) line.append(i > 1 ? " " : "").append(arguments[i]);
    return line;
}

StartUpLog::StartUpLog(std::string_view program) : program_(program) {
    (void)createFolderPath("config\\logs");
    file_.setPath("config\\logs\\servicelog.txt");
}

platform::Outcome<unsigned> readLastVersion() {
    const auto content = platform::readFile(lastVersionFile, 100);
    if (!content && !content.isAbsent()) return content.cause();
    const std::string text = content.value_or("");
    return unsigned(textToULong(text.substr(0, text.find_first_of("\r\n")), true));
}

platform::Done createDataFolders() {
    for (const auto* folder :
         {"config", "backup", "config\\certs", "config\\dkim", "scan", "temp", "config\\spam", "config\\pop3retr"})
        if (const platform::Done made = createFolderPath(folder); !made) return made;
    return {};
}

void warnPerson(std::string_view title, std::string_view text) {
    std::cerr << title << ": " << text.substr(0, text.find_last_not_of("\r\n") + 1) << std::endl;
}
bool askPerson(std::string_view title, std::string_view question) {
    if (!platform::isTerminal()) return false;
    std::cerr << title << "\n\n" << question << " [y/N] " << std::flush;
    std::string answer;
    std::getline(std::cin, answer);
    return startsWithNoCase(trim(answer), "y");
}

}  // namespace ovx
