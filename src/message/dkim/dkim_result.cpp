#include "message/dkim/dkim_result.h"

#include <array>
namespace ovx {
namespace {

struct Meaning {
    DKIMResult::Outcome outcome;
    std::string_view detail;
};
// clang-format off
constexpr std::array<Meaning, 12> meanings = {{
    {DKIMResult::Outcome::none,      "No DKIM-Signature header"},
    {DKIMResult::Outcome::none,      "Invalid email format"},
    {DKIMResult::Outcome::none,      "No DKIM-Signature header"},
    {DKIMResult::Outcome::tempError, "No DNS servers found"},
    {DKIMResult::Outcome::permError, "Invalid DKIM-Signature header"},
    {DKIMResult::Outcome::permError, "Invalid DKIM-Signature header tags"},
    {DKIMResult::Outcome::permError, "No DNS records found"},
    {DKIMResult::Outcome::permError, "Invalid DNS records found"},
    {DKIMResult::Outcome::fail,      "Invalid body hash"},
    {DKIMResult::Outcome::fail,      "Invalid signature"},
    {DKIMResult::Outcome::none,      "DNS Test Mode"},  // its keys are on trial (RFC 6376 3.6.1)
    {DKIMResult::Outcome::pass,      "Valid Signature"},
}};
// clang-format on

Meaning meaningOf(int code) {
    return code >= 0 && std::size_t(code) < meanings.size() ? meanings[std::size_t(code)] : Meaning{};
}

}  // namespace

DKIMResult::Outcome DKIMResult::getOutcome() const { return meaningOf(code).outcome; }
std::string_view DKIMResult::getDetailText() const { return meaningOf(code).detail; }
std::string_view DKIMResult::getOutcomeText() const {
    switch (getOutcome()) {
        case Outcome::none: return "NONE";
        case Outcome::tempError: return "TEMPERROR";
        case Outcome::permError: return "PERMERROR";
        case Outcome::fail: return "FAIL";
        case Outcome::pass: return "PASS";
    }
    return "NONE";
}

}  // namespace ovx
