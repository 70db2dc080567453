#pragma once
#include <string>
#include <string_view>

#include "core/result.h"
#include "core/settings/settings_fields.h"
#include "core/text/strings.h"
namespace ovx {

// What is said to a remote server or names a folder here: one line, whatever people or a file put in.
class RemoteText : public CutText<255> {
public:
    RemoteText() = default;
    template <class T>
    requires std::convertible_to<T, std::string_view> RemoteText(const T& text) : CutText(withoutLineBreaks(text)) {}
    bool operator==(const RemoteText&) const = default;
};
class RemotePassword : public RemoteText {
public:
    using RemoteText::RemoteText;
    bool operator==(const RemotePassword&) const = default;
};
void readValue(const SettingsFileIni& file, std::string_view key, RemoteText& value);
void readValue(const SettingsFileIni& file, std::string_view key, RemotePassword& value);
void writeValue(SettingsFileIni& file, std::string_view key, const RemotePassword& value, const WriteOptions& options);

// One remote POP3 mailbox that mail is collected from.
// clang-format off
struct POP3RetrConnection {
    bool           enabled = true;
    RemoteText     host;
    int            port = 110;
    RemoteText     user;
    RemotePassword password;
    RemoteText     destinationFolder    = "Inbox";
    bool           useSSL               = false;  // from the start, or with STLS
    bool           requireSSL           = false;  // no mail without it
    bool           useLeaveCopyOnServer = false;
    bool           useDeleteAfterDays   = true;  // the kept copy
    unsigned       deleteAfterDays      = 30;
    bool           useDeleteAfterCount  = true;  // when the mailbox holds more
    unsigned       deleteAfterCount     = 500;

    bool operator==(const POP3RetrConnection&) const = default;
    bool isSameRemoteAccount(const POP3RetrConnection& other) const;
    std::string nameInList() const { return user.str() + "@" + host.str(); }
    Status validate() const;
    std::string describe(bool withState) const;  // "user@host", with "Enabled: " or "Disabled: " in front

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled",              r.enabled);
        field("host",                 r.host);
        field("port",                 r.port);
        field("user",                 r.user);
        field("password",             r.password);
        field("destinationfolder",    r.destinationFolder);
        field("usessl",               r.useSSL);
        field("requiressl",           r.requireSSL);
        field("useleavecopyonserver", r.useLeaveCopyOnServer);
        field("usedeleteafterdays",   r.useDeleteAfterDays);
        field("deleteafterdays",      r.deleteAfterDays);
        field("usedeleteaftercount",  r.useDeleteAfterCount);
        field("deleteaftercount",     r.deleteAfterCount);
    }
    void readValues(const SettingsFileIni& file);  // the ways in which older files speak of TLS
};
// clang-format on

}  // namespace ovx
