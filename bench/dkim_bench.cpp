// What signing and checking a message costs beside reading its file alone, at 10 KB and at 10 MB.
#include <benchmark/benchmark.h>

#include "core/crypto/certificates.h"
#include "core/crypto/signatures.h"
#include "message/dkim/dkim_processor.h"
#include "platform/files.h"
#include "testing/net/dns_test_server.h"
#include "testing/test_folder.h"

namespace ovx {
namespace {

// One file of text lines, with the signature of a 2048-bit key.
struct SignedMail {
    // The order matters: the mail is written unsigned first, because sign() reads it from the
    // path, and the key must exist by then. Afterwards the file is replaced by the same text with
    // the signature header in front.
    explicit SignedMail(std::int64_t size) {
        std::string text = "From: a@example.org\r\nTo: b@example.org\r\nSubject: s\r\n\r\n";
        // Only whole lines are added, so the text may exceed the size by less than one line. The
        // signature header comes on top of that.
        while (text.size() < std::size_t(size))
            text += "Some words of a line as people write them, and a few more.\r\n";
        (void)platform::replaceFile(path, text);
        std::string error = SSLCertificateControl::generateRsaKey("key", folder / "", ".pem", 2048);
        key = platform::readFile(folder / "key.pem").value();
        // A verifier looks for the public key under selector, "_domainkey" and domain, so this
        // name must fit the selector and domain that sign() uses.
        names.addTXT("s._domainkey.example.org", "p=" + getRsaPublicKeyText(folder / "key.pem", error).value());
        (void)platform::replaceFile(path, sign().value() + "\r\n" + text);
    }
    std::optional<std::string> sign() const {
        return DKIMProcessor::createSignatureHeader(path,
                                                    {.selector = "s", .domain = "example.org", .privateKey = key});
    }

    // The folder has to be declared before the path, whose initializer uses it.
    TestFolder folder;
    const std::string path = folder / "mail";
    std::string key;
    DNSTestServer names;
};

// The mail and its key are made before the loop and are not timed. The rate is reckoned with the
// size asked for, without the header, so that reading, signing and verifying are compared on the
// same number of bytes.
template <class Work>
void measure(benchmark::State& state, Work work) {
    const SignedMail mail(state.range(0));
    for (auto _ : state)
        if (!work(mail)) state.SkipWithError("it failed");
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

void readFile(benchmark::State& state) {
    measure(state, [](const SignedMail& mail) { return platform::readFile(mail.path).has_value(); });
}
void sign(benchmark::State& state) {
    measure(state, [](const SignedMail& mail) { return mail.sign().has_value(); });
}
// Only the result "valid" counts as success. A check that gave up early, for example because the
// key wasn't found, would otherwise pass for a fast one.
void verify(benchmark::State& state) {
    DNSResolver resolver;  // remembers the key
    measure(state, [&](const SignedMail& mail) {
        DKIMProcessor processor(resolver, true, ExtensionList(mail.names.address()));
        return processor.verifyEmail(mail.path).code == DKIMResult::valid;
    });
}

// The arguments are bytes: 10 << 10 is 10,240 and 10 << 20 is 10,485,760.
BENCHMARK(readFile)->Arg(10 << 10)->Arg(10 << 20)->Unit(benchmark::kMicrosecond);
BENCHMARK(sign)->Arg(10 << 10)->Arg(10 << 20)->Unit(benchmark::kMicrosecond);
BENCHMARK(verify)->Arg(10 << 10)->Arg(10 << 20)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace ovx

BENCHMARK_MAIN();
