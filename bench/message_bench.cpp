// How fast a message is understood, beside a plain read of the same file.
#include <benchmark/benchmark.h>

#include <filesystem>

#include "message/mail_reader.h"
#include "testing/test_folder.h"

namespace ovx {
namespace {

// Text, HTML and a Base64 attachment that fills the rest.
std::string mailOf(std::size_t size) {
    // The attachment consists of full Base64 lines of 76 characters, each of which decodes to 57
    // bytes. The last line and the closing delimiter may go a little beyond the size.
    std::string text =
        "Received: from a ([10.0.0.1]) by b with ESMTP; Fri, 05 Jan 2024 09:08:07 +0100\r\n"
        "From: \"Doe, John\" <john@example.com>\r\nTo: a@example.com, b@example.com\r\n"
        "Subject: =?utf-8?B?w6Rww6Rw?=\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=\"b\"\r\n\r\n"
        "--b\r\nContent-Type: text/plain; charset=utf-8\r\n\r\nSome words for everybody.\r\n"
        "--b\r\nContent-Type: text/html; charset=utf-8\r\n\r\n<p>Some words for everybody.</p>\r\n"
        "--b\r\nContent-Type: application/octet-stream; name=a\r\nContent-Transfer-Encoding: base64\r\n\r\n";
    while (text.size() < size) text.append(76, 'A').append("\r\n");
    return text + "--b--\r\n";
}
std::string manyParts(int count) {
    std::string text = "Content-Type: multipart/mixed; boundary=b\r\n\r\n";
    for (int i = 0; i < count; ++i) text += "--b\r\nContent-Type: text/plain; name=a\r\n\r\nx\r\n";
    return text + "--b--\r\n";
}
// Every level opens a multipart with a delimiter of its own, and none is ever closed. The text
// then comes a second time, so its "--b0" ends all the open levels at once and the whole nesting
// starts again inside the outermost one.
std::string deep(int levels) {
    std::string text;
    for (int i = 0; i < levels; ++i) {
        const std::string delimiter = "b" + std::to_string(i);
        text += "Content-Type: multipart/mixed; boundary=" + delimiter + "\r\n\r\n--" + delimiter + "\r\n";
    }
    return text + "\r\n" + text;
}
// Makes a message that is all header: one line, never folded, grown word by word to the size, then
// the empty line. The name may already hold the start of the value.
std::string longLine(std::string_view name, std::string_view word, std::size_t size) {
    std::string text(name);
    while (text.size() < size) text += word;
    return text + "\r\n\r\n";
}
// In a digest, a part without a header of its own is an attached message. The empty line after the
// delimiter is thus enough to have each part parsed as a mail.
std::string attached(int count, const std::string& message) {
    std::string text = "Content-Type: multipart/digest; boundary=b\r\n\r\n";
    for (int i = 0; i < count; ++i) text += "--b\r\n\r\n" + message;
    return text + "--b--\r\n";
}

struct Sample {
    const char* name;
    std::string text;
};
// The list lives until the program ends, which main depends on: the benchmarks it registers keep
// references to the samples.
const std::vector<Sample>& samples() {
    static const std::vector<Sample> all = {
        {"10 KB", mailOf(10'000)},
        {"10 MB", mailOf(10'000'000)},
        {"1,000 parts", manyParts(1'000)},
        {"10,000 parts", manyParts(10'000)},
        {"500 levels", deep(500)},
        {"5,000 levels", deep(5'000)},
        {"1 MB of parameters", longLine("Content-Type: a/b", "; a=b", 1'000'000)},
        {"1 MB of addresses", longLine("To: ", "a <a@x>,", 1'000'000)},
        {"1 MB of encoded words", longLine("Subject: ", "=?utf-8?Q?a?= ", 1'000'000)},
        {"1 MB of attached subjects in many charsets",
         attached(100, longLine("Subject: ", "=?koi8-r?Q?a?= =?big5?Q?a?= =?gbk?Q?a?= =?sjis?Q?a?= ", 10'000))},
        {"9 MB of attached addresses", attached(1'499, longLine("To: ", "a,", 6'000))},
    };
    return all;
}

// The file is written once before the loop. Every way of reading it is credited with the full size
// of the message, even one that stops after the header, so the rates of a sample compare directly.
template <class Read>
void run(benchmark::State& state, const Sample& sample, Read read) {
    const TestFolder folder;
    const std::string path = folder / "mail";
    if (!platform::replaceFile(path, sample.text)) return state.SkipWithError("no file");
    for (auto _ : state) read(path);
    state.SetBytesProcessed(std::int64_t(sample.text.size()) * state.iterations());
}
void plainRead(const std::string& path) {
    // Kept between calls, so that the plain read isn't charged for allocating the buffer.
    static std::string piece(65536, '\0');
    platform::File file(path, platform::File::Open::read);
    while (file.read(piece.data(), piece.size()).value_or(0) > 0) benchmark::DoNotOptimize(piece.data());
}
void parse(const std::string& path) {
    // A new reader for each run, so that nothing is left over from the run before.
    MailReader reader;
    benchmark::DoNotOptimize(reader.readFile(path));
}
void parseHeader(const std::string& path) {
    MailReader reader(true);
    benchmark::DoNotOptimize(reader.readFile(path));
}

}  // namespace
}  // namespace ovx

int main(int argc, char** argv) {
    for (const auto& sample : ovx::samples()) {
        // Eleven samples with three ways to read each make 33 benchmarks, which must be registered
        // before they are run. The sample is captured by reference, as it outlives the run, but
        // the function pointer by value, because it is a parameter that is gone when add returns.
        const auto add = [&](const char* what, void (*read)(const std::string&)) {
            const std::string name = std::string(sample.name) + "/" + what;
            benchmark::RegisterBenchmark(name.c_str(),
                                         [&sample, read](benchmark::State& s) { ovx::run(s, sample, read); });
        };
        add("plain read", ovx::plainRead);
        add("parse", ovx::parse);
        add("header alone", ovx::parseHeader);
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
