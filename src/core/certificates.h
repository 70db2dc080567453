#pragma once
#include <string>
#include <string_view>
namespace ovx {

// Makes and imports the keys and certificates of the TLS services. Each operation answers an error text, empty when it
// worked; no existing file is lost when it fails.
class SSLCertificateControl {
public:
    struct Subject {
        std::string commonName, department, organisation, email, city, state, country;
    };
    static std::string createKeyAndCertificate(std::string_view name, std::string_view folder, const Subject& subject,
                                               int days, int keyBits);
    static std::string generateRsaKey(std::string_view name, std::string_view folder, std::string_view extension, int bits);
    static std::string createCertificate(std::string_view name, std::string_view folder, std::string_view keyExtension,
                                         const Subject& subject, int days);
    // `target` ends in ".crt"; the key goes beside it. Refused when the target exists, unless it may be overwritten.
    static std::string importCertificate(std::string_view certificateFile, std::string_view keyFile, std::string_view target,
                                         bool overwrite = false);
};

}  // namespace ovx
