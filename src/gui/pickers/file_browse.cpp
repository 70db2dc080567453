#include "gui/pickers/file_browse.h"

#include <QBoxLayout>
#include <QFileDialog>
#include <QLabel>
#include <QRandomGenerator>
#include <QSocketNotifier>

#include "core/time/mail_dates.h"
#include "gui/windows.h"
#include "platform/files.h"
namespace ovx {
namespace {

constexpr std::string_view browseProgram = ".\\browse";

// Keeps its owner waiting as long as "browse" runs. Esc ends both.
class DlgFileBrowse : public QDialog {
public:
    explicit DlgFileBrowse(QWidget* owner) : QDialog(owner) {
        setWindowTitle("Browse file path");
        setAttribute(Qt::WA_ShowWithoutActivating);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(QMargins(3, 1, 3, 1) * fontMetrics().height());
        layout->addWidget(new QLabel("Browsing file path...", this));
    }

    bool run(FileBrowse& browse, bool hasStarted, std::string& path) {
        if (!hasStarted) {
            warn(parentWidget(), "Browse file path",
                 "Unable to open browse window. Some files may be missing from your current installation.\r\n\r\n"
                 "Please re-install the application to replace these files.\r\n"
                 "Please note: all settings will remain intact.");
            return false;
        }
        QSocketNotifier end(browse.descriptor(), QSocketNotifier::Read);
        connect(&end, &QSocketNotifier::activated, this, &QDialog::accept);
        const bool hasEnded = exec() == Accepted;
        end.setEnabled(false);
        if (!hasEnded || !browse.checkResult() || !browse.wasChosen()) return false;
        path = browse.chosenPath();
        return true;
    }
};

}  // namespace

bool FileBrowse::startOpen(const FileBrowseFilters& filters, std::string_view defaultExtension) {
    return start('O', filters, defaultExtension, {});
}
bool FileBrowse::startSave(const FileBrowseFilters& filters, std::string_view defaultExtension,
                           std::string_view initialFile) {
    return start('S', filters, defaultExtension, initialFile);
}

bool FileBrowse::start(char mode, const FileBrowseFilters& filters, std::string_view defaultExtension,
                       std::string_view initialFile) {
    reset();
    if (!platform::fileExists(browseProgram)) return false;
    std::string types, proposal(initialFile);
    for (const auto& [description, extension] : filters)
        if (!description.empty() && !extension.empty())
            types += description + " (*." + extension + ")|*." + extension + "|";
    std::erase(proposal, '@');
    do {
        resultFile_ = "temp\\qb_browse_communication_" + currentTimeStamp() +
                      std::to_string(QRandomGenerator::system()->bounded(1000000)) + ".tmp";
    } while (platform::fileExists(resultFile_));

    const std::string order = std::string{'@', mode} + std::string(defaultExtension) + "@" + proposal + "@" + types +
                              "@" + platform::nativePath(platform::absolutePath(resultFile_));
    if (browse_.start({.arguments = {std::string(browseProgram), order}})) return true;
    resultFile_.clear();
    return false;
}

bool FileBrowse::checkResult() {
    if (resultFile_.empty()) return true;
    if (browse_.isRunning()) return false;
    const std::string answer = platform::readFile(resultFile_).value_or("");
    reset();
    chosenPath_ = answer.substr(0, answer.find_first_of("\r\n"));
    return true;
}

void FileBrowse::reset() {
    chosenPath_.clear();
    if (resultFile_.empty()) return;
    if (browse_.isRunning()) {
        browse_.kill();
        browse_.wait(std::chrono::seconds(1));
    }
    (void)platform::removeFile(resultFile_);
    resultFile_.clear();
}

bool browseToOpen(QWidget* owner, std::string& path, const FileBrowseFilters& filters,
                  std::string_view defaultExtension) {
    FileBrowse browse;
    return DlgFileBrowse(owner).run(browse, browse.startOpen(filters, defaultExtension), path);
}
bool browseToSave(QWidget* owner, std::string& path, const FileBrowseFilters& filters,
                  std::string_view defaultExtension, std::string_view initialFile) {
    FileBrowse browse;
    return DlgFileBrowse(owner).run(browse, browse.startSave(filters, defaultExtension, initialFile), path);
}

bool browseForFolder(QWidget* owner, std::string& path) {
    QFileDialog picker(owner, "Select a Folder",
                       path.empty() ? QString() : toQt(platform::nativePath(platform::absolutePath(path))));
    picker.setFileMode(QFileDialog::Directory);
    picker.setOption(QFileDialog::ShowDirsOnly);
    // A loop of our own: that of a desktop's own dialog would not end with the program.
    QEventLoop loop;
    QObject::connect(&picker, &QDialog::finished, &loop, &QEventLoop::quit);
    picker.setWindowModality(Qt::ApplicationModal);
    picker.show();
    loop.exec();
    if (picker.result() != QDialog::Accepted || picker.selectedFiles().isEmpty()) return false;
    path = picker.selectedFiles().front().toStdString();
    return true;
}

}  // namespace ovx
