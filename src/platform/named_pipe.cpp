#include "platform/named_pipe.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/descriptor.h"
namespace ovx::platform {

// Whoever has it open for both directions never meets a pipe without a reader, or without a writer.
NamedPipe::NamedPipe(std::string_view name) : path_(namedObjectPath(name, "pipe")) {
    (void)::mkfifo(path_.c_str(), 0600);
    fd_ = ::open(path_.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC | O_NOFOLLOW);
}
NamedPipe::~NamedPipe() {
    if (fd_ >= 0) ::close(fd_);
}

bool NamedPipe::write(std::string_view line) {
    const std::string whole = std::string(line) + '\n';
    return whole.size() <= PIPE_BUF && ::write(fd_, whole.data(), whole.size()) == ssize_t(whole.size());
}
std::vector<std::string> NamedPipe::read() {
    char buffer[PIPE_BUF];
    for (ssize_t got; (got = ::read(fd_, buffer, sizeof buffer)) > 0;) partOfLine_.append(buffer, std::size_t(got));
    std::vector<std::string> lines;
    for (std::size_t end; (end = partOfLine_.find('\n')) != partOfLine_.npos; partOfLine_.erase(0, end + 1))
        lines.push_back(partOfLine_.substr(0, end));
    return lines;
}
void NamedPipe::removeName() const { (void)::unlink(path_.c_str()); }

}  // namespace ovx::platform
