// The server's side of a signature, for a test whose other side is somebody else's software:
//
//     dkim_peer sign ALGORITHM CANONICALIZATION KEYFILE FILE...   writes each message with its signature to FILE.signed
//     dkim_peer verify KEYNAME KEYRECORD FILE ...                 prints the status code of each message
#include <iostream>
#include <span>

#include "message/dkim/dkim_processor.h"
#include "platform/files.h"
#include "testing/net/dns_test_server.h"

using namespace ovx;

int main(int argc, char** argv) {
    const std::span<char*> arguments(argv + 1, std::size_t(argc - 1));
    if (std::string_view(arguments[0]) == "sign") {
        const std::string key = platform::readFile(arguments[3]).value();
        for (const char* path : arguments.subspan(4)) {
            const auto field = DKIMProcessor::createSignatureHeader(path, {.selector = "key",
                                                                           .domain = "example.org",
                                                                           .privateKey = key,
                                                                           .algorithm = arguments[1],
                                                                           .canonicalization = arguments[2]});
            platform::File file(std::string(path) + ".signed", platform::File::Open::createEmpty);
            if (!field || !file.write(*field + "\r\n" + platform::readFile(path).value())) return 1;
        }
        return 0;
    }
    DNSTestServer names;
    DNSResolver resolver;
    for (std::size_t i = 1; i + 2 < arguments.size(); i += 3) {
        names.addTXT(arguments[i], arguments[i + 1]);
        DKIMProcessor processor(resolver, true, ExtensionList(names.address()));
        std::cout << processor.verifyEmail(arguments[i + 2]).code << "\n";
    }
}
