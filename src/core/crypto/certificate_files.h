#pragma once
#include <string>
#include <string_view>
#include <vector>

// The certificates in a folder, as those see them who choose among them. Each goes by the name of its files.
namespace ovx {

constexpr std::string_view certificateFolder = "config\\certs\\";  // the server's own

std::vector<std::string> listCertificateNames(std::string_view folder);  // empty when the folder cannot be read
// The listed name that stands for this one: itself, else one in other letter case. Empty when there is none.
std::string findCertificateName(std::string_view folder, std::string_view name);
// The file of a listed name, however its ".crt" is spelt.
std::string getCertificatePath(std::string_view folder, std::string_view name);

struct CertificateInfo {
    std::string issuedBy;  // the issuer's common name
    std::string expires;   // "2030-12-31"
};
CertificateInfo readCertificateInfo(std::string_view file);  // empty when it cannot be read
std::string describeCertificate(std::string_view file);      // all that it says, for people; the same

// What may stand in a new certificate. Its name, too, must be such a text.
bool isCertificateText(std::string_view text);
bool isCertificateHostName(std::string_view text);  // dots are welcome here

// What anybody may have of a certificate's file: people put the private key into the same one.
std::string withoutPrivateKeys(std::string_view pem);

// With its key and its signing request, in any letter case. True when the certificate itself is gone.
bool deleteCertificate(std::string_view folder, std::string_view name);

}  // namespace ovx
