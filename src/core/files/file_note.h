#pragma once
#include <cstdint>
#include <string>

#include "platform/outcome.h"
namespace ovx {

// A text that belongs at the end of a file as soon as something else is safe on disk. It is kept with that: when the
// process ends in between, the next one writes it. A file whose size has changed since has it already, or is past it.
struct FileNote {
    std::string path;  // of a file that is there; empty when nothing is to be written
    std::uint64_t size = 0;
    std::string text;

    platform::Done write() const;
};

}  // namespace ovx
