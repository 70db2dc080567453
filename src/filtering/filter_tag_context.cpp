#include "filtering/filter_tag_context.h"

#include "core/text/strings.h"
#include "message/compose/failure_tag_processor.h"
#include "platform/files.h"
namespace ovx {
namespace {
constexpr std::string_view hashes = "####";
}

std::string FilterTagContext::fillTags(const Email& mail, std::string text) const {
    if (text.find(hashes) == std::string::npos) return text;
    replaceAll(text, kind_ == Kind::rule ? "####RULENAME####" : "####SCANNERNAME####", name_);
    FailureTagProcessor tags;
    tags.setContextFromEmail(mail.getRemoteIp(), administrator_, &mail);
    tags.replaceTags(text);
    return text;
}
StringCompare FilterTagContext::fillTags(const Email& mail, StringCompare match) const {
    if (match.getText().find(hashes) == std::string::npos) return match;
    // What a stranger wrote stays one text.
    std::vector<std::string> texts = match.getAlternatives();
    for (std::string& text : texts) text = fillTags(mail, std::move(text));
    if (match.useStringList)
        for (std::string& text : texts) text = controlCharactersToBlanks(text);
    match.setAlternatives(texts);
    return match;
}
EmailAddress FilterTagContext::fillAddressTags(const Email& mail, const EmailAddress& address) const {
    EmailAddress filled;
    filled.setPersonalName(fillTags(mail, address.getPersonalName()));
    filled.setAddress(fillTags(mail, address.getAddress()));
    return filled;
}

ProgramStart FilterTagContext::fillCommand(const Email& mail, std::string_view program, std::string_view arguments,
                                           std::string_view path) const {
    ProgramStart start = filterCommand(program, arguments, path);
    for (std::size_t i = 1; i < start.arguments.size(); ++i)
        start.arguments[i] = controlCharactersToBlanks(fillTags(mail, std::move(start.arguments[i])));
    return start;
}
ProgramStart filterCommand(std::string_view program, std::string_view arguments, std::string_view path) {
    ProgramStart start;
    start.arguments = splitCommandLine(arguments);
    const std::string file = path.empty() ? "" : platform::nativePath(platform::absolutePath(path));
    if (!path.empty())
        for (std::string& argument : start.arguments) replaceAllNoCase(argument, "%s", file);
    start.arguments.insert(start.arguments.begin(), platform::absolutePath(platform::findAnyCase(program)));
    return start;
}

}  // namespace ovx
