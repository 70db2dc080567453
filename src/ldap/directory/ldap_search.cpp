#include "ldap/directory/ldap_search.h"

#include <algorithm>

namespace ovx {
using namespace directory;
using platform::Cause;

namespace {
constexpr std::size_t readBlock = 32768, mostSections = 6;
}

platform::Done LDAPSearch::open(std::string_view path, Fields wanted) {
    *this = {};
    if (const auto opened = file_.open(platform::findAnyCase(path), platform::File::Open::read); !opened) return opened;
    Window start{{0, headerSize}};
    if (!readOn(start)) return failure_;
    const auto header = Header::parse(start.ahead, file_.size());
    if (!header) return Cause::malformed();

    left_ = header->count;
    records_ = {header->records, header->records.offset};
    if (wanted.count() > mostSections) return {};
    for (std::size_t field = 0; field < fieldCount; ++field)
        if (wanted[field])
            sections_.push_back({Field(field), {header->sections[field], header->sections[field].offset}});
    return {};
}

bool LDAPSearch::next() {
    if (left_ == 0) return false;
    --left_;
    if (sections_.empty()) {
        if (!fill(records_, longestRecord)) return false;
        recordOffset_ = std::uint32_t(records_.end - records_.ahead.size());
        return takeRecord(records_.ahead, record_) || fail(Cause::malformed());
    }
    for (auto& [field, window] : sections_) {
        if (!fill(window, longestIndexEntry)) return false;
        if (!takeIndexEntry(window.ahead, record_[field], recordOffset_)) return fail(Cause::malformed());
    }
    return true;
}

bool LDAPSearch::loadRecord() { return sections_.empty() || loadRecordAt(recordOffset_); }
bool LDAPSearch::loadRecordAt(std::uint32_t place) {
    return moveTo(records_, place) && fill(records_, longestRecord) &&
           (takeRecord(records_.ahead, record_) || fail(Cause::malformed()));
}

// Adds a block to what is ahead, or what is left of the span.
bool LDAPSearch::readOn(Window& window) {
    const std::size_t kept = window.ahead.size();
    const auto wanted = std::size_t(std::min<std::uint64_t>(readBlock, window.span.end() - window.end));
    if (wanted == 0) return true;
    window.bytes.erase(0, window.bytes.size() - kept);
    window.bytes.resize(kept + wanted);
    window.ahead = window.bytes;
    if (const auto moved = file_.seek(window.end); !moved) return fail(moved.cause());
    const auto got = file_.read(window.bytes.data() + kept, wanted);
    if (got != wanted) return fail(got ? Cause::malformed() : got.cause());
    window.end += wanted;
    return true;
}

bool LDAPSearch::moveTo(Window& window, std::uint64_t offset) {
    if (offset < window.span.offset || offset >= window.span.end()) return fail(Cause::malformed());
    if (offset <= window.end && window.end - offset <= window.bytes.size()) {
        window.ahead = std::string_view(window.bytes).substr(window.bytes.size() - std::size_t(window.end - offset));
    } else {
        window.bytes.clear();
        window.ahead = {};
        window.end = offset;
    }
    return true;
}

bool LDAPSearch::fail(Cause cause) {
    failure_ = cause;
    left_ = 0;
    return false;
}

}  // namespace ovx
