#pragma once
#include <functional>
#include <mutex>
#include <string>
#include <string_view>

#include "accounts/whole_edit.h"
#include "core/settings/edited_record.h"
#include "remoteadmin/accounts/accounts_api.h"
#include "remoteadmin/fields.h"
namespace ovx {

// One request's edit of the registry. A step that fails has cancelled the edit and written its log line, and `refusal`
// is the reply to it:
//
//     RegistryEdit edit(api);
//     if (!edit.begin("Delete Groups") || !edit.accept(change(edit.session()), ...) || !edit.end("Delete Groups"))
//         return edit.refusal();
//     return edit.succeed("Delete Groups");
class RegistryEdit {
public:
    // Edits take turns, so that what one takes back is nothing that another has answered for. One that may last, and
    // only adds or changes users one by one, makes nobody wait.
    enum class Length { brief, lasting };
    explicit RegistryEdit(RAApi& api, Length length = Length::brief);

    [[nodiscard]] bool begin(std::string_view action, std::string_view details = {});
    EditSession& session() const { return edit_.session(); }

    // Of the stored record that is to be changed.
    [[nodiscard]] bool acceptLoaded(const Status& loaded, std::string_view action, std::string_view details);
    // Whom the form names in a list, "names", to delete them.
    [[nodiscard]] bool takeNames(std::string_view action, RecordKind kind, std::vector<std::string>& names);
    // Some of them may have gone already, but not all.
    [[nodiscard]] bool acceptNames(std::string_view action, RecordKind kind, const std::vector<std::string>& names,
                                   std::string_view domain = {});
    // A change that has a warning is refused too: the database or the disk has not got it.
    [[nodiscard]] bool accept(const AccountChange& change, std::string_view action, std::string_view details,
                              ErrorKeys errors = {});
    [[nodiscard]] bool end(std::string_view action, std::string_view details = {});

    BaseVM refusal() const;
    BaseVM refuse(std::string_view action, std::string_view details, const Status& failure,
                  std::string_view error = saveFailed);
    BaseVM succeed(std::string_view action, std::string_view details = {});

    // What a form makes of the stored record `now`, which had that name when it was shown. `read` takes the form over
    // into a copy, and its refusal is the answer.
    template <class Record, class Read>
    Status takeChanges(Record& now, std::string_view name, Read&& read) {
        EditedRecord<Record> edited = api_.shown().edit(api_.form(), now, name);
        Status taken = read(edited.made);
        if (taken && api_.shown().isOutdated(api_.form(), edited, name)) taken = refuseOutdatedList();
        edited.putInto(now);
        goOn_ = [this, made = std::move(edited.made)](std::string_view newName) mutable {
            api_.shown().goOn(api_.form(), std::move(made), newName);
        };
        return taken;
    }
    // All that follows the save of one record. `kind` is as in "Create Domain", "Update Domain" and "Save Domain".
    BaseVM finishSave(const AccountChange& change, std::string_view kind, bool isNew, std::string_view name,
                      ErrorKeys errors);

    static constexpr std::string_view saveFailed = "errorSaveFailed", loadFailed = "errorLoadFailed",
                                      inUse = "errorInUse";

private:
    bool fail(std::string_view action, std::string_view details, const Status& failure, std::string_view error);

    RAApi& api_;
    std::unique_lock<std::mutex> turn_;
    WholeEdit edit_;
    std::string_view error_ = saveFailed;
    bool isLocked_ = false;                            // by another process
    std::function<void(std::string_view name)> goOn_;  // once it is saved
    JsonValue why_;  // for the error's sentence: who needs a record that was to go, or which entry is faulty
};

// Deletes the users or the lists of a domain that the form names, with commas between them.
using DeleteMany = AccountChange (EditSession::*)(const EditSession::Names&, std::string_view, bool);
BaseVM deleteFromDomain(RAApi& api, std::string_view action, RecordKind kind, DeleteMany deleteMany);

ErrorKeys userErrors();  // what the registry may say of a user

// "a.com (3 deleted)"
std::string withCount(std::string_view details, std::size_t count, std::string_view what);
inline std::string groupOrDefault(const std::string& posted) {
    return posted.empty() ? std::string(defaultGroupName) : posted;
}

}  // namespace ovx
