#include "gui/pages/certificate_dialogs.h"

#include <QPushButton>
#include <optional>

#include "core/crypto/certificate_files.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "gui/pickers/file_browse.h"
#include "platform/files.h"
namespace ovx {
namespace {
using namespace form;

// The name under which the files are written: where one is taken in any letter case, that one, if it may be replaced.
std::optional<std::string> claimName(QWidget* owner, const std::string& wanted) {
    (void)createFolderPath(certificateFolder);  // or writing fails, and says so
    const std::string taken = findCertificateName(certificateFolder, wanted);
    if (taken.empty()) return wanted;
    if (confirm(owner, "File already exists",
                "A certificate with this name already exists.\n\nDo you want to overwrite this file?"))
        return taken;
    return {};
}

std::vector<std::string> countryNames() {
    std::vector<std::string> names;
    for (unsigned i = 0; i < countryCount; ++i) names.emplace_back(getCountryName(i));
    return names;
}

}  // namespace

// --- A self-signed one ---

DlgCreateCert::DlgCreateCert(QWidget* owner)
    : CTreeDialog(owner, "Create self-signed certificate", "SSLCertificates#create-certificate") {
    // clang-format off
    setRows({
        text("&Certificate name", name_),
        date("&Expiry date",      expiry_),
        group("Details", {
            text("Common &name",   subject_.commonName),
            text("Email &address", subject_.email),
            text("Compan&y",       subject_.organisation),
            text("&Department",    subject_.department),
            text("C&ity",          subject_.city),
            text("Re&gion",        subject_.state),
            choiceAt("Co&untry",   country_, countryNames()),
        }),
        group("Private key length", {
            across({}, {radio("4096 &bits", keyBits_, 4096), radio("2048 bit&s", keyBits_, 2048)}),
        }),
    }, 30);
    // clang-format on
    addOkCancel([this] { return create(); });
    addHelp();
}

std::string_view DlgCreateCert::findInputError(qint64 days) const {
    if (!isCertificateText(name_)) return "Certificate name is not valid.";
    if (!isCertificateHostName(subject_.commonName)) return "Common name is not valid.";
    if (!isCertificateText(subject_.department)) return "Department is not valid.";
    if (!isCertificateText(subject_.organisation)) return "Organisation is not valid.";
    if (!isCertificateText(subject_.city)) return "City/town is not valid.";
    if (!isCertificateText(subject_.state)) return "State/province name is not valid.";
    return days < 1 ? "Expiry date must be at least 1 day after creation date." : "";
}

bool DlgCreateCert::create() {
    const qint64 days = QDate::currentDate().daysTo(expiry_);
    if (const std::string_view error = findInputError(days); !error.empty()) {
        inform(this, "Input error", error);
        return false;
    }
    const auto name = claimName(this, name_);
    if (!name) return false;

    subject_.country = getCountryCode(country_);
    std::string failure;
    runBeside([&, subject = subject_, bits = keyBits_] {
        failure = SSLCertificateControl::createKeyAndCertificate(*name, certificateFolder, subject, int(days), bits);
    });
    if (!failure.empty()) warn(this, "Certificate creation failed", failure);
    return failure.empty();
}

// --- One from elsewhere ---

DlgImportCert::DlgImportCert(QWidget* owner)
    : CTreeDialog(owner, "Import certificate", "SSLCertificates#import-certificate") {
    const auto browseKey = [this] {
        const std::string kind = "RSA Private Key";
        browseToOpen(this, keyFile_, {{kind, "key"}, {kind, "pem"}}, "key");
    };
    const auto browseCertificate = [this] {
        const std::string kind = "Base64 X509 Certificate";
        browseToOpen(this, certificateFile_, {{kind, "crt"}, {kind, "cer"}, {kind, "pem"}}, "crt");
    };
    // clang-format off
    setRows({
        text("&Private key", keyFile_).beside({button("&Browse", browseKey)}),
        text("&Certificate", certificateFile_).beside({button("Bro&wse", browseCertificate)}),
        text("Certificate &name (optional)", name_),
    }, 46);
    // clang-format on
    addOkCancel([this] { return importFiles(); }, "Import");
    addHelp();
}

bool DlgImportCert::importFiles() {
    const auto refuse = [this](std::string_view caption, std::string_view text) {
        inform(this, caption, text);
        return false;
    };
    if (!platform::fileExists(keyFile_)) return refuse("File not found", "Private key file (.key) could not be found.");
    if (!platform::fileExists(certificateFile_))
        return refuse("File not found", "Certificate file (.crt) could not be found");

    const std::string illegal = "\"*:;?><,|/\\";
    const std::string_view fileName = getFileNamePart(certificateFile_);
    const std::string wanted(name_.empty() ? fileName.substr(0, fileName.find('.')) : name_);
    if (wanted.empty() || name_.find_first_of(illegal + "\t\n\r") != name_.npos)
        return refuse("Import certificate", "The certificate name contains some illegal characters (" + illegal + ").");
    const auto name = claimName(this, wanted);
    if (!name) return false;

    const std::string target = getCertificatePath(certificateFolder, *name);
    const std::string failure = SSLCertificateControl::importCertificate(certificateFile_, keyFile_, target, true);
    if (!failure.empty()) warn(this, "Import failed", failure);
    return failure.empty();
}

// --- Looking at one ---

void showCertificate(QWidget* owner, const std::string& name) {
    const std::string description = describeCertificate(getCertificatePath(certificateFolder, name));
    CTreeDialog dialog(owner, toQt(name));
    dialog.setRows({shownLines({}, [&] { return description; }).named("Certificate").monospaced()}, 56, 38);
    dialog.addClose()->setDefault(true);
    dialog.run();
}

}  // namespace ovx
