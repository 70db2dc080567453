#pragma once
#include <utility>
namespace ovx {

// A member that is no part of what its owner says: a limit that others set, a cache. Owners that differ in it alone are
// equal, so their `operator==` can be the compiler's, which forgets no field.
template <class Value>
struct NotCompared {
    Value value;

    NotCompared(Value initial = {}) : value(std::move(initial)) {}
    operator const Value&() const { return value; }
    bool operator==(const NotCompared&) const { return true; }
};

}  // namespace ovx
