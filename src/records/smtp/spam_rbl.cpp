#include "records/smtp/spam_rbl.h"

#include "core/text/strings.h"
namespace ovx {
namespace {

bool isLookupTemplate(std::string_view text) { return isMadeOf(text, "!#$%&-'+^_`{}~."); }

struct RBLPreset {
    std::string_view name, zone, found, page;
};
constexpr std::string_view spammer = "Known spammer found, refer to ";
constexpr RBLPreset rblPresets[spamRBLPresetCount] = {
    {"Spamhaus (SBL)", "sbl.spamhaus.org", spammer, "https://check.spamhaus.org/query/ip/####FROMIP####"},
    {"Spamhaus (ZEN)", "zen.spamhaus.org", "Known spammer/exploit found, refer to ",
     "https://check.spamhaus.org/query/ip/####FROMIP####"},
    {"SpamCop", "bl.spamcop.net", spammer, "https://www.spamcop.net/bl.shtml?####FROMIP####"},
    {"CBL", "cbl.abuseat.org", spammer, "https://www.abuseat.org/lookup.cgi?ip=####FROMIP####"},
    {"PSBL", "psbl.surriel.com", spammer, "https://psbl.org/listing?ip=####FROMIP####"},
    {"UBL", "ubl.unsubscore.com", spammer, "https://blacklist.lashback.com/"},
    {"VIRBL", "virbl.dnsbl.bit.nl", "Known virus source found, refer to ",
     "https://virbl.bit.nl/lookup/index.php?ip=####FROMIP####"},
    {"MSRBL", "combined.rbl.msrbl.net", spammer, "https://www.msrbl.com/check?ip=####FROMIP####"},
    {"UCEPROTECT", "dnsbl-1.uceprotect.net", spammer, "https://www.uceprotect.net/en/rblcheck.php?ipr=####FROMIP####"},
    {"SORBS", "dnsbl.sorbs.net", spammer, "https://www.sorbs.net/lookup.shtml"},
};

}  // namespace

void SPAMRBL::readValues(const SettingsFileIni& section) {
    if (section.contains("useip4")) return;
    useIP4 = true;
    useIP6 = false;
    ip6DNSLookupStr = dnsLookupStr;
    if (!containsTextNoCase(dnsLookupStr, "#1#")) return;
    std::string digits;  // the four tags of the octets go on with those of the other digits
    for (int digit = 32; digit > 4; --digit) digits += "#" + intToString(digit) + "#.";
    ip6DNSLookupStr.insert(0, digits);
}

Status SPAMRBL::validate() const {
    if (name.empty()) return MessageId::invalidRblName;
    if (!enabled) return {};
    if (useIP4 && !isLookupTemplate(dnsLookupStr)) return MessageId::invalidRblIP4Lookup;
    if (useIP6 && !isLookupTemplate(ip6DNSLookupStr)) return MessageId::invalidRblIP6Lookup;
    if (!useIP4 && !useIP6) return MessageId::rblNeedsLookup;
    if (rejectMsg.size() > maxRefuseTextLength) return MessageId::invalidRblRefuseMessage;
    if (!event.isUsable()) return MessageId::invalidRblEvent;
    return {};
}

std::string spamRBLPresetName(unsigned index) {
    return std::string(index < spamRBLPresetCount ? rblPresets[index].name : "Invalid RBL");
}

void applySpamRBLPreset(unsigned index, SPAMRBL& entry) {
    entry = SPAMRBL(spamRBLPresetName(index));
    entry.useIP6 = false;
    if (index < spamRBLPresetCount) {
        const RBLPreset& preset = rblPresets[index];
        entry.dnsLookupStr = "####REVERSEFROMIP####." + std::string(preset.zone);
        entry.rejectMsg = std::string(preset.found) + std::string(preset.page);
    } else {
        entry.useIP4 = false;
        entry.dnsLookupStr.clear();
        entry.rejectMsg.clear();
    }
    entry.ip6DNSLookupStr = entry.dnsLookupStr;
}

}  // namespace ovx
