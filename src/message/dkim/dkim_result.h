#pragma once
#include <string>
#include <string_view>

#include "core/settings/settings_fields.h"
namespace ovx {

// What the DKIM check of a message came to, with the selector and the domain of the signature that decided it.
struct DKIMResult {
    // The higher one of several signatures' results holds: one that is valid is enough (RFC 6376 6.1).
    enum Code : int {
        notChecked = 0,
        fileNotOpened = 1,
        changedLines = fileNotOpened,  // the message was no sound mail, and is no longer what was signed
        noSignature = 2,
        noDNSServer = 3,
        invalidSignatureField = 4,
        tagsDoNotFit = 5,
        noKeyRecord = 6,
        invalidKeyRecord = 7,
        wrongBodyHash = 8,
        wrongSignature = 9,
        testing = 10,
        valid = 11,
    };
    enum class Outcome { none, tempError, permError, fail, pass };

    int code = notChecked;
    std::string selector, domain;

    Outcome getOutcome() const;
    std::string_view getOutcomeText() const;  // "NONE", "TEMPERROR", "PERMERROR", "FAIL" or "PASS"
    std::string_view getDetailText() const;

    bool operator==(const DKIMResult&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("code", r.code);
        field("selector", r.selector);
        field("domain", r.domain);
    }
};

}  // namespace ovx
