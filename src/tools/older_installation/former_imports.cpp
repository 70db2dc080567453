#include "tools/older_installation/former_imports.h"

#include <charconv>
#include <string>
namespace ovx {

FormerImports::FormerImports() {
    FileAccessTxt list;
    if (const auto opened = list.open(file); opened)
        for (std::string line; list.readLine(line);) {
            std::size_t number = 0;
            if (std::from_chars(line.data(), line.data() + line.size(), number, 16).ec == std::errc())
                known_.insert(number);
        }
    else if (!opened.isAbsent())
        status_ = {MessageId::importCopyFailed, opened.cause()};
    if (list.hasFailed()) status_ = {MessageId::importCopyFailed, list.cause()};
    if (!status_) return;
    // Lists were once written without a word about settings, which came each time.
    broughtSettings_ = brought(settings) || (!known_.empty() && !brought(begun));
}

void FormerImports::begin() {
    (void)list_.open(file, FileOpen::append);
    if (!broughtSettings_) note(begun);
}

void FormerImports::note(std::string_view thing) {
    const std::size_t number = HashNoCase()(thing);
    char text[16];
    if (!known_.contains(number))
        (void)list_.writeLine({text, std::to_chars(text, text + sizeof text, number, 16).ptr});
}

}  // namespace ovx
