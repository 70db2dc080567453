#pragma once
#include <optional>
#include <string>

#include "gui/pages/settings_page.h"
#include "server/mail_server.h"
namespace ovx {

// A node that edits one record of the engine. While it is selected it has two copies: its pages work on one, and the
// other tells whether there is something to save. A record with a switch "enabled" gives the node its look.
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
    // Hands a copy of the working copy to the engine. What it changes in that is taken over when it was saved.
    virtual Status update(Record& settings) { return server().updateSettings(settings); }
    virtual std::optional<MessageId> findWarning(const Record&) const { return {}; }  // about what was saved

    Record& working() { return copies_->working; }
    std::shared_ptr<const Record> inForce() const { return server().template getSettings<Record>(); }

    // It is asked at every keystroke, so what can be typed is compared before any long list.
    bool isUnchanged() const override {
        return typedValuesOf(copies_->working) == typedValuesOf(copies_->saved) && copies_->working == copies_->saved;
    }
    bool apply() override {
        if (!save()) return false;
        sheet().reinitialiseIfRequired();
        return true;
    }
    bool save() {
        Record settings = working();
        const Status saved = isFileKnown() ? update(settings) : copies_->loaded;
        if (!saved) {
            showSaveError(saved);
            return false;
        }
        copies_->saved = copies_->working = settings;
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
        const Status loaded = server().template loadChangedSettings<Record>();
        const auto settings = inForce();
        copies_.emplace(Copies{*settings, *settings, loaded});
        setEnabled(isOn(*settings));
        addPages(working());
        return true;
    }
    void releasePages() final { copies_.reset(); }
    bool isSettingDisabled() const final { return !isOn(copies_->working); }

    // A file that could not be read is not written over, unless it turns out to say what the pages began with.
    bool isFileKnown() {
        if (!copies_->loaded && server().template loadChangedSettings<Record>() && *inForce() == copies_->saved)
            copies_->loaded = {};
        return bool(copies_->loaded);
    }

    struct Copies {
        Record saved, working;
        Status loaded;
    };
    const std::string helpTopic_;
    std::optional<Copies> copies_;
};

}  // namespace ovx
