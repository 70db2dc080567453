#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/named_lock.h"
#include "platform/named_pipe.h"
namespace ovx {

// What connects the loader with the main program that it watches. Both know it by a name that the loader makes up and
// gives to the main program when it starts it.
struct LoaderLink {
    explicit LoaderLink(std::string_view name);

    platform::NamedLock beAlive;  // held by the loader as long as the main program is to run
    platform::NamedLock isAlive;  // held by the main program from its start to its end
    platform::NamedLock close;    // taken by the main program to end the loader as well
    platform::NamedPipe signs;    // what the main program says of itself: a `SignOfLife` a line

    void removeNames() const;  // once both have opened it
};

// "I am alive, and these ports should answer."
struct SignOfLife {
    struct Port {
        std::string service, host;
        std::uint16_t number = 0;
        bool operator==(const Port&) const = default;
    };
    std::vector<Port> ports;

    bool operator==(const SignOfLife&) const = default;
    std::string text() const;
    static SignOfLife parse(std::string_view text);
};

// The main program holds this lock file in the program folder while it lives, whoever started it.
constexpr std::string_view mainProgramLock = "mainsync";

}  // namespace ovx
