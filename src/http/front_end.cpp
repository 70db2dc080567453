#include "http/front_end.h"

#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
namespace ovx {

void serveFrontEnd(HTTPCall& call, std::string_view folder) {
    if (folder.empty()) return call.reply.setNotFound();  // that would be the program's folder, with all the mail
    std::string_view path = call.request.getPath();
    if (path.starts_with("\\_")) return call.reply.setRedirect("\\");
    if (path.starts_with('\\')) path.remove_prefix(1);

    const std::string base = normalizeFolderPath(folder);
    std::string file = platform::findAnyCase(base + std::string(path));
    if (!platform::fileExists(file)) file = platform::findAnyCase(base + "index.html");
    call.reply.setCacheable(true);
    // The page names the scripts of its version: without a word, a browser keeps it for days after an upgrade.
    const bool isPage = equalsNoCase(getFileExtension(file), "html");
    call.reply.setFile(file, {.checkIfModified = true, .headers = isPage ? "Cache-Control: no-cache\r\n" : ""});
}

}  // namespace ovx
