#pragma once
#include <algorithm>
#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <typeindex>
#include <unordered_map>
#include <utility>

#include "core/settings/edited_record.h"
#include "http/http_api.h"
#include "http/http_body.h"
namespace ovx {

// What the pages of a session have shown. A page stays open while others change the same record, so what comes back
// from it is held against what it was filled with: only the difference is a change.
//
//     GET     shown.show(group);                            // its answer has a token for it, the member "shown"
//     POST    auto edited = shown.edit(form, now);          // which comes back as the field "shown"
//             ...read the form into edited.made; refuse it when `isOutdated`...
//             edited.putInto(now);                          // and save that
//             shown.goOn(form, std::move(edited.made));     // the answer has the next token, for who goes on editing
//
// With a token a form may leave out what nobody has changed. Without one a POST changes what it names. Where the
// session does not know the token, such as one from before the last login, it changes single fields; a list is refused,
// since nobody knows what others have done there since it was shown, and the page shows the record anew.
//
// The records stay here, since they hold passwords and may be large: a token tells nothing. They last as long as the
// session, unless they outgrow its room; then those go that were shown first. Whoever is shown the same again gets the
// same token. The requests of a session run one after the other, so nothing here locks.
class ShownForms {
public:
    static constexpr std::string_view key = "shown";
    static constexpr std::string_view ofNew = "new";  // the token for what is not there yet
    static bool isTokenIn(const POSTReader& form) { return form.hasField(key); }
    // Whether the form says anything of a field: without a token the lack of it says that it is off or empty.
    static bool isToldBy(const POSTReader& form, std::string_view field) {
        return form.hasField(field) || !isTokenIn(form);
    }

    explicit ShownForms(std::size_t room) : room_(room) {}  // in bytes of the answers that showed them

    // `name` tells records of one type apart: a token is good for the record that it was made for alone.
    template <class Record>
    void show(Record record, std::string_view name = {}) {
        keep(std::move(record), name, smallest);
        last_[typeid(Record)] = toBeTold_;
    }

    template <class Record>
    EditedRecord<Record> edit(const POSTReader& form, const Record& now, std::string_view name = {}) const {
        const auto seen = find<Record>(form.getField(key), name);
        return EditedRecord<Record>(seen ? *seen : now);
    }
    // Whether that is a reason to refuse what the form has made.
    template <class Record>
    bool isOutdated(const POSTReader& form, const EditedRecord<Record>& edited, std::string_view name = {}) const {
        const std::string token = form.getField(key);
        return !token.empty() && token != ofNew && !find<Record>(token, name) &&
               changesList(edited.shown(), edited.made);
    }
    static constexpr std::string_view outdated = "errorListOutdated";  // what the page is told then
    template <class Record>
    void goOn(const POSTReader& form, Record made, std::string_view name = {}) {
        const std::string token = form.getField(key);
        const Kept* before = find(token);
        if (before || token == ofNew)
            keep(std::move(made), name, std::max(before ? before->size : 0, smallest + form.body().getFieldsSize()));
    }

    // --- Pages that edit one item of a list: the token tells which one.
    template <class Record>
    void showNew() {
        last_[typeid(Record)] = toBeTold_ = ofNew;
    }
    // Null when the session does not know it.
    template <class Record>
    std::shared_ptr<const Record> find(std::string_view token, std::string_view name = {}) const {
        const Kept* kept = find(token);
        return kept && kept->isOf(typeid(Record), name) ? kept->as<Record>() : nullptr;
    }
    // Who sends none means what the session has looked at last; empty when that is nothing.
    template <class Record>
    std::string lastToken() const {
        const auto last = last_.find(typeid(Record));
        return last == last_.end() ? std::string() : last->second;
    }
    template <class Record>
    void forgetLast() {
        last_.erase(typeid(Record));
    }

    void putTokenInto(FileAnswer& answer);  // once it is made

private:
    static constexpr std::size_t smallest = 4096;  // however little an answer says of it
    struct Kept {
        std::string token, name;
        std::type_index type;
        std::shared_ptr<const void> record;
        std::size_t size;

        bool isOf(std::type_index otherType, std::string_view otherName) const {
            return type == otherType && equalsNoCase(name, otherName);
        }
        template <class Record>
        std::shared_ptr<const Record> as() const {
            return std::static_pointer_cast<const Record>(record);
        }
    };

    const Kept* find(std::string_view token) const;
    template <class Record>
    void keep(Record record, std::string_view name, std::size_t size) {
        const auto same = std::ranges::find_if(
            kept_, [&](const Kept& kept) { return kept.isOf(typeid(Record), name) && *kept.as<Record>() == record; });
        if (same != kept_.end())
            kept_.splice(kept_.begin(), kept_, same);
        else
            add(typeid(Record), name, std::make_shared<const Record>(std::move(record)), size);
        toBeTold_ = kept_.front().token;
    }
    void add(std::type_index type, std::string_view name, std::shared_ptr<const void> record, std::size_t size);

    const std::size_t room_;
    std::size_t size_ = 0;
    std::list<Kept> kept_;                                   // the last shown first
    std::unordered_map<std::type_index, std::string> last_;  // tokens
    std::string toBeTold_;                                   // by the answer that is being made
};

}  // namespace ovx
