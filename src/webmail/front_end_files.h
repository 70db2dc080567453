#pragma once
#include "records/webmail/web_mail_settings.h"
namespace ovx {

// Keeps two files of every template folder in step with the settings, so that another web server can publish the folder
// too: "assets\config.json" tells the pages where the API is, and "Web.config", which is never written over, lets IIS
// lead every route to them. A folder that does not take them stays as it is.
void writeFrontEndFiles(const WebMailSettings& settings);

}  // namespace ovx
