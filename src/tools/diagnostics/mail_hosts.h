#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "tools/diagnostics/test_run.h"
namespace ovx {

// What is said of an address that gets no mail.
struct AddressVerdict {
    std::string message;
    std::string_view solution;
    bool isRemovable() const { return solution == remove; }
    static constexpr std::string_view remove = "Remove";
};

// Who takes a domain's mail, or why nobody does.
struct MailHosts {
    std::vector<std::string> hosts = {};
    AddressVerdict whyNone = {};
};
MailHosts findMailHosts(const TestRun& run, const OutgoingRoute& route, const std::string& domain);

// Whether a refusal is about the recipient, and not about the sender.
bool isUnknownRecipientReply(std::string_view reply);

}  // namespace ovx
