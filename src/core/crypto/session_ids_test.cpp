#include "core/crypto/session_ids.h"

#include <gtest/gtest.h>
namespace ovx {
namespace {

TEST(SessionIds, LeaveNoText) {
    const std::string id = makeSessionId(), other = makeSessionId();
    EXPECT_EQ(id.size(), 50u);
    const std::pair<std::string, std::string> cases[] = {
        {id, ""},
        {"http://host/EmailAttachment?id=" + id + "&uid=1", "http://host/EmailAttachment?id=&uid=1"},
        {"id%3D" + id + other + id, "id%3D"},
        {id.substr(0, 20) + other + id.substr(20) + "x", "x"},
        {id.substr(1), id.substr(1)},
        {std::string(36, 'a') + "20261328010000", std::string(36, 'a') + "20261328010000"},
        {std::string(100, '2'), std::string(100, '2')},
    };
    for (const auto& [text, rest] : cases) {
        std::string cleaned = text;
        removeSessionIds(cleaned);
        EXPECT_EQ(cleaned, rest) << text;
    }
}

}  // namespace
}  // namespace ovx
