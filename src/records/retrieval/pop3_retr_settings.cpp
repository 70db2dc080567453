#include "records/retrieval/pop3_retr_settings.h"
namespace ovx {
namespace {

std::string describeCheck(std::string name, bool forAutos, bool forUsers) {
    if (forAutos && forUsers) return name + ": Enabled (Automatic and Per User Retrievals)";
    if (forAutos) return name + ": Enabled (Automatic Retrievals Only)";
    return name + (forUsers ? ": Enabled (Per User Retrievals Only)" : ": Disabled");
}

// Whether `retrieval` may stand at `place` among the others.
Status fitsInto(const std::vector<POP3RetrAuto>& all, std::size_t place, const POP3RetrAuto& retrieval) {
    if (const Status valid = retrieval.validate(); !valid) return valid;
    for (std::size_t i = 0; i < all.size(); ++i)
        if (i != place && all[i].connection.isSameRemoteAccount(retrieval.connection))
            return MessageId::pop3RetrAlreadyExists;
    return {};
}

}  // namespace

void POP3RetrSettings::check(Checks& checks) {
    for (POP3RetrAuto& retrieval : retrievals)
        checks.orEntryOff(retrievals, retrieval.nameInList(), retrieval.connection.enabled, retrieval.validate());
    if (!enabled) return;
    checks.orUsual(maxQueueSize, maxQueueSize > 0, MessageId::pop3RetrMaxQueueSizeIsZero);
    checks.orUsual(pollFrequencyMins, pollFrequencyMins > 0, MessageId::pollingTooFrequent);
    checks.orUsual(maxMailsPerConnection,
                   !useMaxMailsPerConnection || maxMailsPerConnection >= fewestMailsPerConnection,
                   MessageId::maxMailsPerConnectionTooLow);
    checks.orUsual(maxHopCount, maxHopCount > 1, MessageId::pop3RetrMaxHopCountTooLow);
}

std::vector<std::string> POP3RetrSettings::describe() const {
    std::vector<std::string> lines = ServiceSettings::describe();
    lines.push_back("Maximum Queue Size: " + std::to_string(maxQueueSize));
    lines.push_back("Maximum Connections: " + std::to_string(maxConnections));
    lines.push_back("Maximum Hop Count: " + std::to_string(maxHopCount));
    lines.push_back(describeCheck("SPAM White List", useSpamWhiteListForAutos, useSpamWhiteListForUsers));
    lines.push_back(describeCheck("SPAM Black List", useSpamBlackListForAutos, useSpamBlackListForUsers));
    lines.push_back(describeCheck("DKIM", useDkimForAutos, useDkimForUsers));
    lines.push_back(describeCheck("Bayesian Filtering", useBayesForAutos, useBayesForUsers));
    lines.push_back("Poll Frequency (Minutes): " + std::to_string(pollFrequencyMins));
    lines.push_back("Automatic POP3 Retrievals: " + std::to_string(retrievals.size()));
    return lines;
}

Status POP3RetrSettings::addRetrieval(const POP3RetrAuto& retrieval) {
    if (const Status fits = fitsInto(retrievals, retrievals.size(), retrieval); !fits) return fits;
    retrievals.push_back(retrieval);
    return {};
}
Status POP3RetrSettings::updateRetrieval(std::size_t index, const POP3RetrAuto& retrieval) {
    if (index >= retrievals.size()) return MessageId::pop3RetrDoesNotExist;
    if (const Status fits = fitsInto(retrievals, index, retrieval); !fits) return fits;
    retrievals[index] = retrieval;
    return {};
}
bool POP3RetrSettings::removeRetrieval(std::size_t index) {
    if (index >= retrievals.size()) return false;
    retrievals.erase(retrievals.begin() + std::ptrdiff_t(index));
    return true;
}
std::string POP3RetrSettings::retrievalListText(std::size_t index, bool withState) const {
    return std::to_string(index + 1) + " - " + retrievals[index].connection.describe(withState);
}

}  // namespace ovx
