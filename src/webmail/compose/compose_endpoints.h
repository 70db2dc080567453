#pragma once
#include "webmail/session/web_mail_api_session.h"

// Writing mail: "compose" begins one and tells its number, attachments are added, and sending or saving it with the
// whole form ends it.
namespace ovx {

// --- compose_form.cpp: a new mail, a reply, a forward, or a draft to go on with
BaseVM getCompose(WebMailApiSession& api);
BaseVM postComposeConvertBodyToHtml(WebMailApiSession& api);
BaseVM postComposeConvertBodyToText(WebMailApiSession& api);

// --- compose_attachments.cpp
BaseVM postComposeAttachmentUpload(WebMailApiSession& api);
BaseVM postComposeAttachmentFileStore(WebMailApiSession& api);
BaseVM postComposeAttachmentDelete(WebMailApiSession& api);
FileAnswer sendComposeAttachment(WebMailApiSession& api);

// --- compose_finish.cpp
BaseVM postComposeSend(WebMailApiSession& api);
BaseVM postComposeSaveDraft(WebMailApiSession& api);

}  // namespace ovx
