#pragma once
#include <string>
#include <string_view>
namespace ovx {

// Makes and imports the keys and certificates of the TLS services, in PEM form: NAME.key, NAME.csr and NAME.crt in one
// folder. Each operation answers an error text, empty when it worked. Files of that name are replaced together and only
// when all new ones are whole, so a failure leaves the service with what it had.
class SSLCertificateControl {
public:
    // Texts are UTF-8; empty ones are left out.
    struct Subject {
        std::string commonName, department, organisation, email, city, state, country;
    };
    [[nodiscard]] static std::string createKeyAndCertificate(std::string_view name, std::string_view folder,
                                                             const Subject& subject, int days, int keyBits);
    // Also for the keys that sign mails.
    [[nodiscard]] static std::string generateRsaKey(std::string_view name, std::string_view folder,
                                                    std::string_view extension, int bits);
    // Self-signed, for a key that is there.
    [[nodiscard]] static std::string createCertificate(std::string_view name, std::string_view folder,
                                                       std::string_view keyExtension, const Subject& subject, int days);
    // `target` ends in ".crt"; the key goes beside it. Refused when the target exists, unless it may be overwritten.
    [[nodiscard]] static std::string importCertificate(std::string_view certificateFile, std::string_view keyFile,
                                                       std::string_view target, bool overwrite = false);
};

}  // namespace ovx
