#include "net/dns/dns_message.h"

#include <algorithm>
#include <cstdint>
#include <utility>

namespace ovx {
namespace {
constexpr std::size_t headerSize = 12;

void put16(std::string& out, unsigned value) {
    out += char(value >> 8);
    out += char(value);
}

// Labels with their lengths in front, and a zero at the end.
bool putName(std::string& out, std::string_view name) {
    if (name.empty() || name.size() > 255) return false;
    for (;;) {
        const auto label = name.substr(0, name.find('.'));
        if (label.empty() || label.size() > 63) return false;  // beyond 63 the length would read as a pointer
        out += char(label.size());
        out += label;
        if (label.size() == name.size()) break;
        name.remove_prefix(label.size() + 1);
    }
    out += '\0';
    return true;
}

// Walks through a message; every step says whether the bytes were there.
class Reader {
public:
    explicit Reader(std::string_view message) : message_(message) {}
    std::size_t at = 0;

    std::size_t left() const { return message_.size() - at; }
    bool skip(std::size_t count) { return count <= left() && (at += count, true); }
    bool byte(unsigned& value) {
        if (left() < 1) return false;
        value = std::uint8_t(message_[at++]);
        return true;
    }
    bool number16(unsigned& value) {
        unsigned high, low;
        if (!byte(high) || !byte(low)) return false;
        value = high << 8 | low;
        return true;
    }
    bool number32(std::uint32_t& value) {
        unsigned high, low;
        if (!number16(high) || !number16(low)) return false;
        value = high << 16 | low;
        return true;
    }
    bool text(std::size_t size, std::string_view& value) {
        if (size > left()) return false;
        value = message_.substr(at, size);
        at += size;
        return true;
    }

    // A name may end in a pointer to one that stands earlier; pointers can make a circle.
    bool name(std::string& out) {
        constexpr int mostSteps = 200;
        constexpr std::size_t longest = 1022;
        Reader here = *this;
        bool jumped = false;
        out.clear();
        for (int step = 0; step < mostSteps; ++step) {
            unsigned length;
            if (!here.byte(length)) return false;
            if (length >= 0xC0) {
                unsigned low;
                if (!here.byte(low)) return false;
                if (!std::exchange(jumped, true)) at = here.at;
                here.at = (length & 0x3F) << 8 | low;
                if (here.at >= message_.size()) return false;
            } else if (length == 0) {
                if (!jumped) at = here.at;
                return true;
            } else {
                std::string_view label;
                if (!here.text(length, label) || out.size() + length + 1 > longest) return false;
                if (!out.empty()) out += '.';
                out += label;
            }
        }
        return false;
    }

private:
    std::string_view message_;
};

// The strings of one TXT record belong together.
std::string joinStrings(std::string_view data) {
    std::string out;
    while (!data.empty()) {
        const std::size_t length = std::uint8_t(data[0]);
        out += data.substr(1, length);
        data.remove_prefix(std::min(data.size(), length + 1));
    }
    std::erase(out, '\0');
    return out;
}

bool readRecord(Reader& in, DNSAnswer& out) {
    std::string owner;
    unsigned type, size;
    std::uint32_t life;
    if (!in.name(owner) || !in.number16(type) || !in.skip(2) || !in.number32(life) || !in.number16(size)) return false;
    out.timeToLive = std::min(out.timeToLive, std::chrono::seconds(life));
    Reader data = in;
    if (!in.skip(size)) return false;
    if (type == unsigned(DNSType::mx)) {
        unsigned preference;
        std::string host;
        if (!data.number16(preference) || !data.name(host)) return false;
        out.addRecord(int(preference), host);
    } else if (type == unsigned(DNSType::txt)) {
        std::string_view strings;
        (void)data.text(size, strings);
        out.texts.push_back(joinStrings(strings));
    }
    return true;
}
}  // namespace

void DNSAnswer::addRecord(int value, std::string_view text) {
    const auto place = std::ranges::find_if(records, [&](const Record& known) { return known.value >= value; });
    records.insert(place, Record{std::string(text), value});
}

std::optional<std::string> writeDNSQuery(std::string_view name, DNSType type) {
    std::string out;
    put16(out, 0xFFFF);  // every query has a connection of its own, so the number tells nothing
    put16(out, 0x0100);  // a question, for a server that looks further itself
    put16(out, 1);
    out.append(6, '\0');
    if (!putName(out, name)) return std::nullopt;
    put16(out, unsigned(type));
    put16(out, 1);
    return out;
}

DNSAnswer readDNSReply(std::string_view message) {
    DNSAnswer out;
    if (message.size() < headerSize) return out;
    const unsigned code = std::uint8_t(message[3]) & 0x0F;
    if (code == 3) out.outcome = DNSAnswer::Outcome::noSuchName;
    if (code != 0) return out;

    Reader in(message);
    unsigned questions, answers;
    in.at = 4;
    if (!in.number16(questions) || !in.number16(answers)) return out;
    in.at = headerSize;
    for (std::string name; questions > 0; --questions)
        if (!in.name(name) || !in.skip(4)) return out;
    if (answers == 0) {
        out.outcome = DNSAnswer::Outcome::noRecords;
        return out;
    }
    out.timeToLive = std::chrono::seconds::max();
    for (; answers > 0; --answers)
        if (!readRecord(in, out)) return {};
    out.outcome = DNSAnswer::Outcome::found;
    return out;
}

}  // namespace ovx
