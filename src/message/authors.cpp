#include "message/authors.h"

#include <algorithm>

#include "core/text/charsets.h"
#include "core/text/strings.h"
#include "message/mime/encoded_words.h"
#include "message/mime/mail_header.h"
namespace ovx {
namespace {

bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }
bool endsAddress(char c) { return isBlank(c) || std::string_view("\"'(),:;<>[]\\").find(c) != std::string_view::npos; }

class FromFields : public MailHeader {
public:
    std::vector<EmailAddress> addresses;
    bool isAmbiguous = false;

private:
    void handleOtherField(const HeaderField& field) override {
        if (!equalsNoCase(field.name, "From")) return;
        isAmbiguous |= field.isCut;
        bool isQuoted = false;
        for (std::size_t i = 0; i < field.value.size(); ++i) {
            const char c = field.value[i];
            if (c == '\\') ++i;
            if (c == '"') isQuoted = !isQuoted;
            if (c == '@') isAmbiguous |= !add(field.value, i) && !isQuoted;
        }
        std::string text(field.value);
        if (!decodeEncodedWords(text)) return;
        (void)ensureUtf8(text);
        for (auto at = text.find('@'); at != text.npos; at = text.find('@', at + 1)) (void)add(text, at);
    }
    // False when this is no address as it stands. One with blanks or comments in its middle is valid, but not every
    // program reads the same.
    bool add(std::string_view text, std::size_t at) {
        std::size_t begin = at, end = at + 1;
        while (begin > 0 && !endsAddress(text[begin - 1])) --begin;
        while (end < text.size() && !endsAddress(text[end])) ++end;
        const EmailAddress address(text.substr(begin, end - begin));
        if (!address.isValid()) return false;
        if (std::ranges::find(addresses, address) == addresses.end()) addresses.push_back(address);
        while (end < text.size() && (isBlank(text[end]) || text[end] == '('))
            end = text[end] == '(' ? std::min(text.find(')', end), text.size() - 1) + 1 : end + 1;
        return end == text.size() || text[end] != '.';
    }
};

}  // namespace

std::optional<std::vector<EmailAddress>> findAuthors(const Email& mail) {
    FromFields header;
    if (!header.readFile(mail.getTempFilePath()) || header.isAmbiguous || header.addresses.empty()) return {};
    return std::move(header.addresses);
}

}  // namespace ovx
