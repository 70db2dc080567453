#include <optional>

#include "gui/pages/nodes.h"
#include "gui/pages/settings_page.h"
#include "server/mail_server.h"
namespace ovx {
namespace {
using namespace form;

// One of the catalogue's editable texts at a time.
class PageMessages : public SettingsPage {
public:
    PageMessages(SettingsNode& node, MessageStore& messages) : SettingsPage(node, "Messages"), messages_(messages) {
        for (std::string_view name; !(name = MessageStore::getTemplateName(MessageId(names_.size()))).empty();)
            names_.emplace_back(name);
        const Number shown{[this] { return shown_; },
                           [this](std::int64_t number) { shown_ = unsigned(number), refresh(); }};
        const Text wording{[this] { return messages_.getText(MessageId(shown_)); },
                           [this](const std::string& text) { (void)messages_.setText(MessageId(shown_), text); }};
        // clang-format off
        setRows({
            group("Messages", {
                choiceAt("&Message", shown, names_),
                paragraphs("&Text", wording),
                across({}, {
                    button("&Restore default",      [this] { restoreDefault(); }),
                    button("Restore &all defaults", [this] { restoreAllDefaults(); }),
                }),
            }),
        });
        // clang-format on
    }

private:
    void restoreDefault() {
        if (confirmToContinue(this, "Restore default message",
                              "The currently displayed message will be overwritten with the default message."))
            (void)messages_.resetText(MessageId(shown_));
    }
    void restoreAllDefaults() {
        if (!confirmToContinue(this, "Restore all default messages",
                               "All messages will be overwritten with the default messages."))
            return;
        for (std::size_t number = 0; number < names_.size(); ++number) (void)messages_.resetText(MessageId(number));
    }

    MessageStore& messages_;
    std::vector<std::string> names_;
    unsigned shown_ = 0;
};

class NodeMessages : public SettingsNode {
public:
    explicit NodeMessages(DlgSettings& sheet) : SettingsNode(sheet, "Messages", Icon::messages) {}
    std::string helpTopic() const override { return "Messages"; }

private:
    bool createPages() override {
        constexpr bool keepEditsInMemory = true;
        server().getMessages(messages_.emplace(keepEditsInMemory));
        addPage<PageMessages>(*this, *messages_);
        return true;
    }
    void releasePages() override { messages_.reset(); }
    bool isUnchanged() const override { return messages_->hasNoEdits(); }
    bool apply() override {
        if (const Status saved = server().updateMessages(*messages_); !saved) {
            showSaveError(saved);
            return false;
        }
        messages_->clearAll();
        sheet().reinitialiseIfRequired();
        return true;
    }

    std::optional<MessageStore> messages_;
};

}  // namespace

std::unique_ptr<SettingsNode> makeNodeMessages(DlgSettings& sheet) { return std::make_unique<NodeMessages>(sheet); }

}  // namespace ovx
