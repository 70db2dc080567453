#pragma once
#include <string>
#include <string_view>
#include <vector>
namespace ovx::platform {

// Short lines from one process to another; both know its name. They wait for their reader, who may come late or never.
// Neither side ever waits here.
class NamedPipe {
public:
    explicit NamedPipe(std::string_view name);
    ~NamedPipe();
    NamedPipe(const NamedPipe&) = delete;
    NamedPipe& operator=(const NamedPipe&) = delete;

    [[nodiscard]] bool write(std::string_view line);  // false when too many wait already
    std::vector<std::string> read();                  // all that have arrived
    int descriptor() const { return fd_; }            // readable while some wait
    void removeName() const;                          // for one that is never used again

private:
    int fd_ = -1;
    std::string path_, partOfLine_;
};

}  // namespace ovx::platform
