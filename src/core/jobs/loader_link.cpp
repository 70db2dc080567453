#include "core/jobs/loader_link.h"

#include "core/text/strings.h"
namespace ovx {

LoaderLink::LoaderLink(std::string_view name)
    : beAlive(std::string(name) + "_BEALIVE"),
      isAlive(std::string(name) + "_ISALIVE"),
      close(std::string(name) + "_CLOSE"),
      signs(std::string(name) + "_SIGNS") {}

void LoaderLink::removeNames() const {
    for (const auto* lock : {&beAlive, &isAlive, &close}) lock->removeName();
    signs.removeName();
}

std::string SignOfLife::text() const {
    std::string text;
    for (const Port& port : ports)
        text.append(port.service + " " + port.host + " " + uintToString(port.number)).append(";");
    return text;
}
SignOfLife SignOfLife::parse(std::string_view text) {
    SignOfLife sign;
    for (const std::string& port : splitString(text, ';'))
        if (const auto words = splitString(port, ' '); words.size() == 3)
            sign.ports.push_back({words[0], words[1], std::uint16_t(textToULong(words[2]))});
    return sign;
}

}  // namespace ovx
