#include "gui/pages/ip_gate_list.h"

#include <QLineEdit>

#include "core/text/strings.h"
#include "net/ip_gate.h"
namespace ovx {
namespace {
using namespace form;
using Type = IPGateEntry::Type;

// It keeps what was typed, for each kind of entry, so that a refusal costs nothing but the correction.
class DlgGetIPGateEntry : public SettingsDialog {
public:
    DlgGetIPGateEntry(QWidget* owner, SettingsNode& node, std::string_view title, const IPGateEntry& entry)
        : SettingsDialog(owner, node, title), type_(entry.type) {
        if (type_ == Type::address && !entry.lower.isZero()) address_ = entry.lower.toString();
        if (type_ == Type::range) lower_ = entry.lower.toString(), upper_ = entry.upper.toString();
        (type_ == Type::hostAddresses ? host_ : pattern_) = entry.host;
        // clang-format off
        setRows({
            radio("&Single IP address", type_, Type::address).under({
                text("&IP address", address_),
            }),
            radio("IP address &range", type_, Type::range).under({
                text("&Lower IP address", lower_),
                text("&Upper IP address", upper_),
            }),
            radio("IP address of &host / domain", type_, Type::hostAddresses).under({
                text("Hos&t / domain", host_),
            }),
            radio("Re&verse IP address lookup matches", type_, Type::reverseName).under({
                text("H&ost / domain (*s allowed)", pattern_),
            }),
            radio("&Any locally assigned IP address", type_, Type::localAddress),
        }, 36);
        // clang-format on
        for (QLineEdit* field : findChildren<QLineEdit*>())
            if (field->isEnabled() && !focusWidget()) field->setFocus();
    }

    bool edit(std::string_view caption, const std::function<std::string_view(const IPGateEntry&)>& store) {
        return runUntilStored(caption, [&] {
            // A range may begin at the zero address, which is also what a slip reads as.
            const bool isMistyped = type_ == Type::range && !IPAddress().parse(trim(lower_));
            return std::string(isMistyped ? "Invalid IP." : store(typedEntry()));
        });
    }

private:
    IPGateEntry typedEntry() const {
        switch (type_) {
            case Type::address: return IPGateEntry::ofAddress(IPAddress(trim(address_)));
            case Type::range: return IPGateEntry::ofRange(IPAddress(trim(lower_)), IPAddress(trim(upper_)));
            case Type::localAddress: return IPGateEntry::ofHost(type_, {});
            default: return IPGateEntry::ofHost(type_, type_ == Type::hostAddresses ? host_ : pattern_);
        }
    }

    Type type_;
    std::string address_, lower_, upper_, host_, pattern_;
};

void blockAll(IPGate& gate) {
    (void)gate.addEntry(IPGateEntry::ofRange(IPAddress("0.0.0.0"), IPAddress("255.255.255.255")));
    (void)gate.addEntry(IPGateEntry::ofRange(IPAddress("::"), IPAddress("ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff")));
}

}  // namespace

Row ipGateList(QWidget* owner, SettingsNode& node, IPGate& gate, IPListKind kind) {
    const std::string word = kind == IPListKind::blocked ? "Blocked" : kind == IPListKind::safe ? "Safe" : "Restricted";
    const std::string what = toLowerCase(word) + " IP";

    const auto items = [&gate] {
        ListItems texts;
        for (std::size_t i = 0; i < gate.getEntryCount(); ++i) texts.push_back({{gate.getEntry(i).getDisplayText()}});
        return texts;
    };
    const auto add = [=, &node, &gate](ListCtrlEx&) {
        DlgGetIPGateEntry(owner, node, "<New " + word + " IP>", {}).edit("Add " + what, [&](const IPGateEntry& entry) {
            return gate.addEntry(entry);
        });
    };
    const auto edit = [=, &node, &gate](ListCtrlEx& list) {
        const std::size_t index = *list.focusedSelectedIndex();
        DlgGetIPGateEntry(owner, node, list.itemText(index), gate.getEntry(index))
            .edit("Edit " + what, [&](const IPGateEntry& entry) { return gate.replaceEntry(index, entry); });
    };
    const auto remove = [&gate](ListCtrlEx& list) {
        for (const std::size_t index : list.getSelectedIndices(true)) gate.removeEntry(index);
    };

    std::vector<ListCommand> commands{{"&Add", ListCommand::always, add},
                                      {"&Edit", ListCommand::open, edit},
                                      {"&Delete", ListCommand::remove, remove}};
    if (kind == IPListKind::blocked)
        commands.push_back({"&Block all", ListCommand::always, [&gate](ListCtrlEx&) { blockAll(gate); }});
    return list({}, {}, items, commands);
}

}  // namespace ovx
