#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/outcome.h"
namespace ovx {

// The archive of the system's backups: files with their paths and times, and behind them further archives as nested
// parts. One object writes (`begin` ... `finish`) or reads (`open` ...).
class FilePack {
public:
    // An archive grows in `workFolder`: where that is its target's folder, each byte is written once.
    explicit FilePack(std::string_view workFolder = {});
    ~FilePack();
    FilePack(FilePack&&) noexcept;
    FilePack& operator=(FilePack&&) noexcept;

    platform::Done begin(std::string_view title, std::string_view info);
    // Fails for a file that cannot be read, is too large for a part, has a path over 256 characters or shrinks
    // meanwhile. Where the archive itself cannot be written, it is given up.
    platform::Done addFile(std::string_view path);
    [[nodiscard]] bool addFolder(std::string_view path, bool recursive, const std::vector<std::string>& exclude = {});
    [[nodiscard]] bool addPart(std::string_view archive);
    // Files that are added between these two make a part. One that would grow beyond `most` bytes goes on in another
    // of the same title.
    platform::Done beginPart(std::string_view title, std::string_view info, std::uint32_t most = UINT32_MAX);
    platform::Done endPart();
    platform::Done finish(std::string_view target, bool overwrite);  // the old target stays until the new one is whole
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

        // Has the last word on each file, by its absolute path with the links among its folders resolved.
        enum class Verdict { write, skip, refuse, isThere, giveUp };  // the last three are failures
        std::function<Verdict(const std::string& path)> judge = {};
        // May change what was extracted for a path before it takes its place; a failure refuses it.
        std::function<platform::Done(const std::string& path, const std::string& extracted)> amend = {};
        bool ignoresCase = false;  // a folder that is there in other letters is the one that is meant
        // Answers where a stored folder is now. It counts where that is allowed, and otherwise the stored one does.
        std::function<std::string(const std::string& folder)> moved = {};
        // Answers the path that a file gets instead, in the same folder, once it may be written.
        std::function<std::string(const std::string& path)> renamed = {};
    };
    // True when all files came; else it tells of the first that did not.
    struct Extracted {
        platform::Cause failure = {};
        std::string file = {};  // as the archive names it; empty when that itself is at fault
        explicit operator bool() const { return !failure; }
    };
    // The files of one level are written beside their places and flushed together, and only then get their names:
    // whatever happens, each is old or new.
    Extracted extractEntry(std::uint32_t index, bool overwrite, const Destination& to);
    Extracted extractAll(bool overwrite, bool recursive, const Destination& to);

    void reset();

private:
    class Writer;
    struct Reader;
    class Extraction;
    platform::Done unlessBroken(platform::Done done);
    Extracted extractLevel(bool overwrite, bool recursive, const Destination& to, unsigned depth);

    std::string workFolder_;
    std::unique_ptr<Writer> writer_;
    std::unique_ptr<Reader> reader_;
};

}  // namespace ovx
