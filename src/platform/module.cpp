#include "platform/module.h"

#include <dlfcn.h>

#include "platform/native_paths.h"
namespace ovx::platform {

void* loadFunction(std::string_view library, const char* name, std::string& whyNot) {
    void* loaded = ::dlopen(nativePath(absolutePath(library)).c_str(), RTLD_NOW);
    void* function = loaded ? ::dlsym(loaded, name) : nullptr;
    if (!function) whyNot = ::dlerror();
    return function;
}

}  // namespace ovx::platform
