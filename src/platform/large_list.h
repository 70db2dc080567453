#pragma once
#include <cstddef>
#include <vector>
namespace ovx::platform {

// Memory in pieces of this size goes back to the system the moment that it is freed. Of smaller ones each thread keeps
// some.
constexpr std::size_t returnedPiece = 1 << 20;  // bytes

// Call it before adding to a list that is there for a moment and may get large: nothing of it stays with the process
// then. Most lists stay short, and cost no call to the system.
template <class Item>
void prepareForMany(std::vector<Item>& list) {
    constexpr std::size_t few = returnedPiece / 16 / sizeof(Item), many = returnedPiece / sizeof(Item) + 1;
    if (list.size() >= few && list.capacity() < many) list.reserve(many);
}

}  // namespace ovx::platform
