#pragma once
#include <vector>
namespace ovx::platform {

// Memory in pieces of this size goes back to the system the moment that it is freed. Of smaller ones each thread keeps
// some.
constexpr std::size_t returnedPiece = 1 << 20;  // bytes

// An empty list for a moment's work on a number of things that may be large: nothing of it stays with the process.
template <class Item>
std::vector<Item> makeLargeList() {
    std::vector<Item> list;
    list.reserve(returnedPiece / sizeof(Item) + 1);
    return list;
}

}  // namespace ovx::platform
