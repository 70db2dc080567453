#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "webmail/compose/compose_fields.h"

// The file that travels with a draft and keeps what a message cannot: the form as it was. Its text shows attached
// pictures by their names alone, for whichever session opens it.
namespace ovx {

constexpr std::uint32_t draftVersion = 3;

std::string saveDraftState(ComposeFields fields);
// Anybody can mail such a file, so its HTML is filtered. Nothing when it is cut off or of another version.
std::optional<ComposeFields> loadDraftState(std::string_view file);

}  // namespace ovx
