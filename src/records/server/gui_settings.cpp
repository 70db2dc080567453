#include "records/server/gui_settings.h"

#include <array>

#include "core/text/strings.h"
namespace ovx {
namespace {

struct Form {
    std::string_view separator;
    bool domainFirst;
};
constexpr std::array<Form, 5> forms{
    {{"@", false}, {"  @", false}, {"  @  ", false}, {"  -  ", false}, {"  -  ", true}}};

}  // namespace

std::string userDisplayMethodName(unsigned method) { return formatUserDisplay(method, "user", "domain", "group"); }

std::string formatUserDisplay(unsigned method, std::string_view user, std::string_view domain, std::string_view group) {
    if (method >= 2 * forms.size()) return {};
    const Form& form = forms[method % forms.size()];
    std::string text(form.domainFirst ? domain : user);
    text.append(form.separator).append(form.domainFirst ? user : domain);
    if (method >= forms.size()) text.append("  (").append(group).append(")");
    return text;
}

void parseUserDisplay(unsigned method, std::string_view text, std::string& user, std::string& domain) {
    if (method >= 2 * forms.size()) {
        user = text;
        domain.clear();
        return;
    }
    if (method >= forms.size()) text = trimRight(text.substr(0, text.find(" (")));
    const Form& form = forms[method % forms.size()];
    std::string& first = form.domainFirst ? domain : user;
    std::string& second = form.domainFirst ? user : domain;
    const auto at = text.find(form.separator);
    first = text.substr(0, at);
    if (at != text.npos) second = text.substr(at + form.separator.size());
}

}  // namespace ovx
