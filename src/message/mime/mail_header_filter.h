#pragma once
#include <string>
namespace ovx {

// Which characters header texts may show to a client, besides ASCII letters and digits.
struct MailHeaderFilter {
    static constexpr const char* everything = "_x_";
    std::string textCharacters = everything;  // in the subject
    std::string nameCharacters = everything;  // in personal names
};

}  // namespace ovx
