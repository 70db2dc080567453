#pragma once
#include "platform/outcome.h"
namespace ovx {

// What became of saving one of the anti-spam databases, which are written only when they have changed.
enum class Saved { unchanged, written };
using SaveOutcome = platform::Outcome<Saved>;

}  // namespace ovx
