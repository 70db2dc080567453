#include "access/imap4.h"
namespace ovx {

IMAP4::IMAP4(GenSystems& systems, RetrievalTrigger& retrievals)
    : WithSettings({"imap4", "IMAP4", MessageId::imap4SettingsNotLoaded, MessageId::imap4SettingsNotSaved}, systems,
                   MessageId::imap4PortNotOpened),
      shared_{settings(), retrievals} {}

}  // namespace ovx
