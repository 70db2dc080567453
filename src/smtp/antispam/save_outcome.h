#pragma once
namespace ovx {

// What became of saving one of the anti-spam databases, which are written only when they have changed.
enum class SaveOutcome { unchanged, written, failed };

}  // namespace ovx
