#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/files.h"
namespace ovx {

using FileOpen = platform::File::Open;

// A file that is read or written (whatever it was opened for, not both) through a buffer.
class BufferedFile {
public:
    BufferedFile() = default;
    ~BufferedFile() { close(); }
    BufferedFile(BufferedFile&&) noexcept = default;
    BufferedFile& operator=(BufferedFile&& other) noexcept;

    platform::Done open(std::string_view path, FileOpen how);
    bool close();  // false when anything written since it was opened did not reach the file
    bool isOpen() const { return file_.isOpen(); }
    bool isWriting() const { return writing_; }

    std::string_view ahead();  // what is buffered to be read next; empty at the end and after an error
    void take(std::size_t bytes) { next_ += bytes; }
    [[nodiscard]] bool write(std::string_view bytes);
    [[nodiscard]] bool flush(bool toDisk);

    [[nodiscard]] bool seek(std::uint64_t position);
    std::uint64_t position() const;
    std::uint64_t getSize() const;  // with what is still buffered
    bool hasFailed() const { return bool(failure_); }
    platform::Cause cause() const {
        return isOpen() || failure_ ? failure_ : file_.whyNotOpen();
    }  // of the first failure
    void fail(platform::Cause cause) {
        if (!failure_) failure_ = cause;
    }

private:
    platform::File file_;
    std::string buffer_;
    std::size_t next_ = 0;            // in the buffer, while reading
    std::uint64_t filePosition_ = 0;  // behind the buffer when reading, in front of it when writing
    bool writing_ = false;
    platform::Cause failure_;
};

// Text files of the system: lines ended by CR LF. A lone CR or LF belongs to its line unless the caller allows a bare
// LF as an end, as for files that people edit. A line holds 1048576 bytes at the most.
class FileAccessTxt {
public:
    platform::Done open(std::string_view path, FileOpen how = FileOpen::read) { return file_.open(path, how); }
    bool close() { return file_.close(); }  // false when anything written did not reach the file
    bool isOpen() const { return file_.isOpen(); }
    platform::Cause cause() const { return file_.cause(); }  // of the first failure

    void allowBareLF() { bareLF_ = true; }
    // False at the end and when a line is too long. The last line may lack its end.
    [[nodiscard]] bool readLine(std::string& line);
    [[nodiscard]] bool seek(std::uint64_t position) { return file_.seek(position); }
    std::uint64_t position() const { return file_.position(); }  // of the next line
    std::uint64_t getSize() const { return file_.getSize(); }
    bool hasFailed() const { return file_.hasFailed(); }  // an error or a line without end, not the end of the file

    [[nodiscard]] bool writeLine(std::string_view line) { return file_.write(line) && file_.write("\r\n"); }
    [[nodiscard]] bool write(std::string_view bytes) { return file_.write(bytes); }
    [[nodiscard]] bool flush(bool toDisk = false) { return file_.flush(toDisk); }

private:
    BufferedFile file_;
    bool bareLF_ = false;
};

// Binary files of the system: little-endian numbers, texts with their length in front.
class FileAccessBuf {
public:
    platform::Done open(std::string_view path, FileOpen how = FileOpen::read) { return file_.open(path, how); }
    bool close() { return file_.close(); }  // false when anything written did not reach the file
    bool isOpen() const { return file_.isOpen(); }
    platform::Cause cause() const { return file_.cause(); }  // of the first failure

    std::size_t read(char* data, std::size_t length);  // fewer only at the end
    [[nodiscard]] bool readByte(unsigned char& value);
    [[nodiscard]] bool readUInt32(std::uint32_t& value);
    [[nodiscard]] bool readInt64(std::int64_t& value);
    [[nodiscard]] bool readString(std::string& text);  // up to 1048576 bytes; it ends at a zero byte

    [[nodiscard]] bool write(std::string_view bytes) { return file_.write(bytes); }
    [[nodiscard]] bool writeByte(unsigned char value);
    [[nodiscard]] bool writeUInt32(std::uint32_t value);
    [[nodiscard]] bool writeInt64(std::int64_t value);
    [[nodiscard]] bool writeString(std::string_view text);  // refuses longer ones

    [[nodiscard]] bool seek(std::uint64_t position) { return file_.seek(position); }
    std::uint64_t getSize() const { return file_.getSize(); }
    bool isEof() { return file_.isWriting() ? file_.position() >= file_.getSize() : file_.ahead().empty(); }
    [[nodiscard]] bool flush(bool toDisk = false) { return file_.flush(toDisk); }

private:
    template <class Number>
    bool readNumber(Number& value);
    template <class Number>
    bool writeNumber(Number value);
    BufferedFile file_;
};

}  // namespace ovx
