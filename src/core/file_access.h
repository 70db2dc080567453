#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/files.h"
namespace ovx {

using FileOpen = platform::File::Open;

// Text files of the system: lines ended by CR LF. A lone CR or LF belongs to its line unless the caller allows a bare LF
// as an end, as for files that people edit. A line holds 1048576 bytes at the most.
class FileAccessTxt {
public:
    [[nodiscard]] bool open(std::string_view path, FileOpen how = FileOpen::read);
    void close();
    bool isOpen() const { return file_.isOpen(); }

    void allowBareLF() { bareLF_ = true; }
    // False at the end and when a line is too long. The last line may lack its end.
    [[nodiscard]] bool readLine(std::string& line);
    [[nodiscard]] bool seek(std::uint64_t position);
    std::uint64_t position() const;  // of the next line
    std::uint64_t getSize() const { return file_.size(); }
    bool hasFailed() const { return failed_; }  // a read error ended the lines, not the end of the file

    [[nodiscard]] bool writeLine(std::string_view line);
    [[nodiscard]] bool write(std::string_view bytes);
    [[nodiscard]] bool flush(bool toDisk = false);

private:
    bool fill();
    platform::File file_;
    std::string buffer_;
    std::size_t next_ = 0;
    std::uint64_t filePosition_ = 0;
    bool bareLF_ = false, writing_ = false, failed_ = false;
};

// Binary files of the system: little-endian numbers, texts with their length in front. Buffered both ways.
class FileAccessBuf {
public:
    ~FileAccessBuf() { close(); }
    [[nodiscard]] bool open(std::string_view path, FileOpen how = FileOpen::read);
    bool close();  // false when buffered bytes could not be written
    bool isOpen() const { return file_.isOpen(); }

    std::size_t read(char* data, std::size_t length);
    [[nodiscard]] bool readByte(unsigned char& value);
    [[nodiscard]] bool readUInt32(std::uint32_t& value);
    [[nodiscard]] bool readInt64(std::int64_t& value);
    [[nodiscard]] bool readString(std::string& text);  // up to 1048576 bytes

    [[nodiscard]] bool write(std::string_view bytes);
    [[nodiscard]] bool writeByte(unsigned char value);
    [[nodiscard]] bool writeUInt32(std::uint32_t value);
    [[nodiscard]] bool writeInt64(std::int64_t value);
    [[nodiscard]] bool writeString(std::string_view text);  // refuses longer ones

    [[nodiscard]] bool seek(std::uint64_t position);
    std::uint64_t getSize() const;  // with what is still buffered
    bool isEof();
    [[nodiscard]] bool flush(bool toDisk = false);

private:
    platform::File file_;
    std::string buffer_;
    std::size_t next_ = 0;
    bool writing_ = false;
};

}  // namespace ovx
