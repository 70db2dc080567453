#pragma once
#include <iosfwd>
#include <optional>
#include <string>
#include <utility>
namespace ovx::platform {

// Why the operating system refused. "Could not look" is never "nothing there": only `isAbsent` says that, and every
// other cause is a failure that keeps what is in force, deletes nothing and is tried again.
class Cause {
public:
    Cause() = default;                                          // of what did not fail
    explicit Cause(int code) : code_(code) {}                   // as `errno` has it
    static Cause last();                                        // of the system call that has just failed
    static Cause absent(), locked(), forbidden(), malformed();  // for failures that the caller finds out itself
    static Cause malformedAt(unsigned line);                    // of a text that people write

    bool isAbsent() const;     // nothing stands at the path
    bool isLocked() const;     // somebody else holds the file
    bool isTaken() const;      // something stands at the path already
    bool isForbidden() const;  // this process may not
    bool isFull() const;       // the disk, or this user's share of it
    std::string text() const;  // for people: "permission denied"; empty when nothing failed

    explicit operator bool() const { return code_ != 0; }
    bool operator==(const Cause&) const = default;

private:
    int code_ = 0;
    unsigned line_ = 0;
};

// True when an operation worked, else it knows why not.
class [[nodiscard]] Done {
public:
    Done() = default;
    Done(Cause cause) : cause_(cause) {}
    operator bool() const { return !cause_; }
    Cause cause() const { return cause_; }
    bool isAbsent() const { return cause_.isAbsent(); }

private:
    Cause cause_;
};

// What an operation found or made, or why there is nothing. It reads like a `std::optional`.
template <class Value>
class [[nodiscard]] Outcome {
public:
    using value_type = Value;
    Outcome(Value value) : value_(std::move(value)) {}
    Outcome(Cause cause) : cause_(cause) {}

    explicit operator bool() const { return value_.has_value(); }
    bool has_value() const { return value_.has_value(); }
    Cause cause() const { return cause_; }
    bool isAbsent() const { return cause_.isAbsent(); }

    Value& operator*() & { return *value_; }
    const Value& operator*() const& { return *value_; }
    Value operator*() && { return *std::move(value_); }
    Value* operator->() { return &*value_; }
    const Value* operator->() const { return &*value_; }
    Value value_or(Value otherwise) const& { return value_.value_or(std::move(otherwise)); }
    Value value_or(Value otherwise) && { return std::move(value_).value_or(std::move(otherwise)); }
    Value value() const { return value_.value(); }  // throws when there is none

    bool operator==(const Outcome&) const = default;
    template <class Other>
    bool operator==(const Other& other) const {
        return value_ == other;
    }

private:
    std::optional<Value> value_;
    Cause cause_;
};

// For tests, which show what they found: the text or number itself.
template <class Value>
void PrintTo(const Outcome<Value>& outcome, std::ostream* out) {
    [&](auto& to) {
        if (!outcome)
            to << "(nothing: " << outcome.cause().text() << ")";
        else if constexpr (requires { to << *outcome; })
            to << *outcome;
        else
            to << "(a value)";
    }(*out);
}

}  // namespace ovx::platform
