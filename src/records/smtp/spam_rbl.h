#pragma once
#include <string>
#include <string_view>

#include "core/result.h"
#include "core/settings/settings_fields.h"
#include "records/smtp/spam_actions.h"
namespace ovx {

// A real-time black list: a DNS zone that is asked for each client's address, and what happens when it is listed there.
//
// The templates of the names to ask for are DNS names with tags: "####REVERSEFROMIP####" is the address in reversed
// order, "####FROMIP####" the address as text, and "#1#", "#2#", ... are its octets (IPv4) or hexadecimal digits (IPv6)
// from the left. The refusal text may hold "####FROMIP####" too.
// clang-format off
struct SPAMRBL {
    static constexpr std::string_view exampleLookup = "####REVERSEFROMIP####.<The RBL Lookup Domain Here>";

    std::string name;  // unique in the list, letter case does not count
    std::string dnsLookupStr = std::string(exampleLookup);
    std::string rejectMsg = "Your IP is listed in one of our RBL servers.";
    bool enabled = true;
    bool setSpamFlag = true;
    bool refuseEmails = true;
    CustomEvent event;
    bool useIP4 = true;
    bool useIP6 = true;
    std::string ip6DNSLookupStr = std::string(exampleLookup);

    SPAMRBL() = default;
    explicit SPAMRBL(std::string_view name) : name(name), event{false, "SPAM-RBL-" + std::string(name)} {}
    bool operator==(const SPAMRBL&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("name",                  r.name);
        field("dnslookupstr",          r.dnsLookupStr);
        field("rejectmsg",             r.rejectMsg);
        field("enabled",               r.enabled);
        field("usespamrblsetflagspam", r.setSpamFlag);
        field("usespamrblrefusemails", r.refuseEmails);
        field("useaddcustomevent",     r.event.add);
        field("addcustomevent",        r.event.text);
        field("useip4",                r.useIP4);
        field("useip6",                r.useIP6);
        field("ip6dnslookupstr",       r.ip6DNSLookupStr);
    }
    void readValues(const SettingsFileIni& section);  // what files from before IPv6 leave out

    Status validate() const;
};
// clang-format on

// Well-known public lists, by index.
constexpr unsigned spamRBLPresetCount = 10;
std::string spamRBLPresetName(unsigned index);
void applySpamRBLPreset(unsigned index, SPAMRBL& entry);

}  // namespace ovx
