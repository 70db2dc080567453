#pragma once
#include <string>
#include <vector>
namespace ovx::platform {

// What the machine says of itself.
std::string programFolder();  // where this program's file lies, with a trailing "\"
std::string hostName();
std::vector<std::string> nameServers();  // as texts, in the system's order
int processId();
bool isTerminal();            // somebody could answer a question
void raiseDescriptorLimit();  // from the soft to the hard limit
void ignoreBrokenPipes();

}  // namespace ovx::platform
