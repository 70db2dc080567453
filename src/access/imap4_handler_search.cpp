#include "access/imap4_handler.h"
namespace ovx {

void IMAP4Handler::search(bool /*uidMode*/) {
    if (needsSelected("Search")) no("Search Failure: This command is not available.");
}

}  // namespace ovx
