#pragma once
#include <QDate>
#include <string>

#include "core/catalogue/countries.h"
#include "core/crypto/certificates.h"
#include "gui/dialogs.h"

// The dialogs that put a certificate into the server's folder. They stay until that is done or given up.
namespace ovx {

class DlgCreateCert : public CTreeDialog {
public:
    explicit DlgCreateCert(QWidget* owner);

private:
    std::string_view findInputError(qint64 days) const;
    bool create();

    std::string name_;
    QDate expiry_ = QDate::currentDate();
    SSLCertificateControl::Subject subject_;
    unsigned country_ = defaultCountry;
    int keyBits_ = 4096;
};

class DlgImportCert : public CTreeDialog {
public:
    explicit DlgImportCert(QWidget* owner);

private:
    bool importFiles();

    std::string keyFile_, certificateFile_, name_;
};

void showCertificate(QWidget* owner, const std::string& name);  // as text

}  // namespace ovx
