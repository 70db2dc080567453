#include <set>

#include "core/crypto/certificate_files.h"
#include "core/crypto/certificates.h"
#include "core/files/folders.h"
#include "core/text/strings.h"
#include "remoteadmin/state/state_api.h"
#include "server/mail_server.h"
namespace ovx {
namespace {

// No other name from outside is ever joined to the folder to read or delete.
std::set<std::string> listedNames() {
    std::set<std::string> names;
    for (std::string& name : listCertificateNames(certificateFolder))
        if (!containsText(name, "..")) names.insert(std::move(name));
    return names;
}

// To whatever makes a certificate or a key: `made` under its key and `done` in the log, or the failure in the log.
struct Making {
    std::string_view action, key, error;

    BaseVM answer(RAApi& api, const std::string& failure, std::string_view done = {},
                  std::string_view made = {}) const {
        api.log().logResult(action, failure.empty() ? done : failure, failure.empty());
        BaseVM reply = makeResponseOf(key, failure.empty() ? made : "");
        if (!failure.empty()) reply.errors.emplace_back(error);
        return reply;
    }
};

bool isMadeWithout(std::string_view text, std::string_view refused) {
    return !text.empty() && text.find_first_of(refused) == text.npos;
}

bool isValidSubject(std::string_view name, const SSLCertificateControl::Subject& subject) {
    for (const std::string_view text : std::initializer_list<std::string_view>{
             name, subject.organisation, subject.department, subject.city, subject.state})
        if (!isCertificateText(text)) return false;
    return isCertificateHostName(subject.commonName) && !subject.country.empty();
}

FileAnswer sendCertificate(RAApi& api, const std::string& name) {
    if (!listedNames().contains(name)) return api.sendNotFound();
    const auto pem = platform::readFile(getCertificatePath(certificateFolder, name));
    return pem ? api.sendAsFile(withoutPrivateKeys(*pem), "crt") : api.sendNotFound();
}

// Answers what went wrong.
std::string importUploads(RAApi& api, std::size_t certificateUpload, std::size_t keyUpload, const std::string& name) {
    HandedFiles files;  // for as long as this takes
    const auto certificate = files.create({}, HandedFiles::Life::session),
               key = files.create({}, HandedFiles::Life::session);
    const HTTPBody& body = api.form().body();
    if (!certificate || !key || !body.saveUpload(certificateUpload, *certificate) || !body.saveUpload(keyUpload, *key))
        return "could not read the uploaded files";
    (void)createFolderPath(certificateFolder);  // or the import fails
    return SSLCertificateControl::importCertificate(*certificate, *key, std::string(certificateFolder) + name + ".crt",
                                                    true);
}

}  // namespace

FileAnswer getCertificates(RAApi& api) {
    if (const std::string name = api.query("name"); !name.empty()) return sendCertificate(api, name);

    const std::vector<std::string> names = listCertificateNames(certificateFolder);
    JsonValue::List details;
    for (const std::string& name : names) {
        const CertificateInfo info = readCertificateInfo(getCertificatePath(certificateFolder, name));
        details.push_back(JsonValue::Object{{"name", name}, {"issuedBy", info.issuedBy}, {"expires", info.expires}});
    }
    return makeResponse({{"certificates", jsonList(names)}, {"details", details}});
}

BaseVM postCertificatesCreate(RAApi& api) {
    constexpr Making creating{"Create SSL Certificate", "name", "errorCreateCertificateFailed"};
    const POSTReader form = api.form();
    const std::string name = form.getField("name");
    const SSLCertificateControl::Subject subject{.commonName = form.getField("commonName"),
                                                 .department = form.getField("department"),
                                                 .organisation = form.getField("organisation"),
                                                 .email = form.getField("email"),
                                                 .city = form.getField("city"),
                                                 .state = form.getField("state"),
                                                 .country = form.getField("country")};
    const int days = textToInt(form.getField("days")), bits = textToInt(form.getField("bits"));
    if (!isValidSubject(name, subject) || days <= 0 || (bits != 2048 && bits != 4096))
        return creating.answer(api, "invalid input for '" + name + "'");

    (void)createFolderPath(certificateFolder);  // or writing the key fails
    const std::string failure =
        SSLCertificateControl::createKeyAndCertificate(name, certificateFolder, subject, days, bits);
    return creating.answer(api, failure, name, name);
}

BaseVM postCertificatesImport(RAApi& api) {
    constexpr Making importing{"Import SSL Certificate", "name", "errorImportCertificateFailed"};
    const HTTPBody& body = api.form().body();
    if (body.getKind() != HTTPBodyKind::multipart) return importing.answer(api, "no uploaded files");
    const auto certificate = body.findUpload("cert"), key = body.findUpload("key");
    if (!certificate || !key || body.getUpload(*certificate).fileName.empty() || body.getUpload(*key).fileName.empty())
        return importing.answer(api, "certificate and private key files are both required");

    std::string name = api.query("name");
    if (name.empty()) {
        const std::string fileName = body.getUpload(*certificate).fileName;
        name = fileName.substr(0, fileName.find('.'));
    }
    if (!isMadeWithout(name, "<>:\"/\\|?*,\r\n\t") || containsText(name, ".."))
        return importing.answer(api, "invalid name '" + name + "'");
    return importing.answer(api, importUploads(api, *certificate, *key, name), name, name);
}

BaseVM postCertificatesDelete(RAApi& api) {
    constexpr std::string_view action = "Delete SSL Certificates";
    auto listed = listedNames();
    const std::vector<std::string> names = splitString(api.form().getField("certificates"), ',');
    for (const std::string& name : names) {
        const std::string usedBy = api.server().findUsersOfCertificate(name);
        if (usedBy.empty()) continue;
        api.log().logError(action, name, Status(MessageId::recordInUse, usedBy));
        return makeErrorResponse("errorInUse", JsonValue::Object{{"deletedCount", 0u}, {"usedBy", usedBy}});
    }
    unsigned deleted = 0;
    for (const std::string& name : names)
        if (listed.erase(name) > 0 && deleteCertificate(certificateFolder, name)) ++deleted;
    api.log().logResult(action, uintToString(deleted) + " deleted.", true);
    return makeResponseOf("deletedCount", deleted);
}

BaseVM postGetDKIMKey(RAApi& api) {
    return makeResponseOf("publicKey", api.context().dkimKeys.getPublicKey(api.form().getField("domain")));
}

BaseVM postGenerateDKIMKey(RAApi& api) {
    constexpr Making generating{"Generate DKIM Key", "publicKey", "errorGenerateDKIMKeyFailed"};
    const std::string domain = api.form().getField("domain");
    const DKIMKeys::Generated key = api.context().dkimKeys.generate(domain);
    return generating.answer(api, key.error, domain, key.publicKey);
}

}  // namespace ovx
