#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/crypto/digests.h"
namespace ovx {

// The two forms in which a message is signed: "simple" takes it as it is, "relaxed" forgives what servers do to blanks
// on the way (RFC 6376 3.4). A blank is a space or a tab.
enum class DKIMForm { simple, relaxed };

// Of a header field with its folds, without its last line end.
std::string canonicalField(std::string_view field, DKIMForm form);

// Hashes a body line by line.
class DKIMBodyHash {
public:
    DKIMBodyHash(DKIMForm form, DigestType type, std::uint64_t mostBytes);  // what goes beyond does not count
    void addLine(std::string_view line);
    std::string finish();  // Base64; once

private:
    void addEmptyLines();
    void flush();

    const DKIMForm form_;
    Digest digest_;
    std::uint64_t left_;            // how many bytes still count
    std::uint64_t emptyLines_ = 0;  // at the end they do not count, so they wait for a line that has something
    bool isEmpty_ = true;
    std::string buffer_;
};

}  // namespace ovx
