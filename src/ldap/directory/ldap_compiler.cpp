#include "ldap/directory/ldap_compiler.h"

#include <algorithm>
#include <mutex>

#include "core/files/paths.h"
#include "core/text/strings.h"
namespace ovx {
using namespace directory;

namespace {

Record recordOf(const AddressBookEntry& card) {
    Record record;
    auto next = record.begin();
    AddressBookEntry::eachField(card, [&](std::string_view, const auto& text) { *next++ = text.str(); });
    return record;
}

}  // namespace

Status LDAPCompiler::addEntry(const AddressBookEntry& card) {
    if (fileSize_ > largestFile_) return MessageId::accessFailed;
    if (const Status valid = card.validate(); !valid) return valid;
    const std::string address = joinAddress(card.userId.str(), card.domainComponent.str());
    if (card.userId.empty() || card.domainComponent.empty() || !isValidEmailAddress(address))
        return MessageId::invalidRecord;
    const auto [place, isNew] = places_.try_emplace(toLowerCase(address));
    if (!isNew) {
        ++conflicts_;
        return MessageId::recordEmailAlreadyExists;
    }

    const Record record = recordOf(card);
    const std::size_t start = records_.size();
    appendRecord(records_, record);
    place->second = {std::uint32_t(start), std::uint32_t(records_.size() - start)};
    fileSize_ += place->second.size;
    for (std::size_t field = 0; field < fieldCount; ++field) {
        sectionSizes_[field] += indexEntryStart + record[field].size();
        fileSize_ += indexEntryStart + record[field].size();
    }
    return {};
}

Status LDAPCompiler::finish(std::string_view path) const {
    if (fileSize_ > largestFile_) return {MessageId::accessFailed, "the file would be too large"};

    // One name for all attempts, so that kills leave no pile of files behind; two compiles therefore take turns.
    static std::mutex besideLock;
    std::scoped_lock hold(besideLock);
    const std::string target = platform::findAnyCase(path), beside = target + ".new";
    platform::Done done = write(beside);
    if (done) done = platform::renameOver(beside, target);
    if (done)
        (void)platform::flushFolder(getFolderPart(target));  // without it a power cut brings the old one back
    else
        (void)platform::removeFile(beside);
    return statusOf(done, MessageId::accessFailed);
}

platform::Done LDAPCompiler::write(std::string_view path) const {
    BufferedFile file;
    if (const auto opened = file.open(path, FileOpen::createEmpty); !opened) return opened;
    const Header head = header();
    const std::vector<std::string_view> sorted = sortedRecords();
    (void)file.write(head.bytes());

    std::vector<std::string_view> rests = sorted;  // each section takes one more field from every record
    std::string entry;
    for (std::size_t field = 0; field < fieldCount && !file.hasFailed(); ++field) {
        std::uint32_t offset = head.records.offset;
        for (std::size_t i = 0; i < sorted.size(); offset += std::uint32_t(sorted[i++].size())) {
            std::string_view text;
            (void)takeText(rests[i], 1, text);
            entry.clear();
            appendIndexEntry(entry, text, offset);
            (void)file.write(entry);
        }
    }
    for (const std::string_view record : sorted) (void)file.write(record);
    (void)file.flush(true);
    return file.cause();
}

Header LDAPCompiler::header() const {
    Header head;
    head.count = std::uint32_t(places_.size());
    std::uint32_t offset = headerSize;
    for (std::size_t field = 0; field < fieldCount; offset += head.sections[field++].size)
        head.sections[field] = {offset, std::uint32_t(sectionSizes_[field])};
    head.records = {offset, std::uint32_t(records_.size())};
    return head;
}

std::vector<std::string_view> LDAPCompiler::sortedRecords() const {
    std::vector<std::pair<std::string_view, Span>> byAddress(places_.begin(), places_.end());
    std::sort(byAddress.begin(), byAddress.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    std::vector<std::string_view> sorted;
    sorted.reserve(byAddress.size());
    for (const auto& [address, place] : byAddress) sorted.emplace_back(records_.data() + place.offset, place.size);
    return sorted;
}

}  // namespace ovx
