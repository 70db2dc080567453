#pragma once
#include <string>
namespace ovx {

// The other side of `NameServerInstead`, for the sources of this folder.
std::string nameServerInstead();  // empty when there is none
// Makes the system's resolver, whose settings belong to each thread, ask the server of the moment.
void followNameServerInstead();

}  // namespace ovx
