#include "delivery/outgoing/out_mail_status.h"

#include <algorithm>
#include <ranges>

#include "core/settings/settings_file.h"
#include "core/text/strings.h"
#include "core/time/date_time.h"
#include "message/server_mails.h"
namespace ovx {
namespace {
constexpr platform::FileTime minute = 60'000'000'000;
constexpr std::size_t placeDigits = 6;

// The file has local times of the zone that it names, in minutes east of UTC; without one, of the machine's.
class FileTimes {
public:
    explicit FileTimes(std::optional<int> zone) : zone_(zone) {}
    // Nothing lies ahead: that time was written before somebody set the clock.
    platform::FileTime parse(std::string_view digits) const {
        const DateTime date = DateTime::fromText(digits);
        const auto time = date.isZero() ? std::nullopt : toUtc(date.toCalendar());
        return std::min(time.value_or(0), platform::now());
    }
    std::string toText(platform::FileTime time) const {
        return DateTime::fromFileTime(time + *zone_ * minute, false).toText();
    }

private:
    std::optional<platform::FileTime> toUtc(const platform::CalendarTime& local) const {
        if (!zone_) return platform::fromLocal(local);
        const auto time = platform::fromUtc(local);
        return time ? std::optional(*time - *zone_ * minute) : time;
    }
    const std::optional<int> zone_;
};

// Numbers of their full length alone: after a power cut the last line may be torn.
std::vector<std::size_t> readServedLines(const SettingsFileIni& file) {
    std::vector<std::size_t> places;
    for (std::size_t i = 0; i < file.getValueCount(); ++i)
        if (const std::string& digits = file.getValueAt(i);
            file.getKeyAt(i) == "-" && digits.size() == placeDigits && isAllDigits(digits))
            places.push_back(std::size_t(textToInt(digits)));
    return places;
}
}  // namespace

OutMailEnvelope::OutMailEnvelope(const Email& mail, OutMailHolder sender)
    : originalFromIp(mail.getRemoteIp()),
      from(mail.getEnvelopeSender()),
      tellsSender(maySenderBeTold(mail)),
      isOfServer(from.empty() && !mail.getEnvelope().isListCopy),
      sender(std::move(sender)),
      queueEntryTime(platform::now()) {
    const EmailEnvelope& envelope = mail.getEnvelope();
    isFromHost = !envelope.smtpFromHost.empty() && envelope.login.empty() && !envelope.isListCopy &&
                 std::ranges::all_of(mail.getRecipients(),
                                     [](const Recipient& one) { return one.concernsSender && one.broughtBy.empty(); });
}

std::string OutMailStatus::servedLine(std::size_t place) {
    return "-=" + uintToString(unsigned(place), placeDigits) + "\r\n";
}

OutMailStatus OutMailStatus::parse(std::string_view text) {
    SettingsFileIni file(true);
    file.parse(text);
    OutMailStatus status;
    const FileTimes times(file.getInt("utcoffsetmins"));
    status.queueEntryTime = times.parse(file.getValue("queueentrytime").value_or(""));
    if (status.queueEntryTime == 0) status.queueEntryTime = platform::now();
    status.lastSendAttemptTime = times.parse(file.getValue("lastsendattempttime").value_or(""));
    status.sendAttemptCount = file.getUInt("sendattemptcount").value_or(0);
    status.warningSent = file.getBool("warningsent").value_or(false);
    status.from.loadAddress(file, "from");
    status.tellsSender = file.getBool("tellssender").value_or(true) && status.from.isValid();
    status.isOfServer = file.getBool("isofserver").value_or(false);
    status.sender.name = file.getValue("holder").value_or(toLowerCase(status.from.getAddress()));
    status.sender.customer = file.getValue("customer").value_or("");
    NameList owners;  // older files name them for all recipients together
    readValue(file, "redirectedby", owners);
    status.originalFromIp = IPAddress(file.getValue("originalfromip").value_or(""));
    status.isFromHost = file.getBool("isfromhost").value_or(false);
    if (const SettingsFileIni* section = file.getSection("sentto"))
        for (std::size_t i = 0; i < section->getValueCount(); ++i)
            status.sentTo.emplace_back().loadAddressAt(*section, i);
    if (const SettingsFileIni* section = file.getSection("givenup"))
        for (std::size_t i = 0; i < section->getSectionCount(); ++i) {
            Waiting& one = status.givenUp.emplace_back();
            one.address.loadAddress(section->getSectionAt(i), "address");
            one.outcome = RecipientOutcome::remembered(section->getSectionAt(i).getValue("reason").value_or(""));
        }
    const SettingsFileIni* section = file.getSection("notsentto");
    if (!section) return status;

    std::vector<bool> isServed(section->getSectionCount());
    bool hasMember = false;
    for (const std::size_t place : readServedLines(file)) {
        if (place >= isServed.size() || isServed[place]) continue;
        isServed[place] = true;
        Recipient served;
        served.loadAddress(section->getSectionAt(place), "address");
        loadRecipient(section->getSectionAt(place), served);
        hasMember |= served.isMember;
        if (served.concernsSender) status.sentTo.push_back(std::move(served));
    }
    for (std::size_t i = 0; i < isServed.size(); ++i) {
        const SettingsFileIni& entry = section->getSectionAt(i);
        Waiting waiting;
        const auto reason = entry.getValue("reason");
        if (isServed[i] || !waiting.address.loadAddress(entry, "address") || !reason) continue;
        loadRecipient(entry, waiting.address);
        waiting.address.sentOnBy.addAll(owners);
        if (hasMember && waiting.address.isMember) waiting.address.sentOnBy.clear();
        waiting.outcome = RecipientOutcome::remembered(*reason);
        waiting.mostTogether = std::max(entry.getUInt("mosttogether").value_or(asManyAsUsual), 1u);
        waiting.turn = entry.getUInt("turn").value_or(0);
        status.notSentTo.push_back(std::move(waiting));
    }
    return status;
}

bool OutMailStatus::hasRefused() const {
    return std::ranges::any_of(notSentTo, [](const Waiting& one) { return one.outcome.isRefusedForGood(); });
}
std::vector<std::string> OutMailStatus::collectDomains() const {
    std::vector<std::string> domains;
    std::set<std::string_view, LessNoCase> known;
    for (const Waiting& waiting : notSentTo)
        if (known.insert(waiting.address.getDomain()).second) domains.emplace_back(waiting.address.getDomain());
    return domains;
}
std::vector<OutMailHolder> OutMailStatus::collectHolders() const {
    return holdersOf(notSentTo | std::views::transform(&Waiting::address), sender);
}

std::string OutMailStatus::text() const {
    SettingsFileIni file(true);
    const int zone = platform::toLocal(queueEntryTime).offsetMinutes;
    const FileTimes times(zone);
    file.setValue("queueentrytime", times.toText(queueEntryTime));
    if (lastSendAttemptTime != 0) file.setValue("lastsendattempttime", times.toText(lastSendAttemptTime));
    file.setInt("utcoffsetmins", zone);
    file.setUInt("sendattemptcount", sendAttemptCount);
    file.setBool("warningsent", warningSent);
    from.saveAddress(file, "from");
    file.setBool("tellssender", tellsSender);
    if (isOfServer) file.setBool("isofserver", true);
    if (!sender.name.empty()) file.setValue("holder", sender.name);
    if (!sender.customer.empty()) file.setValue("customer", sender.customer);
    file.setValue("originalfromip", originalFromIp.toString());
    if (isFromHost) file.setBool("isfromhost", true);
    SettingsFileIni* section = file.addSection("notsentto");
    for (const Waiting& waiting : notSentTo) {
        SettingsFileIni* entry = section->addSection("-");
        waiting.address.saveAddress(*entry, "address");
        saveRecipient(*entry, waiting.address);
        entry->setValue("reason", waiting.outcome.text.str());
        if (waiting.mostTogether != asManyAsUsual) entry->setUInt("mosttogether", waiting.mostTogether);
        if (waiting.turn != 0) entry->setUInt("turn", waiting.turn);
    }
    section = file.addSection("sentto");
    for (const EmailAddress& address : sentTo) address.saveAddress(*section, "-");
    if (!givenUp.empty()) section = file.addSection("givenup");
    for (const Waiting& one : givenUp) {
        SettingsFileIni* entry = section->addSection("-");
        one.address.saveAddress(*entry, "address");
        entry->setValue("reason", one.outcome.text.str());
    }
    return file.text();
}

}  // namespace ovx
