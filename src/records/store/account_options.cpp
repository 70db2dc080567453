#include "records/store/account_options.h"

#include "core/catalogue/languages.h"
namespace ovx {

std::string_view readReceiptModeName(unsigned mode) {
    switch (mode) {
        case 0: return "Ask When Requested";
        case 1: return "Never Send Read Receipts";
        case 2: return "Always Send Read Receipts";
        default: return "Unknown";
    }
}

void AccountOptions::readValues(const SettingsFileIni& section) {
    // Written before drafts were kept: they stay where they were.
    if (!section.contains("usesavedraftsintodir") && section.contains("usewebmailreplyto"))
        useSaveDraftsIntoDir = false;
    language = std::string(normalizeLanguageCode(language));
}

Status AccountOptions::validate() const {
    if (useWebMailReplyTo && !webMailReplyTo.isValid()) return MessageId::invalidOptionReplyTo;
    if (useWebMailDefaultFromAddress && !webMailDefaultFromAddress.isValid())
        return MessageId::invalidOptionDefaultFrom;
    if (useSaveCopiesOfSentToDir && saveCopiesOfSentToDir.empty()) return MessageId::invalidOptionSentDirectory;
    if (usePutDeletedIntoDir) {
        if (putDeletedIntoDir.empty() || equalsNoCase(putDeletedIntoDir.str(), "Inbox"))
            return MessageId::invalidOptionDeletedDirectory;
        if (useAutoDeleteMailsAfterDays && autoDeleteMailsAfterDays == 0) return MessageId::optionAutoDeleteDaysIsZero;
    }
    if (useSaveDraftsIntoDir && saveDraftsIntoDir.empty()) return MessageId::invalidOptionDraftsDirectory;
    if (usePasswordReset && passwordResetQuestion.empty()) return MessageId::invalidOptionResetQuestion;
    if (usePasswordReset && isBlank(passwordResetAnswer.text)) return MessageId::invalidOptionResetAnswer;
    if (language.empty()) return MessageId::invalidOptionLanguage;
    return {};
}

}  // namespace ovx
