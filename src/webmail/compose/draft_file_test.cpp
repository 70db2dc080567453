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
    EXPECT_EQ(saveDraftState(fields, "S1"), file);
    EXPECT_EQ(loadDraftState(file, "S2"), fields);
    EXPECT_FALSE(loadDraftState(file.substr(0, file.size() - 1), "S2"));
    EXPECT_FALSE(loadDraftState("\2" + file.substr(1), "S2"));

    ComposeFields longer = fields;
    longer.body.resize(2'000'000, 'x');
    EXPECT_EQ(loadDraftState(saveDraftState(longer, "S1"), "S2"), longer);
}

TEST(DraftFile, PicturesFollowTheSession) {
    ComposeFields fields;
    fields.html = true;
    fields.body =
        "<IMG SRC='http://mail.example.org:8000/ComposeAttachment?name=a%20b&amp;id=S1&amp;view=a%20b'>"
        "<img src=\"http://example.net/a.png\">";
    const std::string file = saveDraftState(fields, "S1");
    EXPECT_THAT(file, testing::HasSubstr("'/ComposeAttachment?name=a%20b&id={{@{QBWEBMAIL_COMPOSE_IMAGE_333819}@}}&"));
    EXPECT_EQ(
        loadDraftState(file, "S2")->body,
        "<img src=\"/ComposeAttachment?name=a%20b&amp;id=S2&amp;view=a%20b\"><img src=\"http://example.net/a.png\">");
}

}  // namespace
}  // namespace ovx
