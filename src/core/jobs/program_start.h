#pragma once
#include <string>
#include <string_view>

#include "core/logs/log_file.h"
namespace ovx {

// What the loader and the main program do alike when they start. The program folder is the current one.

std::string joinArguments(int count, char** arguments);  // the command line: with blanks, without the program

// The log that both write: "Main - Loaded".
class StartUpLog {
public:
    explicit StartUpLog(std::string_view program);  // makes the folder of the log
    void write(std::string_view text) { (void)file_.writeLine(program_ + " - " + std::string(text)); }

private:
    const std::string program_;
    LogFile file_;
};

// "config\lastversion.ini": the number of the version that ran last.
constexpr std::string_view lastVersionFile = "config\\lastversion.ini";
platform::Outcome<unsigned> readLastVersion();  // 0 when none has run

platform::Done createDataFolders();  // those that are missing

// Warnings go to standard error. Questions are asked on a terminal; where there is none the answer is no.
void warnPerson(std::string_view title, std::string_view text);
bool askPerson(std::string_view title, std::string_view question);

}  // namespace ovx
