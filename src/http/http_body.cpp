#include "http/http_body.h"

#include <algorithm>
#include <array>

#include "core/crypto/session_ids.h"
#include "core/files/paths.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
#include "http/url_text.h"
#include "platform/files.h"
namespace ovx {

class HTTPBody::Reader {
public:
    explicit Reader(HTTPBody& body) : body_(body) {}
    virtual ~Reader() = default;
    // Both are false when the body is malformed or cannot be kept.
    virtual bool take(std::string_view bytes) = 0;
    virtual bool finish() { return true; }

protected:
    HTTPBody& body_;
};

class HTTPBody::PlainReader : public Reader {
public:
    using Reader::Reader;
    bool take(std::string_view bytes) override { return body_.write(bytes); }
};

// name=value&name=value, escaped. The values are kept unescaped, one behind the other.
class HTTPBody::FormReader : public Reader {
public:
    using Reader::Reader;
    bool take(std::string_view bytes) override {
        std::string values;
        for (const char c : bytes) {
            if (inName_)
                takeNameByte(c, body_.written_ + values.size());
            else
                takeValueByte(c, values);
        }
        return body_.write(values);
    }
    bool finish() override {
        if (!inName_) endField();
        return true;
    }

private:
    void takeNameByte(char c, std::uint64_t offset) {
        if (c == '=') {
            field_ = {decodeFormText(name_), offset, 0};
            inName_ = false;
        } else if (c != '&' && name_.size() < nameLimit) {
            name_ += c;
        }
    }
    void takeValueByte(char c, std::string& values) {
        if (!escape_.empty()) {
            escape_ += c;
            if (escape_.size() < 3) return;
            const bool valid = isHexDigit(escape_[1]) && isHexDigit(escape_[2]);
            values += valid ? hexToBytes(std::string_view(escape_).substr(1)) : "#";
            escape_.clear();
        } else if (c == '%') {
            escape_ = c;
            return;
        } else if (c == '&') {
            return endField();
        } else {
            values += c == '+' ? ' ' : c;
        }
        ++field_.length;
    }
    void endField() {
        if (!field_.name.empty() && body_.fields_.size() < fieldLimit) body_.fields_.push_back(std::move(field_));
        name_.clear();
        escape_.clear();
        inName_ = true;
    }

    bool inName_ = true;
    std::string name_, escape_;
    Field field_;
};

// Parts between delimiter lines, each with headers of its own. Their contents are kept one behind the other.
class HTTPBody::MultipartReader : public Reader {
public:
    explicit MultipartReader(HTTPBody& body) : Reader(body), delimiter_("\r\n" + body.expected_.boundary) {}

    bool take(std::string_view bytes) override {
        if (state_ == State::end) return true;
        bytes_.erase(0, std::exchange(read_, 0)).append(bytes);
        while (true) {
            const std::size_t before = read_;
            const State state = state_;
            if (!step()) return false;
            if (read_ == before && state == state_) return true;  // it takes more to go on
        }
    }
    bool finish() override {
        if (state_ != State::content) return state_ != State::headers;  // the last delimiter may be missing
        const bool kept = keep(rest());
        endPart();
        return kept;
    }

private:
    enum class State { preamble, content, behindDelimiter, headers, end };
    static constexpr std::size_t headerLimit = 4096;

    std::string_view rest() const { return std::string_view(bytes_).substr(read_); }  // not looked at yet
    bool step() {
        switch (state_) {
            case State::preamble:
            case State::content: return readContent();
            case State::behindDelimiter:
                if (rest().size() < 2) return true;
                // "--" stands behind the last one.
                if (!rest().starts_with("\r\n") && !rest().starts_with("--")) return false;
                state_ = rest().starts_with("--") ? State::end : State::headers;
                part_ = {};
                read_ += 2;
                return true;
            case State::headers: return readHeader();
            case State::end: read_ = bytes_.size(); return true;
        }
        return false;
    }
    bool readContent() {
        const std::string_view rest = this->rest();
        const auto found = rest.find(delimiter_);
        // What could be the beginning of a delimiter waits for the rest of it.
        const std::size_t sure = found != rest.npos                 ? found
                                 : rest.size() >= delimiter_.size() ? rest.size() - delimiter_.size() + 1
                                                                    : 0;
        const bool kept = state_ == State::preamble || keep(rest.substr(0, sure));
        read_ += sure;
        if (found == rest.npos || !kept) return kept;
        if (state_ == State::content) endPart();
        read_ += delimiter_.size();
        state_ = State::behindDelimiter;
        return true;
    }
    bool readHeader() {
        const std::string_view rest = this->rest();
        const auto end = rest.find("\r\n");
        if (end == rest.npos) return rest.size() <= headerLimit;
        if (end > headerLimit) return false;
        const std::string_view line = rest.substr(0, end);
        read_ += end + 2;
        if (line.empty()) {
            part_.offset = body_.written_;
            state_ = State::content;
            inDisposition_ = false;
            return true;
        }
        constexpr std::string_view disposition = "Content-Disposition:";
        const bool folded = startsWithBlank(line);
        if (!folded) inDisposition_ = startsWithNoCase(line, disposition);
        if (inDisposition_) readDisposition(line.substr(folded ? 0 : disposition.size()));
        return true;
    }
    // form-data; name="field"; filename="report.pdf"
    void readDisposition(std::string_view text) {
        while (!text.empty()) {
            bool quoted = false;
            std::size_t end = 0;
            for (; end < text.size() && (quoted || text[end] != ';'); ++end) quoted ^= text[end] == '"';
            const std::string_view parameter = trim(text.substr(0, end));
            text.remove_prefix(std::min(end + 1, text.size()));
            const auto equals = parameter.find('=');
            if (equals == parameter.npos) continue;
            std::string_view value = trim(parameter.substr(equals + 1));
            if (value.size() >= 2 && value.front() == '"' && value.back() == '"')
                value = value.substr(1, value.size() - 2);
            const std::string_view name = trim(parameter.substr(0, equals));
            if (equalsNoCase(name, "name")) part_.name = truncateString(value, uploadNameLimit);
            if (equalsNoCase(name, "filename")) {
                part_.isFile = true;
                const std::string_view last = getFileNamePart(value);
                part_.fileName = truncateString(last.empty() ? value : last, uploadNameLimit);
            }
        }
    }
    bool keep(std::string_view bytes) {
        part_.length += bytes.size();
        return body_.write(bytes);
    }
    void endPart() {
        if (part_.name.empty()) return;
        if (!part_.isFile && body_.fields_.size() < fieldLimit) body_.fields_.push_back(part_);
        if (body_.uploads_.size() < uploadLimit) body_.uploads_.push_back(std::move(part_));
    }

    const std::string delimiter_;
    State state_ = State::preamble;
    std::string bytes_ = "\r\n";  // the first delimiter needs no line end of its own
    std::size_t read_ = 0;        // how much of it is done with
    bool inDisposition_ = false;
    Part part_;
};

HTTPBody::HTTPBody(std::string_view tempFolder, Expected expected)
    : tempFolder_(tempFolder), expected_(std::move(expected)) {
    switch (expected_.kind) {
        case HTTPBodyKind::urlEncoded: reader_ = std::make_unique<FormReader>(*this); break;
        case HTTPBodyKind::multipart: reader_ = std::make_unique<MultipartReader>(*this); break;
        case HTTPBodyKind::other: reader_ = std::make_unique<PlainReader>(*this); break;
    }
}
HTTPBody::~HTTPBody() {
    spool_.close();
    if (!spoolName_.empty()) (void)platform::removeFile(spoolName_);
}

std::size_t HTTPBody::feed(std::string_view bytes) {
    bytes = bytes.substr(0, std::size_t(std::min<std::uint64_t>(bytes.size(), expected_.length - received_)));
    received_ += bytes.size();
    failed_ = failed_ || !reader_->take(bytes);
    if (isComplete() && !failed_) {
        failed_ = !reader_->finish() || (spool_.isOpen() && !spool_.close());
        reader_.reset();
    }
    return bytes.size();
}

bool HTTPBody::write(std::string_view bytes) {
    written_ += bytes.size();
    if (!spool_.isOpen()) {
        if (memory_.size() + bytes.size() <= memoryLimit) {
            memory_.append(bytes);
            return true;
        }
        const auto name = platform::makeTemporaryFile(tempFolder_, "");
        if (!name) return false;
        spoolName_ = *name;
        if (!spool_.open(spoolName_, FileOpen::createEmpty) || !spool_.write(memory_)) return false;
        memory_ = {};
    }
    return spool_.write(bytes);
}

platform::Cause HTTPBody::whyUnreadable() const {
    if (spoolName_.empty()) return {};
    const platform::File file(spoolName_, FileOpen::read);
    return file.isOpen() && file.size() != written_ ? platform::Cause::malformed() : file.whyNotOpen();
}

bool HTTPBody::copy(std::uint64_t offset, std::uint64_t length, const std::function<bool(std::string_view)>& to) const {
    if (spoolName_.empty()) return to(std::string_view(memory_).substr(offset, length));
    platform::File file;
    if (!file.open(spoolName_, FileOpen::read) || !file.seek(offset)) return false;
    std::array<char, 65536> block;
    while (length > 0) {
        const auto count = file.read(block.data(), std::size_t(std::min<std::uint64_t>(block.size(), length)));
        if (!count || *count == 0 || !to({block.data(), *count})) return false;
        length -= *count;
    }
    return true;
}

std::uint64_t HTTPBody::getFieldsSize() const {
    std::uint64_t size = 0;
    for (const Field& field : fields_) size += field.length;
    return size;
}

std::optional<std::size_t> HTTPBody::findField(std::string_view name) const {
    const auto found =
        std::find_if(fields_.begin(), fields_.end(), [&](const Field& f) { return equalsNoCase(f.name, name); });
    return found == fields_.end() ? std::nullopt : std::optional(std::size_t(found - fields_.begin()));
}

std::optional<std::string> HTTPBody::readFieldAt(std::size_t index) const {
    std::string value;
    value.reserve(std::size_t(fields_[index].length));
    const auto append = [&](std::string_view bytes) {
        value.append(bytes);
        return true;
    };
    if (!copy(fields_[index].offset, fields_[index].length, append)) return {};
    value.resize(std::min(value.find('\0'), value.size()));
    return value;
}

HTTPBody::Upload HTTPBody::getUpload(std::size_t index) const {
    const Part& part = uploads_[index];
    return {part.name, part.fileName, part.length};
}

std::optional<std::size_t> HTTPBody::findUpload(std::string_view fieldName) const {
    const auto found =
        std::find_if(uploads_.begin(), uploads_.end(), [&](const Part& p) { return equalsNoCase(p.name, fieldName); });
    return found == uploads_.end() ? std::nullopt : std::optional(std::size_t(found - uploads_.begin()));
}

bool HTTPBody::saveUpload(std::size_t index, std::string_view path) const {
    // What came alone need not be written twice.
    if (!spoolName_.empty() && uploads_[index].length == written_)
        return (platform::fileIsAbsent(path) || platform::removeFile(path)) && platform::linkOrCopy(spoolName_, path);
    platform::File file;
    return file.open(path, FileOpen::createEmpty) && copy(uploads_[index].offset, uploads_[index].length,
                                                          [&](std::string_view bytes) { return file.write(bytes); });
}

std::optional<std::size_t> POSTReader::find(std::string_view name) const {
    const auto index = body_.findField(name);
    return index && body_.getFieldSize(*index) <= limit_ ? index : std::nullopt;
}

std::string POSTReader::getField(std::string_view name) const {
    const auto index = find(name);
    return index ? getFieldAt(*index) : std::string();
}

bool POSTReader::readField(std::string_view name, std::string& out) const {
    std::string value = getField(name);
    if (value.empty()) return false;
    out = std::move(value);
    return true;
}

bool POSTReader::isFieldTrue(std::string_view name) const { return equalsNoCase(getField(name), "true"); }

std::string POSTReader::getFieldAt(std::size_t index) const {
    if (body_.getFieldSize(index) > limit_) return {};
    if (auto value = body_.readFieldAt(index)) {
        if (ids_ == SessionIds::go) removeSessionIds(*value);
        return std::move(*value);
    }
    throw Unreadable(body_.whyUnreadable().text());
}

}  // namespace ovx
