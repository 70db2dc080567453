#include "http/shown_forms.h"

#include <gmock/gmock.h>
namespace ovx {
namespace {

std::string tokenOfAnswer(ShownForms& shown, const std::string& data = {}) {
    BaseVM reply;
    reply.data["text"] = data;
    FileAnswer answer(std::move(reply));
    shown.putTokenInto(answer);
    return std::get<BaseVM>(answer).data.get("shown").asText();
}

TEST(ShownForms, ATokenIsGoodForItsRecordAlone) {
    ShownForms shown(1 << 20);
    shown.show(std::string("secret"), "ann");
    const std::string ann = tokenOfAnswer(shown);
    shown.show(std::string("secret"), "bob");
    const std::string bob = tokenOfAnswer(shown);
    EXPECT_EQ(tokenOfAnswer(shown), "") << "that answer shows nothing";
    shown.show(std::string("secret"), "ann");
    EXPECT_EQ(tokenOfAnswer(shown), ann) << "it is the same again";

    EXPECT_NE(ann, bob);
    EXPECT_EQ(ann.find("secret"), ann.npos);
    EXPECT_EQ(*shown.find<std::string>(ann, "Ann"), "secret");
    EXPECT_EQ(shown.find<std::string>(ann, "bob"), nullptr);
    EXPECT_EQ(shown.find<int>(ann, "ann"), nullptr);
}

TEST(ShownForms, WhatOutgrowsItsRoomGoesOldestFirst) {
    ShownForms shown(100'000);
    std::vector<std::string> tokens;
    for (int record = 0; record < 4; ++record) {
        shown.show(record);
        tokens.push_back(tokenOfAnswer(shown, std::string(40'000, 'x')));
    }
    EXPECT_FALSE(shown.find<int>(tokens[0]) || shown.find<int>(tokens[1]));
    EXPECT_TRUE(shown.find<int>(tokens[2]) && shown.find<int>(tokens[3]));
    shown.show(4);
    EXPECT_TRUE(shown.find<int>(tokenOfAnswer(shown, std::string(200'000, 'x')))) << "however large, it can be saved";
}

}  // namespace
}  // namespace ovx
