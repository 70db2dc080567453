#pragma once
#include <string>
namespace ovx {

// Characters from 0-9, A-Z and a-z that nobody can guess.
std::string randomAlnum(std::size_t count);

}  // namespace ovx
