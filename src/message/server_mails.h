#pragma once
#include <string>
#include <string_view>
#include <utility>

#include "core/files/timed_notes.h"
#include "message/email.h"
namespace ovx {

// Whom the server writes to when a message gives it something to tell. Anybody can put any name on an envelope or into
// a header, so mail to whoever is named there reaches people who never wrote, as often as a stranger likes and with his
// words in it. There are four who may get some, and nobody else:
//
//     the sender, when he logged in or may relay     whatever there is to tell: `maySenderBeTold`
//     any other sender, at his envelope address      one automatic answer a day: `AutomaticAnswers`
//     those whom the message is for                  what became of it
//     whom a setting names by his address            whatever the setting is for
//
// Mail of a sender who may not be told is therefore refused while its client still listens, or left where it was. What
// becomes of it later stands in `message/mail_fate.h`.

// Notices: it did not arrive, it is late, it was too large, it went round in circles. Nobody reads what comes to a list
// about its own copies.
bool maySenderBeTold(const Email& mail);

// A vacation message, a bounce and the like: no mailing list hands these on to its members. (What a machine sends
// without being asked, such as a report or an invoice, is mail like any other.)
bool isAutomaticAnswer(const Email& mail);

// Remembers for a day who had an automatic answer from whom: an account's auto response, a rule's reply, a mailing
// list's confirmation. Any thread may call it.
class AutomaticAnswers {
public:
    // Also over a restart, in this file. Before anybody asks.
    void keepIn(std::string path) { notes_.keepIn(std::move(path)); }

    // Whether `answerer` may write to the message's sender now. A yes is the answer of that day, so ask last. Automatic
    // mail gets none, or two machines would answer each other.
    [[nodiscard]] bool claim(std::string_view answerer, const Email& mail);

private:
    TimedNotes notes_;
};

// Written by a machine: what programs, lists and mail servers send says so in its header or its sender's name.
bool isAutomaticMail(const Email& mail);

}  // namespace ovx
