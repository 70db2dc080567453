#pragma once
#include <cstddef>
#include <utility>
#include <vector>
namespace ovx {

// What a header says under one name, which can stand there more than once. The first one counts, as it does for mail
// programs. Since some take a later one, those that say something else are known too: then the header is ambiguous, and
// whoever judges the message looks at all of them.
template <class Value>
class Repeated {
public:
    void add(Value value) {
        if (!isThere_)
            first_ = std::move(value);
        else if (others_.size() < mostOthers && !(value == first_))
            others_.push_back(std::move(value));
        isThere_ = true;
    }

    Value& first() { return first_; }
    const Value& first() const { return first_; }  // an empty one when the header says nothing
    const std::vector<Value>& others() const { return others_; }
    bool isAmbiguous() const { return !others_.empty(); }

    template <class Function>
    void forEach(Function function) const {
        function(first_);
        for (const Value& other : others_) function(other);
    }

private:
    static constexpr std::size_t mostOthers = 100;
    Value first_{};
    std::vector<Value> others_;
    bool isThere_ = false;
};

}  // namespace ovx
