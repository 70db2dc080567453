// A stranger's backup archive is listed and extracted. Nothing may leave its folder, stay half or be larger than the
// archive.
#include <cstdint>
#include <cstdlib>

#include "core/files/file_pack.h"
#include "core/files/folders.h"
#include "core/text/strings.h"
#include "testing/test_folder.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace ovx;
    const auto check = [](bool holds) {
        if (!holds) std::abort();
    };
    const TestFolder folder;
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    check(platform::File(folder / "archive", platform::File::Open::createNew).write(bytes));
    FilePack archive;
    if (!archive.open(folder / "archive")) return 0;
    for (std::uint32_t i = 0; i < archive.getPartCount() && archive.getPartTitle(i); ++i)
        check(archive.getPartLength(i) < size);
    (void)archive.extractAll(true, true, {folder / "deep\\out", {}});

    std::uint64_t written = 0;
    const auto look = [&](const std::string& file) {
        if (file == "archive") return true;
        check(file.starts_with("deep\\out\\") &&
              (!containsText(file, "\\.unpacked-") || containsText(bytes, ".unpacked-")));
        written += platform::getFileSize(folder / file).value_or(0);
        return true;
    };
    check(walkFolder(folder.path(), look, [](const std::string&) { return true; }) && written < size);
    return 0;
}
