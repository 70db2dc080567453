#include "message/missing_fields.h"

#include "core/text/strings.h"
#include "core/time/mail_dates.h"
#include "message/compose/mime_writing.h"
#include "message/dkim/dkim_signature.h"
namespace ovx {

std::vector<std::string> MissingFields::list() const {
    std::vector<std::string> fields;
    if (lacksDate_) fields.push_back("Date: " + currentDateRfc822(true, true));
    if (lacksId_) fields.push_back("Message-ID: " + makeMessageId(host_));
    return fields;
}

void MissingFields::handleOtherField(const HeaderField& field) {
    std::vector<std::string> settled{std::string(field.name)};
    // It also says of a field that there is none: one that came later would break it.
    if (endsWithNoCase(field.name, "-Signature"))
        settled = DKIMSignatureTags::parse("Signature:" + std::string(field.value)).getSignedFields();
    lacksDate_ = lacksDate_ && !listContainsNoCase(settled, "Date");
    lacksId_ = lacksId_ && !listContainsNoCase(settled, "Message-ID");
}

}  // namespace ovx
