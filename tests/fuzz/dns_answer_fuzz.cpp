// What a name server answers, and what is made of the texts in it: policies of senders and keys of signatures.
#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "message/dkim/dkim_signature.h"
#include "net/dns/dns_message.h"
#include "smtp/antispam/spf_record.h"

namespace ovx {
namespace {

void check(bool holds) {
    if (!holds) std::abort();
}

void readPolicy(const std::string& text) {
    const auto valueOf = [](char letter) { return letter == 'x' ? std::nullopt : std::optional("a.b@c.example"); };
    check(expandSPFMacros(text, valueOf).size() <= 255);
    const auto policy = SPFRecord::parse(text);
    if (!policy) return;
    for (const SPFTerm& term : policy->terms) {
        check(term.ip4Prefix >= 0 && term.ip4Prefix <= 128 && term.ip6Prefix >= 0 && term.ip6Prefix <= 128);
        check(expandSPFMacros(term.value, valueOf).size() <= 255);
    }
}

}  // namespace
}  // namespace ovx

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace ovx;
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    const DNSAnswer answer = readDNSReply(bytes);
    check(bool(answer) || (answer.records.empty() && answer.texts.empty()));
    check(std::ranges::is_sorted(answer.records, {}, &DNSAnswer::Record::value));
    for (const DNSAnswer::Record& host : answer.records)
        if (const auto query = writeDNSQuery(host.text, DNSType::mx))
            check(readDNSReply(*query).outcome == DNSAnswer::Outcome::noRecords);
    for (const std::string& text : answer.texts) {
        check(text.size() <= size);
        readPolicy(text);
        (void)DKIMKeyRecord::parse(text).isValid();
    }
    readPolicy(std::string(bytes));
    return 0;
}
