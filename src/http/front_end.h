#pragma once
#include <string_view>

#include "http/http_api.h"
namespace ovx {

// Answers with a file of the browser application that lies in `folder`. Every path that names no file is one of the
// application's own routes and gets "index.html". Without a folder nothing is found.
void serveFrontEnd(HTTPCall& call, std::string_view folder);

}  // namespace ovx
