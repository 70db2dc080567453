#pragma once
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>
namespace ovx {

// What a name server said about one name.
struct DNSAnswer {
    enum class Outcome { failed, noSuchName, noRecords, found };
    struct Record {
        std::string text;  // an MX record's host; empty when the domain says that it takes no mail
        int value = 0;     // its preference
        bool operator==(const Record&) const = default;
    };

    Outcome outcome = Outcome::failed;
    std::vector<Record> records;     // MX, the lowest value first
    std::vector<std::string> texts;  // TXT, one for each record
    std::chrono::seconds timeToLive{0};

    explicit operator bool() const { return outcome == Outcome::found; }
    void addRecord(int value, std::string_view text);
    bool operator==(const DNSAnswer&) const = default;
};

enum class DNSType { a = 1, mx = 15, txt = 16 };

// The messages as they travel over TCP, without the two bytes of their length.
std::optional<std::string> writeDNSQuery(std::string_view name, DNSType type);  // nothing for a name that cannot be one
DNSAnswer readDNSReply(std::string_view message);

}  // namespace ovx
