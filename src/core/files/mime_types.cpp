#include "core/files/paths.h"
#include "platform/ascii.h"

namespace ovx {
namespace {

struct MimeType {
    std::string_view extension, type;
};

// clang-format off
constexpr MimeType mimeTypes[] = {
    {"jpe",   "image/jpeg"},
    {"jpg",   "image/jpeg"},
    {"jpeg",  "image/jpeg"},
    {"gif",   "image/gif"},
    {"bmp",   "image/bmp"},
    {"tif",   "image/tiff"},
    {"tiff",  "image/tiff"},
    {"png",   "image/png"},
    {"webp",  "image/webp"},
    {"svg",   "image/svg+xml"},
    {"txt",   "text/plain"},
    {"ini",   "text/plain"},
    {"htm",   "text/html"},
    {"html",  "text/html"},
    {"asp",   "text/html"},
    {"mp2",   "audio/mpeg"},
    {"mp3",   "audio/mpeg"},
    {"mpga",  "audio/mpeg"},
    {"kar",   "audio/midi"},
    {"mid",   "audio/midi"},
    {"midi",  "audio/midi"},
    {"wav",   "audio/x-wav"},
    {"ram",   "audio/x-pn-realaudio"},
    {"rm",    "audio/x-pn-realaudio"},
    {"mpe",   "video/mpeg"},
    {"mpeg",  "video/mpeg"},
    {"mpg",   "video/mpeg"},
    {"mov",   "video/quicktime"},
    {"qt",    "video/quicktime"},
    {"swf",   "application/x-shockwave-flash"},
    {"js",    "application/x-javascript"},
    {"ls",    "application/x-javascript"},
    {"mocha", "application/x-javascript"},
    {"mdb",   "application/msaccess"},
    {"doc",   "application/msword"},
    {"dot",   "application/msword"},
    {"docx",  "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
    {"dotx",  "application/vnd.openxmlformats-officedocument.wordprocessingml.template"},
    {"docm",  "application/vnd.ms-word.document.macroEnabled.12"},
    {"dotm",  "application/vnd.ms-word.template.macroEnabled.12"},
    {"xls",   "application/vnd.ms-excel"},
    {"xlt",   "application/vnd.ms-excel"},
    {"xla",   "application/vnd.ms-excel"},
    {"xlsx",  "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"},
    {"xltx",  "application/vnd.openxmlformats-officedocument.spreadsheetml.template"},
    {"xlsm",  "application/vnd.ms-excel.sheet.macroEnabled.12"},
    {"xltm",  "application/vnd.ms-excel.template.macroEnabled.12"},
    {"xlam",  "application/vnd.ms-excel.addin.macroEnabled.12"},
    {"xlsb",  "application/vnd.ms-excel.sheet.binary.macroEnabled.12"},
    {"ppt",   "application/vnd.ms-powerpoint"},
    {"pot",   "application/vnd.ms-powerpoint"},
    {"pps",   "application/vnd.ms-powerpoint"},
    {"ppa",   "application/vnd.ms-powerpoint"},
    {"pptx",  "application/vnd.openxmlformats-officedocument.presentationml.presentation"},
    {"potx",  "application/vnd.openxmlformats-officedocument.presentationml.template"},
    {"ppsx",  "application/vnd.openxmlformats-officedocument.presentationml.slideshow"},
    {"ppam",  "application/vnd.ms-powerpoint.addin.macroEnabled.12"},
    {"pptm",  "application/vnd.ms-powerpoint.presentation.macroEnabled.12"},
    {"potm",  "application/vnd.ms-powerpoint.presentation.macroEnabled.12"},
    {"ppsm",  "application/vnd.ms-powerpoint.slideshow.macroEnabled.12"},
    {"rtf",   "application/rtf"},
    {"pdf",   "application/pdf"},
    {"zip",   "application/zip"},
    {"css",   "text/css"},
    {"csv",   "text/csv"},
    {"ics",   "text/calendar"},
    {"vcf",   "text/vcard"},
};
// clang-format on

}  // namespace

std::string_view getMimeTypeForExtension(std::string_view extension) {
    for (const MimeType& row : mimeTypes)
        if (equalsNoCase(row.extension, extension)) return row.type;
    return "application/octet-stream";
}

}  // namespace ovx
