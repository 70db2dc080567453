#include "core/text/json.h"

#include <gtest/gtest.h>
#include <json/json.h>
namespace ovx {
namespace {

using namespace std::string_literals;

TEST(Json, WritesTheStyledForm) {
    JsonValue value;
    EXPECT_EQ(writeStyledJson(value), "null\n");
    value["name"] = "caf\xE9";  // made UTF-8 on its way in
    value["count"] = 4294967295u;
    value["list"] = JsonValue::List();
    value["on"] = true;
    EXPECT_EQ(writeStyledJson(value),
              "{\n   \"count\" : 4294967295,\n   \"list\" : [],\n   \"name\" : \"caf\\u00e9\",\n   \"on\" : true\n}\n");
    EXPECT_EQ(writeCompactJson(value), R"({"count":4294967295,"list":[],"name":"caf\u00e9","on":true})");
}

TEST(Json, WritesWhatTheLibraryWould) {
    std::string manyPieces = "x";
    for (int i = 0; i < 50000; ++i) manyPieces += "\xE2\x82\xAC";
    for (const std::string& text :
         {R"({"a":[1,-2.5,null,[],{}],"b":{"c":[[1],{"d":{}},"\u0000\u0001\\"]},"\"":[true]})"s,
          "[\"" + std::string(67, 'x') + "\"]", "[\"" + std::string(68, 'x') + "\"]", "\"" + manyPieces + "\""}) {
        Json::Value value;
        ASSERT_TRUE(Json::Reader().parse(text, value));
        EXPECT_EQ(writeStyledJson(*parseJson(text)), Json::StyledWriter().write(value));
        EXPECT_EQ(writeCompactJson(*parseJson(text)) + "\n", Json::FastWriter().write(value));
    }
}

TEST(Json, ReadsBackWhatItWrote) {
    JsonValue value;
    value["a"]["b"].append(-5);
    value["a"]["b"].append(1.5);
    value["a"]["b"].append(JsonValue());
    value["text"] = "zero \0 \"quotes\" \xF0\x9F\x98\x80\r\n"s;
    const auto read = parseJson(writeStyledJson(value));
    ASSERT_TRUE(read);
    EXPECT_EQ(writeCompactJson(*read), writeCompactJson(value));
    EXPECT_EQ(read->get("text").asText(), value["text"].asText());
    EXPECT_EQ(read->get("a").get("b").at(0).asInt(), -5);
    EXPECT_EQ(read->get("a").get("b").size(), 3u);
}

TEST(Json, WrongTypesGiveTheDefault) {
    const auto value = parseJson(R"({"n":-1,"big":18446744073709551615,"huge":1e300,"t":"7","b":true,"real":2.9})");
    ASSERT_TRUE(value);
    EXPECT_EQ(value->get("n").asUInt(9), 9u);
    EXPECT_EQ(value->get("n").asText("x"), "x");
    EXPECT_EQ(value->get("big").asInt(9), 9);
    EXPECT_EQ(value->get("huge").asInt(9), 9);
    EXPECT_EQ(value->get("t").asInt(9), 9);
    EXPECT_EQ(value->get("t").asBool(), false);
    EXPECT_EQ(value->get("b").asBool(), true);
    EXPECT_EQ(value->get("real").asUInt(), 2u);
    EXPECT_TRUE(value->get("b").get("deeper").at(3).isNull());
}

TEST(Json, SurvivesHostileText) {
    const std::string deep(100000, '[');
    for (const std::string& text :
         {std::string(), std::string("{"), std::string("{\"a\":}"), deep, deep + std::string(100000, ']'),
          "{\"a\":" + std::string(500, '[') + std::string(500, ']') + "}"})
        EXPECT_FALSE(parseJson(text)) << text.substr(0, 20);
    EXPECT_EQ(parseJson("{\"a\":\"\xE9\"}")->get("a").asText(), "\xC3\xA9");
}

struct Point : JsonSerializable {
    int x = 1;
    void toJson(JsonValue& out) const override { out["x"] = x; }
    void fromJson(const JsonValue& in) override { x = int(in.get("x").asInt()); }
};
TEST(Json, RecordsReadAndWriteThemselves) {
    Point point;
    EXPECT_FALSE(parseJsonInto(point, ""));
    EXPECT_EQ(point.x, 1);
    EXPECT_TRUE(parseJsonInto(point, "{\"x\":5}"));
    EXPECT_EQ(writeStyledJson(point), "{\n   \"x\" : 5\n}\n");
}

}  // namespace
}  // namespace ovx
