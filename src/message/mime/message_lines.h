#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/files/file_access.h"
namespace ovx {

// The lines of a message file, ended by CR LF and of any length. Most are looked at where they lie in the buffer.
class MessageLines {
public:
    static constexpr std::size_t longLine = 1 << 20;

    [[nodiscard]] bool open(std::string_view path, std::uint64_t offset = 0);
    void close() { (void)file_.close(); }
    bool isOpen() const { return file_.isOpen(); }

    // The next line without its end, good until the next call. False at the end; the last line may lack its CR LF.
    // What is much longer than `longLine` comes in pieces of about that size, none of them empty.
    [[nodiscard]] bool next(std::string_view& line);
    bool lineGoesOn() const { return goesOn_; }  // that was a piece, and not the last one
    // The same for those who need no more of a line than its first piece: the others are passed over.
    [[nodiscard]] bool nextStart(std::string_view& line) { return next(line) && (!goesOn_ || skipRestOf(line)); }
    // The next bytes as they lie there, a buffer full or `most` of them. Empty at the end.
    std::string_view nextBytes(std::uint64_t most = UINT64_MAX);
    [[nodiscard]] bool seek(std::uint64_t position) { return file_.seek(position); }
    std::uint64_t position() const { return file_.position(); }
    std::uint64_t size() const { return file_.getSize(); }
    bool hasFailed() const { return file_.hasFailed(); }     // an error ended the lines, not the end of the file
    platform::Cause cause() const { return file_.cause(); }  // of that error, or why the file is not open

private:
    bool skipRestOf(std::string_view& line);

    BufferedFile file_;
    std::string joined_;  // a line that lies in more than one buffer
    bool goesOn_ = false;
};

}  // namespace ovx
