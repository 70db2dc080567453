#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files.h"
namespace ovx {

// The archive of the system's backups: files with their paths and times, and finished archives as nested parts. One
// object writes (`begin` ... `finish`) or reads (`open` ...).
class FilePack {
public:
    explicit FilePack(std::string_view workFolder);  // for its temporary files
    ~FilePack();
    FilePack(FilePack&&) noexcept;
    FilePack& operator=(FilePack&&) noexcept;

    [[nodiscard]] bool begin(std::string_view title, std::string_view info);
    // False for a file that cannot be read, is 4 GiB or larger, has a path over 256 characters or shrinks meanwhile.
    [[nodiscard]] bool addFile(std::string_view path);
    [[nodiscard]] bool addFolder(std::string_view path, bool recursive, const std::vector<std::string>& exclude = {});
    [[nodiscard]] bool addPart(std::string_view archive);
    [[nodiscard]] bool finish(std::string_view target,
                              bool overwrite);  // the old target stays until the new one is whole
    std::optional<std::string> finishToTempFile();
    bool isBuilding() const;

    [[nodiscard]] bool open(std::string_view path);
    std::string getTitle() const;
    std::string getInfo() const;
    std::string getTimeStamp() const;
    std::uint32_t getFileCount() const;
    std::uint32_t getPartCount() const;
    std::optional<std::string> getPartTitle(std::uint32_t index);
    std::optional<std::uint32_t> getPartLength(std::uint32_t index);
    std::optional<std::uint32_t> getPartFileCount(std::uint32_t index);
    std::optional<FilePack> openPart(std::uint32_t index);

    // Where extracted files may go. Stored paths come from the archive and are not trusted.
    struct Destination {
        std::string folder;                     // stored paths are put below it; or, when it is empty,
        std::vector<std::string> allowedRoots;  // the stored paths themselves count, below these folders only
    };
    [[nodiscard]] bool extractEntry(std::uint32_t index, bool overwrite, const Destination& to);
    [[nodiscard]] bool extractAll(bool overwrite, bool recursive, const Destination& to);

    void reset();

private:
    struct Writer;
    struct Reader;
    bool extractLevel(bool overwrite, bool recursive, const Destination& to, unsigned depth);
    std::string workFolder_;
    std::unique_ptr<Writer> writer_;
    std::unique_ptr<Reader> reader_;
};

}  // namespace ovx
