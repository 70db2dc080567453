#include <algorithm>
#include <cerrno>

#include "core/files/folders.h"
#include "core/files/pack/pack_format.h"
#include "core/files/paths.h"
#include "core/time/mail_dates.h"
#include "platform/native_paths.h"
namespace ovx {
using namespace pack_format;
using platform::Cause, platform::Done, platform::File;

// Extracts entries of one level. It walks them twice, to write and to name them, and keeps one bit for each.
class FilePack::Extraction {
public:
    Extraction(Reader& reader, bool overwrite, const Destination& to)
        : reader_(reader), overwrite_(overwrite), to_(to), mark_(std::to_string(textToInt64(reader.block.timeStamp))) {
        for (const std::string& root : to.folder.empty() ? to.allowedRoots : std::vector{to.folder})
            roots_.push_back(ensureTrailingBackslash(platform::realPath(root)));
    }

    Extracted run(std::uint32_t first, std::uint32_t end) {
        const auto start = reader_.findEntry(first);
        if (!start) return {Cause::malformed()};
        std::vector<bool> isWritten;
        // An entry whose end is missing ends the walk: nothing can be found behind it.
        for (next_ = *start; first + isWritten.size() < end && !isGivenUp_;) {
            const auto entry = readEntry();
            if (!entry) break;
            isWritten.push_back(write(*entry));
        }
        file_.clear();
        if (first + isWritten.size() < end) note(Cause::malformed());
        if (!isGivenUp_ && !note(platform::flushDisksOf(usedFolders_))) isGivenUp_ = true;
        next_ = *start;
        for (const bool written : isWritten) {
            const auto entry = readEntry();
            if (!entry) return {Cause::malformed()};
            if (written) name(*entry);
        }
        return first_;
    }

private:
    using Verdict = Destination::Verdict;

    std::optional<Entry> readEntry() {  // its bytes come next
        const auto record =
            next_ + entrySize <= reader_.end ? readRecord(*reader_.file, next_, entrySize) : std::nullopt;
        if (!record) return {};
        Entry entry = decodeEntry(*record);
        next_ += entrySize + entry.size;
        if (next_ > reader_.end) return {};
        return entry;
    }

    // Nothing when the entry would leave the folders that it is meant for, be it through a link.
    std::optional<std::string> findPlace(std::string_view stored) {
        const std::string_view name = getFileNamePart(stored), folder = stored.substr(0, stored.size() - name.size());
        if (name.empty() || name == "." || name == "..") return {};
        if (folder != storedFolder_) {
            storedFolder_ = folder;
            std::string path = to_.folder.empty() ? std::string(folder) : ensureTrailingBackslash(to_.folder);
            if (!to_.folder.empty())
                for (const std::string& step : splitString(normalizeFolderPath(folder), '\\'))
                    if (step != "..") path += step + "\\";
            folder_ = realFolder(to_.folder.empty() && to_.moved ? to_.moved(path) : path);
            if (to_.moved && !isAllowed()) folder_ = realFolder(path);
        }
        if (!isAllowed()) return {};
        return folder_ + std::string(name);
    }
    std::string realFolder(const std::string& stored) const {
        const std::string path = platform::absolutePath(stored);
        return ensureTrailingBackslash(platform::realPath(to_.ignoresCase ? platform::findAnyCase(path) : path));
    }
    bool isAllowed() const {
        return std::ranges::any_of(roots_, [&](const std::string& root) { return folder_.starts_with(root); });
    }

    std::string renamed(const std::string& place) const { return to_.renamed ? to_.renamed(place) : place; }

    // The same name each time, so that what a killed extraction left is used up by the next.
    std::string beside() const { return folder_ + ".unpacked-" + mark_ + "-" + std::to_string(next_) + ".tmp"; }

    bool write(const Entry& entry) {
        file_ = entry.path;
        const auto place = findPlace(entry.path);
        const Verdict verdict = !place ? Verdict::refuse : to_.judge ? to_.judge(*place) : Verdict::write;
        if (verdict == Verdict::skip) return false;
        isGivenUp_ = verdict == Verdict::giveUp;
        if (isGivenUp_) return note(Cause(ECANCELED));
        if (verdict == Verdict::refuse) return note(Cause(EPERM));
        if (verdict == Verdict::isThere || (!overwrite_ && !platform::fileIsAbsent(renamed(*place))))
            return note(Cause(EEXIST));
        if (!note(useFolder())) return false;
        if (note(copyTo(beside(), entry)) && (!to_.amend || note(to_.amend(*place, beside())))) return true;
        (void)platform::removeFile(beside());
        return false;
    }

    Done useFolder() {
        if (!usedFolders_.empty() && usedFolders_.back() == folder_) return {};
        const Done made = createFolderPath(folder_);
        if (made) usedFolders_.push_back(folder_);
        return made;
    }

    Done copyTo(const std::string& path, const Entry& entry) {
        File file(path, File::Open::createNew);
        if (file.whyNotOpen().isTaken() && platform::removeFile(path)) (void)file.open(path, File::Open::createNew);
        if (!file.isOpen()) return file.whyNotOpen();
        for (std::size_t left = entry.size; left > 0;) {
            const auto got = reader_.file->read(piece_.data(), std::min(left, piece_.size()));
            if (got.value_or(0) == 0) return got ? Cause::malformed() : got.cause();
            if (const Done put = file.write(std::string_view(piece_).substr(0, *got)); !put) return put;
            left -= *got;
        }
        if (const auto time = timeStampToFileTime(entry.lastWrite, true)) (void)file.setLastWriteTime(*time);
        return {};
    }

    void name(const Entry& entry) {
        file_ = entry.path;
        const auto place = findPlace(entry.path);
        const auto give = overwrite_ ? platform::renameOver : platform::moveFile;
        if (isGivenUp_ || !note(place ? give(beside(), renamed(*place)) : Cause(EPERM)))
            (void)platform::removeFile(beside());
    }

    bool note(Done done) {
        if (first_ && !done) first_ = {done.cause(), file_};
        return done;
    }

    Reader& reader_;
    const bool overwrite_;
    const Destination& to_;
    const std::string mark_;
    std::vector<std::string> roots_, usedFolders_;
    std::uint64_t next_ = 0;                   // where the entry behind the current one begins
    std::optional<std::string> storedFolder_;  // of the current one,
    std::string folder_;                       // and where that leads
    std::string piece_ = std::string(65536, '\0');
    std::string file_;  // the current one, as it is stored
    Extracted first_;   // failure
    bool isGivenUp_ = false;
};

FilePack::Extracted FilePack::extractEntry(std::uint32_t index, bool overwrite, const Destination& to) {
    return index < getFileCount() ? Extraction(*reader_, overwrite, to).run(index, index + 1)
                                  : Extracted{Cause::absent()};
}

FilePack::Extracted FilePack::extractAll(bool overwrite, bool recursive, const Destination& to) {
    return extractLevel(overwrite, recursive, to, 0);
}

FilePack::Extracted FilePack::extractLevel(bool overwrite, bool recursive, const Destination& to, unsigned depth) {
    if (!reader_ || depth > deepestPart) return {Cause::malformed()};
    Extracted all = Extraction(*reader_, overwrite, to).run(0, getFileCount());
    for (std::uint32_t i = 0; recursive && i < getPartCount(); ++i) {
        auto part = openPart(i);
        if (!part) return {Cause::malformed()};
        if (const Extracted one = part->extractLevel(overwrite, true, to, depth + 1); all) all = one;
    }
    return all;
}

}  // namespace ovx
