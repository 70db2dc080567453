#pragma once
#include <algorithm>
#include <cstddef>
#include <vector>
namespace ovx {

// For lists whose order a person decides. Each answers where the item is now; the others keep their order.
template <class Item>
std::size_t moveItem(std::vector<Item>& list, std::size_t from, std::size_t to) {
    const auto at = [&](std::size_t i) { return list.begin() + std::ptrdiff_t(i); };
    if (from < to)
        std::rotate(at(from), at(from + 1), at(to + 1));
    else
        std::rotate(at(to), at(from), at(from + 1));
    return to;
}
template <class Item>
std::size_t moveItemToTop(std::vector<Item>& list, std::size_t index) {
    return moveItem(list, index, 0);
}
template <class Item>
std::size_t moveItemToBottom(std::vector<Item>& list, std::size_t index) {
    return moveItem(list, index, list.size() - 1);
}
template <class Item>
std::size_t moveItemUp(std::vector<Item>& list, std::size_t index) {  // the first goes to the end
    return moveItem(list, index, index > 0 ? index - 1 : list.size() - 1);
}
template <class Item>
std::size_t moveItemDown(std::vector<Item>& list, std::size_t index) {  // the last goes to the front
    return moveItem(list, index, index + 1 < list.size() ? index + 1 : 0);
}

}  // namespace ovx
