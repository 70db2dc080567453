// A draft's file, which anybody can mail: what was loaded from one is saved and loaded again as it is.
#include <cstdint>
#include <cstdlib>

#include "webmail/compose/draft_file.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace ovx;
    const auto fields = loadDraftState({reinterpret_cast<const char*>(data), size});
    if (fields && loadDraftState(saveDraftState(*fields)) != fields) std::abort();
    return 0;
}
