#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/outcome.h"
namespace ovx {

// A file of a request or a session that is deleted with its owner.
class TemporaryFile {
public:
    static platform::Outcome<TemporaryFile> create();  // empty
    // The same, and the only one of that user: an earlier one is gone, whichever of his sessions it belongs to.
    static platform::Outcome<TemporaryFile> createOnlyOne(std::string_view user);
    // With what `write` gives to the sink, piece by piece. Nothing is left of it when either answers false.
    using Sink = std::function<bool(std::string_view bytes)>;
    static platform::Outcome<TemporaryFile> create(const std::function<bool(const Sink& sink)>& write);

    TemporaryFile(TemporaryFile&& other) noexcept : path_(other.release()) {}
    TemporaryFile& operator=(TemporaryFile&& other) noexcept {
        path_.swap(other.path_);
        return *this;
    }
    ~TemporaryFile();

    const std::string& path() const { return path_; }
    std::uint64_t size() const;
    std::string release() { return std::exchange(path_, {}); }  // the caller deletes it

private:
    explicit TemporaryFile(std::string path) : path_(std::move(path)) {}
    std::string path_;
};

constexpr std::uint64_t roundedKB(std::uint64_t bytes) { return (bytes + 512) / 1024; }

}  // namespace ovx
