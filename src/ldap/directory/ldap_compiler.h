#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/files/file_access.h"
#include "core/result.h"
#include "ldap/directory/directory_file.h"
#include "records/store/address_book_entry.h"
namespace ovx {

// Gathers cards, one for each address, and writes them as a directory file.
class LDAPCompiler {
public:
    explicit LDAPCompiler(std::uint32_t largestFile = UINT32_MAX) : largestFile_(largestFile) {}

    // A card that is refused leaves the others as they are. Once the file would be too large nothing more is taken.
    Status addEntry(const AddressBookEntry& card);
    std::size_t entryCount() const { return places_.size(); }
    std::size_t conflictCount() const { return conflicts_; }  // cards whose address was taken

    // Until the new file is whole and flushed the old one stands at the path; whoever has that open keeps it.
    Status finish(std::string_view path) const;

private:
    platform::Done write(std::string_view path) const;
    directory::Header header() const;
    std::vector<std::string_view> sortedRecords() const;

    const std::uint32_t largestFile_;
    std::string records_;                                      // as the file has them, in the order of their coming
    std::unordered_map<std::string, directory::Span> places_;  // among those, by address in small letters
    std::array<std::uint64_t, directory::fieldCount> sectionSizes_{};
    std::uint64_t fileSize_ = directory::headerSize;
    std::size_t conflicts_ = 0;
};

}  // namespace ovx
