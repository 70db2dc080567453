#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/files/file_access.h"
namespace ovx {

// Reads and writes the comma-separated files of users and address books. The reader takes bare and quoted fields, any
// charset, and commas, semicolons or tabs, whichever separate the first row; the writer always writes one strict form.
// The first row names the columns. A text
// that a spreadsheet would run as a formula is written with an apostrophe before it, which the reader takes away again.
class SettingsFileCSV {
public:
    ~SettingsFileCSV() { closeWrite(); }

    [[nodiscard]] bool openRead(std::string_view path);  // false also for more than 1,000 columns
    void close();
    bool isOpen() const { return in_.isOpen(); }
    bool isUtf16() const { return isUtf16_; }  // then its rows are unreadable
    bool hasBadHeader() const;  // one column, or one without a name or with an address for it: that is data
    std::size_t getColumnCount() const { return header_.size(); }
    std::string getColumnName(std::size_t index) const;
    bool findColumn(std::string_view name, std::size_t& index) const;
    bool readNextRow();                                              // false at the end
    platform::Cause whyReadingEnded() const { return in_.cause(); }  // none at the end of the file
    bool useHeaderAsRow();                                           // when the first line was data after all
    std::string getField(std::size_t index) const;
    std::uint32_t getRowCount() const { return rowCount_; }

    [[nodiscard]] bool openWrite(std::string_view path);
    [[nodiscard]] bool addHeaderField(std::string_view text);
    [[nodiscard]] bool addField(std::string_view text);  // false beyond the header's columns
    [[nodiscard]] bool endRow();
    bool closeWrite();  // a row that was not ended is written without its line end

private:
    bool readRow(std::vector<std::string>& row, std::size_t mostFields);
    bool takeRow(std::vector<std::string> row);
    bool addPending(std::string_view text);
    bool writePending(std::string_view lineEnd);

    FileAccessBuf in_, out_;
    std::vector<std::string> header_, row_, pending_;
    std::uint32_t rowCount_ = 0;
    char separator_ = ',';
    std::size_t headerColumns_ = 0, pendingBytes_ = 0;
    bool headerPhase_ = true, isUtf16_ = false;
};

std::string cleanCsvField(std::string_view field);  // one line: NUL and line ends become blanks

}  // namespace ovx
