/*
 * Opens the client's view of a folder and later moves it to a newer listing, with the lines that
 * tell the client. `announce` compares both, sends removals by the old numbers, replaces the view,
 * and sends counts and flags by the new ones.
 */
#include "access/imap4/imap4_selected_folder.h"

#include "core/text/strings.h"
namespace ovx {

void IMAP4SelectedFolder::open(AccountSubDirState listing, std::string_view name, bool readOnly) {
    view_ = std::move(listing);
    name_ = name;
    readOnly_ = readOnly;
    isBehind_ = false;
}

void IMAP4SelectedFolder::announce(const AccountSubDirState& now, bool withExpunges, const Send& send) {
    std::vector<MailState> gone, changed;
    std::vector<std::uint32_t> late;
    std::size_t added = 0;
    const std::uint32_t last = mails().empty() ? 0 : mails().uidAt(getCount() - 1);
    // Flags count as changed only when their text differs, so marks without a name there cause no
    // line.
    mails().compare(now.mails(), [&](const MailState* before, const MailState* after) {
        if (!after)
            gone.push_back(*before);
        else if (!before && after->uid > last)
            ++added;
        else if (!before)
            late.push_back(after->uid);
        else if (before->flags != after->flags && flagsText(before->flags) != flagsText(after->flags))
            changed.push_back(*after);
    });

    if (withExpunges) {
        std::size_t sent = 0;
        // Each EXPUNGE moves the later messages down by one: if numbers 2 and 4 are gone, the
        // client is told 2 and then 3. The old view must still be in place for this.
        for (const MailState& mail : gone) send("* " + uintToString(*indexOfUid(mail.uid) + 1 - sent++) + " EXPUNGE");
        gone.clear();
    }
    view_ = now;
    // A file that somebody put back on disk has no number that the client could learn before it selects anew.
    if (!late.empty()) view_.remove(std::move(late));
    // What was not told goes back into the new view and keeps its number. If one of 5 is gone and
    // 2 are new, EXISTS says 7.
    isBehind_ = !gone.empty();
    if (isBehind_) view_.put(std::move(gone));

    if (added > 0) {
        send("* " + uintToString(getCount()) + " EXISTS");
        send("* " + uintToString(view_.getRecentCount()) + " RECENT");
    }
    for (const MailState& mail : changed)
        send("* " + uintToString(*indexOfUid(mail.uid) + 1) + " FETCH (FLAGS (" + flagsText(mail.flags) + "))");
}

std::string IMAP4SelectedFolder::flagsText(MailFlags flags) {
    struct Name {
        MailFlags::Bit bit;
        std::string_view text;
    };
    static constexpr Name names[] = {
        {MailFlags::seen, "\\Seen"},       {MailFlags::answered, "\\Answered"}, {MailFlags::flagged, "\\Flagged"},
        {MailFlags::deleted, "\\Deleted"}, {MailFlags::draft, "\\Draft"},       {MailFlags::recent, "\\Recent"},
        {MailFlags::mdnSent, "$MDNSent"},
    };
    std::string out;
    for (const Name& name : names)
        if (flags.has(name.bit)) out.append(out.empty() ? "" : " ").append(name.text);
    return out;
}

}  // namespace ovx
