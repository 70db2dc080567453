#include "access/imap4_handler.h"
namespace ovx {

void IMAP4Handler::fetch(bool /*uidMode*/) {
    if (needsSelected("Fetch")) no("Fetch Failure: This command is not available.");
}

}  // namespace ovx
