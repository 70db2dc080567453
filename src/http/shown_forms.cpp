#include "http/shown_forms.h"

#include "core/crypto/random_text.h"
namespace ovx {

const ShownForms::Kept* ShownForms::find(std::string_view token) const {
    const auto found = std::ranges::find(kept_, token, &Kept::token);
    return found == kept_.end() ? nullptr : &*found;
}

void ShownForms::add(std::type_index type, std::string_view name, std::shared_ptr<const void> record,
                     std::size_t size) {
    kept_.push_front({randomAlnum(20), std::string(name), type, std::move(record), size});
    size_ += size;
}

void ShownForms::putTokenInto(FileAnswer& answer) {
    const std::string token = std::exchange(toBeTold_, {});
    auto* envelope = std::get_if<BaseVM>(&answer);
    if (token.empty() || !envelope) return;
    if (!kept_.empty() && kept_.front().token == token && kept_.front().size == smallest) {
        const std::size_t shown = writeCompactJson(envelope->data).size();
        kept_.front().size += shown;
        size_ += shown;
    }
    for (; size_ > room_ && kept_.size() > 1; kept_.pop_back()) size_ -= kept_.back().size;
    if (envelope->errors.empty()) envelope->data[key] = token;
}

}  // namespace ovx
