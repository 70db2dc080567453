/*
 * Puts one buffer between a file and its callers, and builds line reading and binary values on it.
 * Readers look at the bytes through ahead() and use them up with take(); writers fill the same
 * buffer until it must be flushed. filePosition_ therefore means the end of the buffer when
 * reading and its start when writing, and each step that changes the buffer has to keep that true.
 * The first failure is kept until the file is opened again.
 */
#include "core/files/file_access.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "core/files/little_endian.h"
namespace ovx {
namespace {
constexpr std::size_t bufferSize = 32768, longestText = 1048576;
}

BufferedFile& BufferedFile::operator=(BufferedFile&& other) noexcept {
    // Without this check a move onto itself would close its own file.
    if (this == &other) return *this;
    close();
    file_ = std::move(other.file_);
    buffer_ = std::move(other.buffer_);
    next_ = other.next_, filePosition_ = other.filePosition_;
    writing_ = other.writing_, failure_ = other.failure_;
    return *this;
}
platform::Done BufferedFile::open(std::string_view path, FileOpen how) {
    close();
    buffer_.clear();
    next_ = 0;
    writing_ = how != FileOpen::read;
    // Cleared before the attempt, so that after a failed open cause() tells why the file is not
    // open instead of an older failure.
    failure_ = {};
    if (const auto opened = file_.open(path, how); !opened) return opened;
    filePosition_ = how == FileOpen::append ? file_.size() : file_.position();
    return {};
}
bool BufferedFile::close() {
    if (!isOpen()) return true;
    if (writing_) (void)flush(false);
    file_.close();
    return !failure_;
}

std::string_view BufferedFile::ahead() {
    if (writing_ || !isOpen()) return {};
    // The buffer is refilled once all of it is taken. That overwrites it, so a view from an
    // earlier call must not be used any longer.
    if (next_ >= buffer_.size()) {
        buffer_.resize(bufferSize);
        const auto n = file_.read(buffer_.data(), buffer_.size());
        fail(n.cause());
        buffer_.resize(n.value_or(0));
        filePosition_ += buffer_.size();
        next_ = 0;
    }
    return std::string_view(buffer_).substr(next_);
}
bool BufferedFile::write(std::string_view bytes) {
    if (!writing_ || !isOpen()) return false;
    // With 30000 bytes buffered, 5000 more would exceed 32768, so the old ones go out first. That
    // also keeps the order when a larger piece bypasses the buffer below. A true result may just
    // mean that the bytes are buffered.
    if (buffer_.size() + bytes.size() > bufferSize && !flush(false)) return false;
    if (bytes.size() <= bufferSize) {
        buffer_ += bytes;
        return true;
    }
    fail(file_.write(bytes).cause());
    filePosition_ += bytes.size();
    return !failure_;
}
bool BufferedFile::flush(bool toDisk) {
    if (!writing_ || !isOpen()) return false;
    if (!buffer_.empty()) fail(file_.write(buffer_).cause());
    filePosition_ += buffer_.size();
    buffer_.clear();
    if (toDisk) fail(file_.flush().cause());
    return !failure_;
}

bool BufferedFile::seek(std::uint64_t position) {
    const std::uint64_t bufferStart = filePosition_ - buffer_.size();
    // Within the buffer just next_ moves: with 32768 bytes buffered and filePosition_ at 65536, a
    // seek to 40000 sets next_ to 7232 and reads nothing.
    if (isOpen() && !writing_ && position >= bufferStart && position <= filePosition_) {
        next_ = std::size_t(position - bufferStart);
        return true;
    }
    if (!isOpen() || (writing_ && !flush(false)) || !file_.seek(position)) return false;
    buffer_.clear();
    next_ = 0;
    filePosition_ = position;
    return true;
}
std::uint64_t BufferedFile::position() const {
    return writing_ ? filePosition_ + buffer_.size() : filePosition_ - (buffer_.size() - next_);
}
// Buffered bytes may reach beyond the file's present end, but after a seek back they may also lie
// well before it, hence the larger of the two.
std::uint64_t BufferedFile::getSize() const { return writing_ ? std::max(file_.size(), position()) : file_.size(); }

bool FileAccessTxt::readLine(std::string& line) {
    constexpr std::size_t most = longestText + 2;  // with its end
    line.clear();
    while (line.size() < most) {
        const std::string_view ahead = file_.ahead().substr(0, most - line.size());
        if (ahead.empty()) {
            if (line.size() > longestText) break;
            return !line.empty() && !hasFailed();
        }
        const void* end = std::memchr(ahead.data(), '\n', ahead.size());
        const std::size_t taken = end ? std::size_t(static_cast<const char*>(end) - ahead.data()) + 1 : ahead.size();
        line.append(ahead, 0, taken);
        file_.take(taken);
        if (!end) continue;
        // This looks in line and not in ahead, because the CR may have been the last byte of the
        // buffer before.
        const bool afterCR = line.size() > 1 && line[line.size() - 2] == '\r';
        if (!afterCR && !bareLF_) continue;
        line.resize(line.size() - (afterCR ? 2 : 1));
        // The limit with two bytes for the end also lets through a text one byte too long that
        // ends in a bare LF; it is caught here.
        if (line.size() <= longestText) return true;
        break;
    }
    file_.fail(platform::Cause::malformed());
    return false;
}

std::size_t FileAccessBuf::read(char* data, std::size_t length) {
    std::size_t done = 0;
    while (done < length) {
        const std::string_view ahead = file_.ahead().substr(0, length - done);
        if (ahead.empty()) break;
        std::copy(ahead.begin(), ahead.end(), data + done);
        file_.take(ahead.size());
        done += ahead.size();
    }
    return done;
}
template <class Number>
bool FileAccessBuf::readNumber(Number& value) {
    std::array<char, sizeof(Number)> bytes;
    std::string_view read(bytes.data(), this->read(bytes.data(), bytes.size()));
    return takeNumber(read, value);
}
template <class Number>
bool FileAccessBuf::writeNumber(Number value) {
    std::string bytes;
    appendNumber(bytes, value);
    return write(bytes);
}

bool FileAccessBuf::readByte(unsigned char& value) {
    const std::string_view ahead = file_.ahead();
    if (ahead.empty()) return false;
    value = static_cast<unsigned char>(ahead.front());
    file_.take(1);
    return true;
}
bool FileAccessBuf::readUInt32(std::uint32_t& value) { return readNumber(value); }
bool FileAccessBuf::readInt64(std::int64_t& value) { return readNumber(value); }
bool FileAccessBuf::readString(std::string& text) {
    text.clear();
    std::uint32_t length;
    // The length is checked before the resize, so that a damaged one cannot ask for up to 4 GB.
    if (!readUInt32(length) || length > longestText) return false;
    text.resize(length);
    if (read(text.data(), length) != length) {
        text.clear();
        return false;
    }
    // The cut comes after all length bytes are read, so the next value is read from the right
    // place.
    text.resize(std::min(text.find('\0'), text.size()));
    return true;
}
bool FileAccessBuf::writeByte(unsigned char value) {
    const char byte = char(value);
    return write({&byte, 1});
}
bool FileAccessBuf::writeUInt32(std::uint32_t value) { return writeNumber(value); }
bool FileAccessBuf::writeInt64(std::int64_t value) { return writeNumber(value); }
bool FileAccessBuf::writeString(std::string_view text) {
    return text.size() <= longestText && writeUInt32(std::uint32_t(text.size())) && write(text);
}

}  // namespace ovx
