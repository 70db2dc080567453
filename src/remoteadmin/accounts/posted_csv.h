#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "core/files/csv_file.h"
#include "remoteadmin/ra_api.h"
namespace ovx {

// The CSV file of a request, open for reading. The copy of an uploaded one goes with this.
class PostedCsv {
public:
    explicit PostedCsv(RAApi& api) : api_(api) {}
    ~PostedCsv();
    PostedCsv(const PostedCsv&) = delete;
    PostedCsv& operator=(const PostedCsv&) = delete;

    [[nodiscard]] std::string_view openUpload();  // that of the field "file"; answers an error's key, or nothing
    [[nodiscard]] bool openOnServer(std::string_view path);

    const std::string& name() const { return name_; }  // as the administrator knows it
    const std::shared_ptr<SettingsFileCSV>& file() const { return file_; }
    // What a field may be mapped to: nothing, or one of the columns, by its number or by its title.
    JsonValue listColumns(bool byIndex) const;

private:
    RAApi& api_;
    std::string name_, copy_;
    const std::shared_ptr<SettingsFileCSV> file_ = std::make_shared<SettingsFileCSV>();
};

// An import is posted twice: to learn the file's columns, and to take its rows.
bool isCommitPhase(const RAApi& api);
enum ImportStage : int { chooseColumns = 2, columnsFit = 3, rowsTaken = 4 };

}  // namespace ovx
