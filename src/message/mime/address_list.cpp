#include "message/mime/address_list.h"

#include <string>

#include "core/text/charsets.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

constexpr std::size_t longestEncodedName = 2000;

bool isAddressCharacter(char c) {
    return c > ' ' && c < 127 && std::string_view("\"(),:;<>[\\]").find(c) == std::string_view::npos;
}
std::string addressCharacters(std::string_view text) {
    std::string out(trim(text));
    if (const EmailAddress whole(out); whole.isValid()) return joinAddress(whole.getLocalPart(), whole.getDomain());
    // Without its letters beyond ASCII an address would be somebody else's.
    const bool isInternational = containsNonAscii(out) && isValidUtf8(out);
    std::erase_if(out, [&](char c) { return (c & 0x80) != 0 ? !isInternational : !isAddressCharacter(c); });
    return out;
}

// Walks through the value character by character. What it cannot make sense of is skipped up to the next comma.
class ListParser {
public:
    ListParser(std::vector<EmailAddress>& out, std::size_t most) : out_(out), most_(most) {}

    void parse(std::string_view text) {
        for (std::size_t i = 0; i < text.size() && out_.size() < most_; ++i) {
            const char c = text[i];
            if (inComment_) {
                if (c == '\\')
                    ++i;
                else if (c == ')')
                    inComment_ = false;
            } else if (c == '\\' && (state_ == phrase || state_ == angle)) {
                if (++i < text.size()) (state_ == phrase ? phrase_ : angle_) += text[i];
            } else if (c == '(' && !((state_ == phrase || state_ == angle) && quoted_)) {
                inComment_ = true;
            } else {
                take(c);
            }
        }
        if (state_ == phrase) addPhrase(std::string(trim(phrase_)));
        if (state_ == afterQuotes) add({}, trim(phrase_));
        if (state_ == angle) add(addressCharacters(angle_), trim(phrase_));
    }

private:
    enum State { between, phrase, afterQuotes, angle };

    void take(char c) {
        switch (state_) {
            case between: return takeBetween(c);
            case phrase: return takePhrase(c);
            case afterQuotes: return takeAfterQuotes(c);
            case angle: return takeAngle(c);
        }
    }
    void takeBetween(char c) {
        if (c == ',' || c == ';') {
            skipping_ = false;
            if (c == ';') inGroup_ = false;
        } else if (skipping_ || c == ' ' || c == '\t') {
            return;
        } else if (c == '<') {
            beginAngle();
        } else if (c == ':' && !inGroup_) {
            inGroup_ = true;
        } else {
            state_ = phrase;
            quoted_ = c == '"';
            if (!quoted_) phrase_ += c;
        }
    }
    void takePhrase(char c) {
        if (quoted_ && c == '"')
            state_ = afterQuotes;
        else if (quoted_)
            phrase_ += c;
        else if (c == '<')
            beginAngle();
        else if (c == '"')
            quoted_ = true;
        else if (c == ':' && !inGroup_)
            inGroup_ = true, phrase_.clear(), state_ = between;
        else if (c == '>' || c == ',' || c == ';')
            addPhrase(addressCharacters(phrase_)), end(c);
        else
            phrase_ += c;
    }
    void takeAfterQuotes(char c) {
        if (c == ',' || c == ';')
            add({}, addressCharacters(phrase_)), end(c);
        else if (c == '<')
            beginAngle();
        else if (c != ' ' && c != '\t') {
            state_ = phrase;  // a name of quoted and plain words, or an address that begins with one
            quoted_ = c == '"';
            if (c == '@' && !isValidLocalPart(phrase_)) phrase_ = '"' + phrase_ + '"';
            if (!quoted_) phrase_ += c;
        }
    }
    void beginAngle() {
        state_ = angle;
        quoted_ = false;
    }
    void takeAngle(char c) {
        if (!quoted_ && (c == ',' || c == '>' || c == ';'))
            return add(addressCharacters(angle_), trim(phrase_)), end(c);
        if (c == '"' && (quoted_ || trim(angle_).empty())) quoted_ = !quoted_;
        angle_ += c;
    }

    void end(char c) {
        phrase_.clear();
        angle_.clear();
        state_ = between;
        if (c == ';') inGroup_ = false;
        skipping_ = c == '>';
    }
    void addPhrase(const std::string& text) {
        if (text.find('@') != std::string::npos)
            add(text, {});
        else
            add({}, text);
    }
    void add(std::string_view address, std::string_view name) {
        if (out_.size() >= most_) return;
        // An encoded name says less than its length: it is cut when it is decoded, or its end would be lost and nobody
        // could read it.
        const bool isEncoded = name.find("=?") != std::string_view::npos;
        EmailAddress& entry =
            out_.emplace_back(std::string_view(), isEncoded ? name.substr(0, longestEncodedName) : "");
        entry.setAddress(address);
        if (!isEncoded) entry.setPersonalName(name);
    }

    std::vector<EmailAddress>& out_;
    const std::size_t most_;
    State state_ = between;
    bool inComment_ = false, quoted_ = false, inGroup_ = false, skipping_ = false;
    std::string phrase_, angle_;
};

}  // namespace

void parseAddressList(std::string_view text, std::vector<EmailAddress>& out, std::size_t most) {
    ListParser(out, most).parse(text);
}

EmailAddress parseFirstAddress(std::string_view text) {
    std::vector<EmailAddress> list;
    ListParser(list, 1).parse(text);
    return list.empty() ? EmailAddress() : list.front();
}

}  // namespace ovx
