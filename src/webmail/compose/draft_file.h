#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "webmail/compose/compose_fields.h"

// The file that travels with a draft and keeps what a message cannot: the form as it was. Links to attached pictures
// carry a marker in place of the session's id, so that a later session can put its own there.
namespace ovx {

constexpr std::uint32_t draftVersion = 3;

std::string saveDraftState(ComposeFields fields, std::string_view sessionId);
// Anybody can mail such a file, so its HTML is filtered. Nothing when it is cut off or of another version.
std::optional<ComposeFields> loadDraftState(std::string_view file, std::string_view sessionId);

}  // namespace ovx
