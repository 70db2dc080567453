#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "message/mime/mail_header.h"
namespace ovx {

// Printers and scripts send mail without the fields that large providers ask for. Feed it the header's lines; then it
// has those that are to stand below them.
class MissingFields : public MailHeader {
public:
    explicit MissingFields(std::string_view host) : host_(host) {}  // of a new id
    std::vector<std::string> list() const;

private:
    void handleOtherField(const HeaderField& field) override;

    std::string host_;
    bool lacksDate_ = true, lacksId_ = true;
};

}  // namespace ovx
