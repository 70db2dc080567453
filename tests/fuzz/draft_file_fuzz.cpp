// A draft's file, which anybody can mail: the session's id gets into nothing but links to the session, and out again.
#include <cstdint>
#include <cstdlib>

#include "core/crypto/random_text.h"
#include "webmail/compose/draft_file.h"
#include "webmail/compose/picture_links.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace ovx;
    static const std::string id = randomAlnum(50);
    const std::string_view file(reinterpret_cast<const char*>(data), size);
    const auto fields = loadDraftState(file, id);
    if (!fields || file.find(id) != file.npos) return 0;  // a fuzzer learns from comparisons

    const auto nowhere = [](const std::string&) { return std::string(); };
    if (replacePictureLinks(fields->body, nowhere).find(id) != std::string::npos) std::abort();
    const auto saved = saveDraftState(*fields, id);
    if (saved && (saved->find(id) != std::string::npos || !loadDraftState(*saved, id))) std::abort();
    return 0;
}
