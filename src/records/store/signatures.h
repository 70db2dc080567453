#pragma once
#include <algorithm>
#include <concepts>
#include <string>
#include <string_view>
#include <vector>

#include "core/catalogue/message_store.h"
#include "core/result.h"
#include "core/settings/settings_fields.h"
namespace ovx {

// HTML with copies of its own pictures, which it shows by "cid:" and their ids.
struct SignatureText {
    struct Picture {
        std::string id, type, content;  // "image/png", and in Base64
        bool operator==(const Picture&) const = default;

        template <class Record, class Field>
        static void eachField(Record& r, Field&& field) {
            field("id", r.id);
            field("type", r.type);
            field("content", r.content);
        }
    };

    SignatureText() = default;
    template <std::convertible_to<std::string_view> Text>
    SignatureText(const Text& html) : text(html) {}

    CutLines<10240> text;
    std::vector<Picture> pictures;

    const std::string& str() const { return text.str(); }
    const Picture* findPicture(std::string_view id) const {
        const auto found = std::ranges::find(pictures, id, &Picture::id);
        return found == pictures.end() ? nullptr : &*found;
    }
    bool operator==(const SignatureText&) const = default;
};
inline void readValue(const SettingsFileIni& file, std::string_view key, SignatureText& value) {
    readValue(file, key, value.text);
    readValue(file, std::string(key) + "pictures", value.pictures);
}
inline void writeValue(SettingsFileIni& file, std::string_view key, const SignatureText& value,
                       const WriteOptions& options) {
    writeValue(file, key, value.text, options);
    if (!value.pictures.empty()) writeValue(file, std::string(key) + "pictures", value.pictures, options);
}

// What the web pages put below new messages and below replies; the file "signtr.ini" of an account.
// clang-format off
struct Signatures {
    bool          enabled = false;
    SignatureText signature;
    bool          enableReplyForward = false;
    SignatureText signatureReplyForward;

    bool operator==(const Signatures&) const = default;
    void setDefaultSignature(const MessageStore& texts) { signature = defaultText(texts); }
    void setDefaultReplyForwardSignature(const MessageStore& texts) { signatureReplyForward = defaultText(texts); }
    Status validate() const { return {}; }  // its texts cannot be too long

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled",               r.enabled);
        field("signature",             r.signature);
        field("enablereplyforward",    r.enableReplyForward);
        field("signaturereplyforward", r.signatureReplyForward);
    }

private:
    static std::string defaultText(const MessageStore& texts) { return texts.getText(MessageId::defaultSignature); }
};
// clang-format on

}  // namespace ovx
