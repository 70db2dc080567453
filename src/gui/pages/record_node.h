#pragma once
#include <optional>
#include <string>

#include "gui/pages/settings_page.h"
#include "server/mail_server.h"
namespace ovx {

// A node that edits one record of the engine while it is selected. What its pages leave alone stays as others have it
// by the time of the save. A record with a switch "enabled" gives the node its look.
template <class Record>
class RecordNode : public SettingsNode {
public:
    RecordNode(DlgSettings& sheet, std::string caption, Icon icon, std::string helpTopic)
        : SettingsNode(sheet, std::move(caption), icon), helpTopic_(std::move(helpTopic)) {
        setEnabled(isOn(*inForce()));
    }
    std::string helpTopic() const override { return helpTopic_; }

protected:
    virtual void addPages(Record& settings) = 0;
    // Hands what is to be saved to the engine. What it changes in that is taken over when it was saved.
    virtual Status update(Record& settings) { return server().updateSettings(settings); }
    virtual std::optional<MessageId> findWarning(const Record&) const { return {}; }  // about what was saved

    Record& working() { return edited_->made; }
    std::shared_ptr<const Record> inForce() const { return server().template getSettings<Record>(); }

    // It is asked at every keystroke, so what can be typed is compared before any long list.
    bool isUnchanged() const override {
        return typedValuesOf(edited_->made) == typedValuesOf(edited_->shown()) && edited_->made == edited_->shown();
    }
    bool apply() override {
        if (!save()) return false;
        sheet().reinitialiseIfRequired();
        return true;
    }
    bool save() {
        const Status saved = server().saveEdited(*edited_, [this](Record& settings) { return update(settings); });
        if (!saved) {
            showSaveError(saved);
            return false;
        }
        const Record& settings = edited_->shown();
        setEnabled(isOn(settings));
        if (const auto warning = findWarning(settings)) sheet().showMessageCode(*warning, "Warning");
        return true;
    }

private:
    static bool isOn(const Record& settings) {
        if constexpr (requires { settings.enabled; }) return settings.enabled;
        return true;
    }

    static std::string typedValuesOf(const Record& settings) {
        std::string all;
        Record::eachField(settings, [&]<class Value>(std::string_view, const Value& value, auto...) {
            if constexpr (std::same_as<Value, unsigned> || std::same_as<Value, int>) all += std::to_string(value);
            if constexpr (std::same_as<Value, std::string>) all += value;
            if constexpr (requires { value.str(); }) all += value.str();
            if constexpr (requires { all += value.text; }) all += value.text;
        });
        return all;
    }

    bool createPages() final {
        (void)server().template loadChangedSettings<Record>();  // a save asks again, and tells why it cannot be
        edited_.emplace(*inForce());
        setEnabled(isOn(working()));
        addPages(working());
        return true;
    }
    void releasePages() final { edited_.reset(); }
    bool isSettingDisabled() const final { return !isOn(edited_->made); }

    const std::string helpTopic_;
    std::optional<EditedRecord<Record>> edited_;
};

}  // namespace ovx
