#pragma once
#include <string>
#include <string_view>
#include <vector>

// The certificates in a folder, as those see them who choose among them. Each goes by the name of its files.
namespace ovx {

constexpr std::string_view certificateFolder = "config\\certs\\";  // the server's own

std::vector<std::string> listCertificateNames(std::string_view folder);  // empty when the folder cannot be read
// The file of a listed name, however its ".crt" is spelt.
std::string getCertificatePath(std::string_view folder, std::string_view name);

struct CertificateInfo {
    std::string issuedBy;  // the issuer's common name
    std::string expires;   // "2030-12-31"
};
CertificateInfo readCertificateInfo(std::string_view file);  // empty when it cannot be read

// With its key and its signing request. True when the certificate itself is gone.
bool deleteCertificate(std::string_view folder, std::string_view name);

}  // namespace ovx
