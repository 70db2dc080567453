#include "webmail/compose/draft_file.h"

#include <gmock/gmock.h>
namespace ovx {
namespace {

using namespace std::string_literals;

TEST(DraftFile, KeepsTheFormByteForByte) {
    const ComposeFields fields{.from = "a",
                               .to = "b",
                               .cc = "",
                               .bcc = "c",
                               .subject = "d",
                               .inReplyTo = "e",
                               .body = "<script>",
                               .useCopyTo = true,
                               .copyToFolder = "f",
                               .importance = MailHeaderEnvelope::highPriority};
    const std::string file = "\3\0\0\0\1\0\0\0\0\0\0\0\2\0\0\0"s + std::string(1024, '\0') +
                             "\1\0\0\0a\1\0\0\0b\0\0\0\0\1\0\0\0c\1\0\0\0d\1\0\0\0e\10\0\0\0<script>\1\0\0\0f"s;
    EXPECT_EQ(saveDraftState(fields), file);
    EXPECT_EQ(loadDraftState(file), fields);
    EXPECT_FALSE(loadDraftState(file.substr(0, file.size() - 1)));
    EXPECT_FALSE(loadDraftState("\2" + file.substr(1)));

    ComposeFields longer = fields;
    longer.body.resize(2'000'000, 'x');
    EXPECT_EQ(loadDraftState(saveDraftState(longer)), longer);
}

TEST(DraftFile, KeepsNoLinkIntoASession) {
    ComposeFields fields;
    fields.html = true;
    fields.body =
        "<IMG SRC='http://mail.example.org:8000/ComposeAttachment?key=K&amp;name=a%20b&amp;file=F&amp;view=a%20b'>"
        "<img src=/EmailAttachment?id=S1&uid=1&cid=logo><img src=\"http://example.net/a.png\">";
    const std::string picture =
        "/ComposeAttachment?name=a%20b&amp;id={{@{QBWEBMAIL_COMPOSE_IMAGE_333819}@}}&amp;view=a%20b";
    const std::string file = saveDraftState(fields), other = "<img src=\"http://example.net/a.png\">";
    EXPECT_THAT(file, testing::HasSubstr("<IMG SRC='" + picture + "'>" + other));
    EXPECT_EQ(loadDraftState(file)->body, "<img src=\"" + picture + "\">" + other);
}

}  // namespace
}  // namespace ovx
