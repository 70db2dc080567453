#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/outcome.h"
namespace ovx {

// Which files in a mailbox's folder are its own: messages, its records, logs and download histories, and all in its
// file store. Whatever else lies there is somebody's, and nothing that comes from elsewhere may put it there.
//
// Paths are those below the mailbox's folder, without a "\" at either end.
bool isMailboxFile(std::string_view below);

// The text that the mailbox's automatic answers send, when that lies in its folder and is named like a text; else
// empty.
std::string findAnswerText(const std::string& mailboxFolder);
// The file itself, wherever it lies; empty when the answers have none.
std::string findAnswerFile(const std::string& mailboxFolder);

// Makes a folder in a mailbox, or the mailbox's own: unless it is there, and none above it. Where that is missing, the
// disk with the mailboxes is not there.
platform::Done makeMailboxFolder(std::string_view path);

// Whether a folder is absent, empty or a mailbox with nothing else in it. False when nobody can look.
bool isFreeForMailbox(const std::string& folder);

// Deletes a mailbox and its folder. What is not the mailbox's own stays, and that is the failure "directory not empty".
// Links in it go, never what they lead to; where its folder is one itself, both go.
platform::Done deleteMailbox(const std::string& folder);

// No mail in that mailbox ever had a higher number.
std::uint32_t highestMailUid(const std::string& folder);

}  // namespace ovx
