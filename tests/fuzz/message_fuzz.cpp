// Everything that takes a stranger's message apart, for a fuzzer that watches which code it reaches:
//
//     cmake --preset fuzz && cmake --build --preset fuzz --target message_fuzz
//     build/fuzz/tests/message_fuzz tests/fuzz/message_corpus
//
// What it found worth keeping stands in the corpus, which the ordinary tests replay.
#include <cstdint>
#include <cstdlib>
#include <filesystem>

#include "message/mail_reader.h"
#include "message/mime/address_list.h"
#include "message/mime/encoded_words.h"

namespace ovx {
namespace {

void check(bool holds) {
    if (!holds) std::abort();
}

// A file of this process that holds one message after the other.
const std::string& messageFile() {
    static const struct Scratch {
        std::string path = platform::makeTemporaryFile(std::filesystem::temp_directory_path().string(), "fuzz").value();
        ~Scratch() { (void)platform::removeFile(path); }
    } scratch;
    return scratch.path;
}
std::string withLineEnds(std::string_view text) {
    std::string out;
    for (const char c : text) out.append(c == '\n' ? "\r\n" : std::string_view(&c, 1));
    return out + "\r\n";
}

void readMessage(std::string_view text) {
    {
        platform::File file(messageFile(), platform::File::Open::createEmpty);
        check(file.write(withLineEnds(text)));
    }
    MailReader reader;
    check(reader.readFile(messageFile()) && reader.getPartCount() > 0);
    const std::uint64_t total = reader.getTotalSize();
    for (int i = 0; i < reader.getPartCount(); ++i) {
        check(reader.getPartBodyOffset(i) + reader.getPartBodySize(i) <= total);
        check(reader.getPartHeaderOffset(i) + reader.getPartHeaderSize(i) <= reader.getPartBodyOffset(i));
        check(reader.findPartById(reader.getPartId(i)) <= i);
        std::uint64_t size = 0;
        check(reader.writePartContent(i, [&](std::string_view bytes) {
            size += bytes.size();
            return true;
        }));
        check(reader.isBadEmailNotice() || size <= reader.getPartBodySize(i));
        for (const std::string& name : reader.collectPartFileNames(i, PartNames::all))
            check(name.find_first_of("/\\") == name.npos && name.find_first_not_of(". ") != name.npos);
        if (const MailReader* inner = reader.getPartNestedMessage(i))
            check(inner->isFinished() && inner->getPartCount() > 0 && inner->getPartCount() < reader.getPartCount());
    }
    std::vector<EmailAddress> addresses;
    reader.copyToAddresses(addresses);
    (void)reader.getFromAddress();
}

void readTexts(std::string_view text) {
    std::vector<EmailAddress> list;
    parseAddressList(text, list);
    check(list.size() <= 1000);
    const ContentValue value = parseContentValue(text);
    check(value.main.size() + value.sub.size() <= text.size());
    std::string words(text);
    if (!decodeEncodedWords(words)) check(words == text);
}

}  // namespace
}  // namespace ovx

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    ovx::readMessage(text);
    ovx::readTexts(text);
    return 0;
}
