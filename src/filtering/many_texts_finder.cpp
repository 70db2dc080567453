#include "filtering/many_texts_finder.h"

#include "platform/ascii.h"
namespace ovx {

ManyTextsFinder::ManyTextsFinder(const std::vector<std::string>& texts) {
    if (texts.empty()) return;
    window_ = std::ranges::min(texts, {}, &std::string::size).size();
    window_ = std::min<std::size_t>(window_, 255);
    skips_.fill(std::uint8_t(window_ - shortest + 1));
    for (std::size_t i = 0; i < texts.size(); ++i) {
        for (std::size_t end = shortest; end <= window_; ++end) {
            std::uint8_t& skip = skips_[hash(texts[i].data() + end - shortest)];
            skip = std::min(skip, std::uint8_t(window_ - end));
        }
        entries_.push_back({hash(texts[i].data() + window_ - shortest), i, texts[i]});
    }
    std::ranges::sort(entries_, {}, &Entry::block);
}

// Upper and lower case letters differ in one bit, which does not count.
unsigned ManyTextsFinder::hash(const char* bytes) {
    const auto fold = [](char c) { return unsigned(static_cast<unsigned char>(c)) & 0xDFu; };
    return (fold(bytes[0]) ^ fold(bytes[1]) << 4 ^ fold(bytes[2]) << 8) & 0x7FFF;
}
bool ManyTextsFinder::isAt(std::string_view line, std::size_t begin, std::string_view text) {
    return line.size() - begin >= text.size() && equalsNoCase(line.substr(begin, text.size()), text);
}

}  // namespace ovx
