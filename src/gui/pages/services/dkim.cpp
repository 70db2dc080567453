#include "address/address_rules.h"
#include "gui/pages/domain_entry_list.h"
#include "gui/pages/services/out_mail_pages.h"
#include "gui/tools/tool_dialogs.h"
#include "message/dkim/dkim_keys.h"
namespace ovx {
using namespace form;
namespace {

// A key is written when it is made, whatever becomes of the entry.
class DlgOutMailDKIM : public SettingsDialog {
public:
    DlgOutMailDKIM(QWidget* owner, SettingsNode& node, std::string_view title, OutMailDKIM& entry)
        : SettingsDialog(owner, node, title, "OutgoingEmail#add-edit-dkim-domain"), entry_(entry) {
        // clang-format off
        setRows({
            check("&Enable DKIM domain", entry.enabled),
            group("DKIM public key TXT record", {
                text("&Domain",   entry.domain),
                text("&Selector", entry.selector),
                shown("DNS TXT record name",       [this] { return record().name; }),
                shownLines("DNS TXT record value", [this] { return record().value; }).monospaced(),
                across({}, {
                    button("&Generate DKIM key",   [this] { generate(); }),
                    button("&Test DNS TXT record", [this] { testRecord(); }),
                }),
            }).when([&entry] { return entry.enabled; }),
        }, 40, 30);
        // clang-format on
    }

private:
    static constexpr std::string_view generating = "Generate DKIM key";
    struct Record {
        std::string name, value;
    };

    bool isNamed() const { return !entry_.domain.empty() && !entry_.selector.empty(); }
    Record record() {  // empty without a key
        const std::string key = isNamed() ? keys_.getPublicKey(entry_.domain) : "";
        if (key.empty()) return {};
        return {makeDKIMRecordName(entry_.selector, entry_.domain), makeDKIMRecordText(key)};
    }

    void generate() {
        const std::string domain = entry_.domain;
        if (!isValidMailDomain(domain))
            return warn(this, generating, messageText(node.system(), MessageId::invalidDkimDomain));
        if (DKIMKeys::hasKeyFile(domain) &&
            !confirmToContinue(this, generating,
                               "Warning, generating a DKIM key will overwrite your existing DNS key. This means that "
                               "you'll need to update your DNS TXT record."))
            return;
        DKIMKeys::Generated key;
        runBeside([&] { key = keys_.generate(domain); });
        form().applyRules();
        if (key.error.empty())
            return inform(this, generating,
                          "DKIM key generated successfully.\r\n\r\nPlease update your DNS TXT record.");
        const std::string what = key.isWritten ? "DKIM public key" : "DKIM key";
        messageBox(this, generating, what + " failed to generate:\r\n\r\n" + key.error, BoxSign::error, BoxButtons::ok);
    }
    void testRecord() {
        const Record expected = record();
        runBasicTool(this, node.system(), BasicToolMode::lookupTXT, expected.name, expected.value);
    }

    bool isComplete() override {
        if (!isNamed() || !record().value.empty()) return true;
        const BoxAnswer generates = messageBox(this, generating,
                                               "Warning, you have not generated a DKIM key for this domain.\r\n\r\n"
                                               "Would you like to generate a DKIM key now?",
                                               BoxSign::warning, BoxButtons::yesNo);
        if (generates == BoxAnswer::yes) generate();
        return generates == BoxAnswer::no;
    }

    OutMailDKIM& entry_;
    DKIMKeys keys_;
};

}  // namespace

PageOutMailDKIM::PageOutMailDKIM(SettingsNode& node, OutMailSettings& s) : SettingsPage(node, "DKIM", "dkim") {
    const DomainEntryList<DlgOutMailDKIM, decltype(s.dkim)> editor{
        this,
        node,
        s.dkim,
        {"<New DKIM Domain>", "Add DKIM domain", "Edit DKIM", "Delete DKIM domains",
         "Are you sure you want to delete the selected DKIM domains?"}};
    add = [editor] { editor.add(); };
    const auto items = itemsOf(s.dkim, [&s](const OutMailDKIM& entry) {
        const bool isDefault = equalsNoCase(entry.domain, s.dkimDefaultDomain);
        return ListItem{{entry.domain, entry.selector, isDefault ? "Yes" : ""}, entry.enabled};
    });
    onRefresh([this, items] { list_->setItems(items()); });
    const auto setDefault = [this, &s] {
        if (const auto selected = list_->getSelectedTexts(); selected.size() == 1)
            s.dkimDefaultDomain = selected.front();
    };
    const ListLook look{.columns = {{"Domain", 50}, {"Selector", 30}, {"Default", 20}}, .icon = Icon::key};
    // clang-format off
    setRows({
        check("Enable &DKIM signing", s.useDkim),
        group("DKIM domains", {
            list({}, look, list_, editor.commands()).when([&s] { return s.useDkim; }),
            across({}, {
                button("Set default",    setDefault),
                button("Remove default", [&s] { s.dkimDefaultDomain.clear(); }),
            }),
        }),
    });
    // clang-format on
}

}  // namespace ovx
