// Shows the desktop's dialog for opening or saving a file, apart from the server, and leaves the answer in a file: the
// chosen path and CR LF, or nothing.
//
//     browse @Ocsv@@Comma Separated (*.csv)|*.csv|@RESULT        "O" or "S", and the default extension
//     browse @Scsv@users.csv@@RESULT                             a proposal, and all files
#include <QFileDialog>
#include <optional>

#include "core/jobs/program_start.h"
#include "gui/display.h"
#include "platform/files.h"
namespace ovx {
namespace {

struct BrowseOrder {
    bool saves;
    QString defaultExtension, initialFile;
    QStringList filters;  // "Description (*.extension)"
    std::string resultFile;
};

std::optional<BrowseOrder> parseOrder(std::string_view line) {
    QStringList fields;  // the first is what stands before the order
    while (fields.size() < 4) {
        const std::size_t end = line.find('@');
        if (end == line.npos) return {};
        fields << QString::fromUtf8(line.data(), qsizetype(end));
        line.remove_prefix(end + 1);
    }
    if (line.empty()) return {};

    BrowseOrder order{fields[1].startsWith('S'), fields[1].mid(1), fields[2], {}, std::string(line)};
    if (order.defaultExtension.startsWith('.')) order.defaultExtension.remove(0, 1);
    const QStringList parts = fields[3].split('|');  // a description, then its pattern
    for (qsizetype i = 0; i + 1 < parts.size(); i += 2) {
        const QString pattern = "(" + QString(parts[i + 1]).replace(';', ' ') + ")";
        order.filters << (parts[i].endsWith(pattern) ? parts[i] : parts[i] + " " + pattern);
    }
    if (order.filters.isEmpty()) order.filters << "All Files (*)";  // here many have no dot
    return order;
}

std::string askForPath(const BrowseOrder& order) {
    std::string whyNot;
    const auto application = openDisplay(whyNot);
    if (!application) return {};
    QFileDialog dialog(nullptr, order.saves ? "Save As" : "Open");
    dialog.setAcceptMode(order.saves ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
    dialog.setFileMode(order.saves ? QFileDialog::AnyFile : QFileDialog::ExistingFile);
    dialog.setNameFilters(order.filters);
    dialog.setDefaultSuffix(order.defaultExtension);
    if (order.saves) dialog.selectFile(order.initialFile);
    return dialog.exec() == QDialog::Accepted ? dialog.selectedFiles().value(0).toStdString() : std::string();
}

}  // namespace
}  // namespace ovx

int main(int count, char** arguments) {
    const auto order = ovx::parseOrder(ovx::joinArguments(count, arguments));
    if (!order) return 1;
    const std::string path = ovx::askForPath(*order);
    return ovx::platform::replaceFile(order->resultFile, path.empty() ? "" : path + "\r\n") ? 0 : 1;
}
