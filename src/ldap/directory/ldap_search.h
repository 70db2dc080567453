#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "ldap/directory/directory_file.h"
#include "platform/files.h"
namespace ovx {

// Walks through a directory file, one record at a time. It stays with the file that it opened, whatever takes its
// place.
class LDAPSearch {
public:
    // Before the first record. Of each it reads the fields wanted, and all when that is no dearer.
    platform::Done open(std::string_view path, directory::Fields wanted);

    [[nodiscard]] bool next();                                   // false at the end, and when `failure` tells why
    [[nodiscard]] bool loadRecord();                             // brings the fields that were not wanted
    const directory::Record& record() const { return record_; }  // until the next of these calls
    // Brings a whole record from its place once more, after the walk.
    std::uint32_t place() const { return recordOffset_; }
    [[nodiscard]] bool loadRecordAt(std::uint32_t place);
    platform::Cause failure() const { return failure_; }

private:
    // What is at hand of one span of the file.
    struct Window {
        directory::Span span;
        std::uint64_t end = 0;  // in the file, of `bytes`
        std::string bytes = {};
        std::string_view ahead = {};  // the end of `bytes`, still to be read
    };
    struct Section {
        directory::Field field;
        Window window;
    };
    bool fill(Window& window, std::size_t least) { return window.ahead.size() >= least || readOn(window); }
    bool readOn(Window& window);
    bool moveTo(Window& window, std::uint64_t offset);
    bool fail(platform::Cause cause);

    platform::File file_;
    std::vector<Section> sections_;  // none when whole records are read
    Window records_;
    std::uint32_t left_ = 0, recordOffset_ = 0;
    directory::Record record_;
    platform::Cause failure_;
};

}  // namespace ovx
