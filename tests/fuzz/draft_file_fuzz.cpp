// A draft's file, which anybody can mail: the session's id gets into nothing but links to the session, and out again.
#include <cstdint>
#include <cstdlib>

#include "webmail/compose/draft_file.h"
#include "webmail/compose/picture_links.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace ovx;
    const std::string_view file(reinterpret_cast<const char*>(data), size), id = "FirstSession";
    const auto fields = loadDraftState(file, id);
    if (!fields) return 0;

    const auto nowhere = [](const std::string&) { return std::string(); };
    const std::string inOtherSession = loadDraftState(file, "OtherSession")->body;
    if (replacePictureLinks(fields->body, nowhere) != replacePictureLinks(inOtherSession, nowhere)) std::abort();

    ComposeFields bodyAlone;  // the length of another text could complete an id
    bodyAlone.html = fields->html;
    bodyAlone.body = fields->body;
    const std::string saved = saveDraftState(bodyAlone, id);
    if (saved.find(id) != std::string::npos || !loadDraftState(saved, id)) std::abort();
    return 0;
}
