#pragma once
#include <string>
#include <string_view>

#include "address/email_address.h"
#include "core/result.h"
#include "core/settings/settings_fields.h"
namespace ovx {

// How an account handles its mail and how its owner likes the web pages; the section "options" of its data.
// clang-format off
struct AccountOptions {
    bool              useWebMailReplyTo            = false;
    EmailAddress      webMailReplyTo;
    bool              useSaveCopiesOfSentToDir     = true;
    CutText<256>      saveCopiesOfSentToDir        = "Sent";
    bool              usePutDeletedIntoDir         = true;
    CutText<256>      putDeletedIntoDir            = "Deleted";
    bool              useAutoDeleteMailsAfterDays  = true;
    unsigned          autoDeleteMailsAfterDays     = 30;  // in the folder of deleted messages
    bool              webMailComposeHTMLDefault    = true;
    bool              useSaveDraftsIntoDir         = true;
    std::string       saveDraftsIntoDir            = "Drafts";
    bool              usePasswordReset             = false;
    std::string       passwordResetQuestion;
    GuardedPassword   passwordResetAnswer;
    std::string       language                     = "en";
    bool              useRequestReadReceipt        = false;
    Choice<0, 2, 0>   sendReadReceiptMode;  // ask, never, always
    bool              useWebMailDefaultFromAddress = false;
    EmailAddress      webMailDefaultFromAddress;

    bool operator==(const AccountOptions&) const = default;
    void setLanguageOrDefault(std::string_view code) { language = code.empty() ? "en" : code; }
    void setSendReadReceiptMode(unsigned mode) {  // an unknown one changes nothing
        if (mode <= 2) sendReadReceiptMode.value = mode;
    }
    Status validate() const;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("usewebmailreplyto",            r.useWebMailReplyTo);
        field("webmailreplyto",               r.webMailReplyTo);
        field("usesavecopiesofsenttodir",     r.useSaveCopiesOfSentToDir);
        field("savecopiesofsenttodir",        r.saveCopiesOfSentToDir);
        field("useputdeletedintodir",         r.usePutDeletedIntoDir);
        field("putdeletedintodir",            r.putDeletedIntoDir);
        field("useautodeletemailsafterdays",  r.useAutoDeleteMailsAfterDays);
        field("autodeletemailsafterdays",     r.autoDeleteMailsAfterDays);
        field("webmailcomposehtmldefault",    r.webMailComposeHTMLDefault);
        field("usesavedraftsintodir",         r.useSaveDraftsIntoDir);
        field("savedraftsintodir",            r.saveDraftsIntoDir);
        field("usepasswordreset",             r.usePasswordReset);
        field("passwordresetquestion",        r.passwordResetQuestion);
        field("passwordresetanswer",          r.passwordResetAnswer);
        field("language",                     r.language);
        field("userequestreadreceipt",        r.useRequestReadReceipt);
        field("sendreadreceiptmode",          r.sendReadReceiptMode);
        field("usewebmaildefaultfromaddress", r.useWebMailDefaultFromAddress);
        field("webmaildefaultfromaddress",    r.webMailDefaultFromAddress);
    }
    void readValues(const SettingsFileIni& section);  // what older files meant
};
// clang-format on
std::string_view readReceiptModeName(unsigned mode);

}  // namespace ovx
