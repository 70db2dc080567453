#pragma once
#include <string>
#include <string_view>

#include "core/settings/settings_fields.h"
#include "core/text/extension_list.h"
namespace ovx {

// How a list shows a user or mailing list: "user@domain", "domain  -  user" and so on, ten ways in all; the last five
// add the group.
std::string userDisplayMethodName(unsigned method);
std::string formatUserDisplay(unsigned method, std::string_view user, std::string_view domain,
                              std::string_view group = {});
// The reverse. What the text does not tell stays as it was.
void parseUserDisplay(unsigned method, std::string_view text, std::string& user, std::string& domain);

// What the settings program remembers between runs; the file "gui.ini".
// clang-format off
struct GUISettings {
    // Where mail to learn from lies: a folder of an account, or one of the disk.
    struct Source {
        bool          accountDir = true;
        std::string   domain, user, dir, physicalDir;
        ExtensionList exts{"txt"};

        bool operator==(const Source&) const = default;
    };

    std::string     userSelectedDomain, userSelectedGroup;
    Choice<0, 9, 0> userDisplayMethod;
    std::string     mlSelectedDomain;
    Choice<0, 4, 0> mlDisplayMethod;
    Source          bayesSpam, bayesNonSpam;

    bool operator==(const GUISettings&) const = default;

    std::string formatUser(std::string_view user, std::string_view domain, std::string_view group) const {
        return formatUserDisplay(userDisplayMethod.value, user, domain, group);
    }
    void parseUser(std::string_view text, std::string& user, std::string& domain) const {
        parseUserDisplay(userDisplayMethod.value, text, user, domain);
    }
    std::string formatMailingList(std::string_view user, std::string_view domain) const {
        return formatUserDisplay(mlDisplayMethod.value, user, domain);
    }
    void parseMailingList(std::string_view text, std::string& user, std::string& domain) const {
        parseUserDisplay(mlDisplayMethod.value, text, user, domain);
    }

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("userselecteddomain",      r.userSelectedDomain);
        field("userselectedgroup",       r.userSelectedGroup);
        field("userdisplaymethod",       r.userDisplayMethod);
        field("mlselecteddomain",        r.mlSelectedDomain);
        field("mldisplaymethod",         r.mlDisplayMethod);
        field("bayesspamaccountdir",     r.bayesSpam.accountDir);
        field("bayesspamdomain",         r.bayesSpam.domain);
        field("bayesspamuser",           r.bayesSpam.user);
        field("bayesspamdir",            r.bayesSpam.dir);
        field("bayesspamphysicaldir",    r.bayesSpam.physicalDir);
        field("bayesspamexts",           r.bayesSpam.exts);
        field("bayesnonspamaccountdir",  r.bayesNonSpam.accountDir);
        field("bayesnonspamdomain",      r.bayesNonSpam.domain);
        field("bayesnonspamuser",        r.bayesNonSpam.user);
        field("bayesnonspamdir",         r.bayesNonSpam.dir);
        field("bayesnonspamphysicaldir", r.bayesNonSpam.physicalDir);
        field("bayesnonspamexts",        r.bayesNonSpam.exts);
    }
};
// clang-format on

}  // namespace ovx
