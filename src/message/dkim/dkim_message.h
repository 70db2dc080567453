#pragma once
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "message/dkim/dkim_canonical.h"
#include "message/mime/message_lines.h"
#include "platform/ascii.h"
namespace ovx {

// A message file as DKIM reads it: the header first, then the body once for all hashes.
class DKIMMessage {
public:
    // On the way out a lone CR becomes a blank, and that is what must be signed.
    enum class Text { asItCame, asItLeaves };
    explicit DKIMMessage(Text text = Text::asItCame) : text_(text) {}

    // False when the file cannot be read, or its header is longer than any sound one.
    [[nodiscard]] bool open(std::string_view path);

    std::vector<std::string_view> getFields(std::string_view name) const;  // from the top, each with its folds
    // The fields that a signature names, each with its line end: the lowest of a name first, then the one above it (RFC
    // 6376 5.4.2). The signature's own field is not among them.
    std::string getSignedText(const std::vector<std::string>& names, DKIMForm form,
                              std::string_view ownField = {}) const;
    // Once. False when the file cannot be read to its end.
    [[nodiscard]] bool hashBody(std::vector<DKIMBodyHash>& hashes);

private:
    bool nextLine(std::string_view& line);

    const Text text_;
    MessageLines lines_;
    std::string_view rest_;  // of a line that has bare LFs in it; each ends a line here
    bool hasRest_ = false;
    std::string changed_;  // the last line, when it had to be
    std::string header_;
    std::unordered_map<std::string_view, std::vector<std::string_view>, HashNoCase, EqualNoCase> fields_;
};

}  // namespace ovx
