#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "address/email_address.h"
#include "records/delivery/domain_entries.h"
#include "records/retrieval/pop3_retr_connection.h"
#include "records/store/redirection.h"
namespace ovx {

// A remote mailbox that holds the mail of a whole domain. Each message goes to fixed addresses, and to those in its
// header whose domain is one of `domains`.
// clang-format off
struct POP3RetrAuto {
    // A domain whose addresses count when a header names them, as they are or under another domain.
    struct HeaderDomain {
        std::string domain;
        bool        useConvertDomain = false;
        std::string convertDomain;

        bool operator==(const HeaderDomain&) const = default;
        Status validate() const;
        std::string describe() const;  // "example.org", or "example.org -> example.com"

        template <class Record, class Field>
        static void eachField(Record& r, Field&& field) {
            field("domain",           r.domain);
            field("useconvertdomain", r.useConvertDomain);
            field("convertdomain",    r.convertDomain);
        }
    };
    using HeaderDomains = DomainEntries<HeaderDomain, MessageId::pop3RetrDomainAlreadyExists>;

    POP3RetrConnection connection;
    AddressesInOrder   forAddresses;
    bool               useHeaderAddresses = false;
    ExtensionList      checkHeaders{"To;Cc;Bcc"};
    HeaderDomains      domains;
    bool               useOnlyDeliverToExistentUsers = false;  // of those that the header names

    bool operator==(const POP3RetrAuto&) const = default;
    std::string nameInList() const { return connection.nameInList(); }
    Status validate() const;

    Status addForAddress(const EmailAddress& address);  // in place of another spelling of it
    void removeForAddress(const EmailAddress& address) { forAddresses.remove(address.getAddress()); }
    void setForAddresses(const std::vector<EmailAddress>& addresses);

    Status addHeaderDomain(const HeaderDomain& rule) { return domains.add(rule); }
    Status storeHeaderDomain(std::string_view oldDomain, const HeaderDomain& rule) {
        return domains.update(oldDomain, rule);
    }
    void removeHeaderDomain(std::string_view domain) { domains.remove(domain); }
    bool hasHeaderDomain(std::string_view domain) const { return domains.has(domain); }
    // False when the address is of none of `domains`. A converted domain is converted again when it has a rule too.
    bool convertHeaderAddress(EmailAddress& address) const;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("retrieval",                     r.connection);
        field("foraddresses",                  r.forAddresses);
        field("useheaderaddresses",            r.useHeaderAddresses);
        field("checkheaders",                  r.checkHeaders);
        field("domains",                       r.domains);
        field("useonlydelivertoexistentusers", r.useOnlyDeliverToExistentUsers, "useonlydelivertoexistantusers");
    }
};
// clang-format on

// What is not valid is dropped; of a domain that stands there twice the first rule counts.
void readValue(const SettingsFileIni& file, std::string_view key, POP3RetrAuto::HeaderDomains& rules);

}  // namespace ovx
