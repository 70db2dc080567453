#pragma once
namespace ovx {

// What a filter's settings name on the disk can vanish after they were made: a program, a folder. Whoever sets up a
// filter must name what is there. Stored settings stay as they are without it, and what needs it is skipped.
enum class MissingFiles { refused, accepted };

}  // namespace ovx
