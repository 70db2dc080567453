#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "platform/child_process.h"
class QWidget;
namespace ovx {

struct FileBrowseFilter {
    std::string description, extension;  // without its dot
};
using FileBrowseFilters = std::vector<FileBrowseFilter>;  // none: all files

// The link with the program "browse", which shows the desktop's file dialog apart from the server and leaves the chosen
// path in a file. Whoever drops it ends that program.
class FileBrowse {
public:
    ~FileBrowse() { reset(); }

    [[nodiscard]] bool startOpen(const FileBrowseFilters& filters, std::string_view defaultExtension);
    [[nodiscard]] bool startSave(const FileBrowseFilters& filters, std::string_view defaultExtension,
                                 std::string_view initialFile);
    int descriptor() const { return browse_.descriptor(); }  // readable once it has ended
    bool checkResult();                                      // true from then on
    bool wasChosen() const { return !chosenPath_.empty(); }
    const std::string& chosenPath() const { return chosenPath_; }
    void reset();

private:
    bool start(char mode, const FileBrowseFilters& filters, std::string_view defaultExtension,
               std::string_view initialFile);

    platform::ChildProcess browse_;
    std::string resultFile_, chosenPath_;
};

// Each is true, and has replaced `path` by a native one, when something was chosen. The owner waits meanwhile.
bool browseToOpen(QWidget* owner, std::string& path, const FileBrowseFilters& filters = {},
                  std::string_view defaultExtension = {});
bool browseToSave(QWidget* owner, std::string& path, const FileBrowseFilters& filters,
                  std::string_view defaultExtension, std::string_view initialFile = {});
bool browseForFolder(QWidget* owner, std::string& path);  // it begins there

}  // namespace ovx
