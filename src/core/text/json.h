#pragma once
#include <concepts>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>
namespace ovx {

// A JSON value. Asking for what it is not gives the answer's default, never an error; texts are always UTF-8.
class JsonValue {
public:
    using List = std::vector<JsonValue>;
    using Object = std::map<std::string, JsonValue, std::less<>>;

    JsonValue() = default;  // null
    JsonValue(bool value) : value_(value) {}
    JsonValue(std::integral auto value) : value_(std::int64_t(value)) {}
    JsonValue(double value) : value_(value) {}
    JsonValue(std::string_view text);
    JsonValue(const std::string& text) : JsonValue(std::string_view(text)) {}
    JsonValue(const char* text) : JsonValue(std::string_view(text)) {}
    JsonValue(List items) : value_(std::move(items)) {}
    JsonValue(Object members) : value_(std::move(members)) {}
    bool operator==(const JsonValue&) const = default;

    JsonValue& operator[](std::string_view key);       // becomes an object, the member is made when missing
    const JsonValue& get(std::string_view key) const;  // null when there is none
    bool has(std::string_view key) const;
    void append(JsonValue item);                   // becomes a list
    std::size_t size() const;                      // of a list or an object
    const JsonValue& at(std::size_t index) const;  // null beyond the end

    bool isNull() const { return std::holds_alternative<std::monostate>(value_); }
    bool isBool() const { return std::holds_alternative<bool>(value_); }
    bool isInt() const { return std::holds_alternative<std::int64_t>(value_); }
    bool isNumber() const { return isInt() || std::holds_alternative<double>(value_); }
    bool isText() const { return std::holds_alternative<std::string>(value_); }
    bool isList() const { return std::holds_alternative<List>(value_); }
    bool isObject() const { return std::holds_alternative<Object>(value_); }

    bool asBool(bool otherwise = false) const;
    std::int64_t asInt(std::int64_t otherwise = 0) const;     // fractions are cut off
    std::uint32_t asUInt(std::uint32_t otherwise = 0) const;  // negative and too large numbers give `otherwise`
    double asDouble(double otherwise = 0) const;
    std::string asText(std::string_view otherwise = {}) const;
    std::string_view viewText() const;  // looks into this value; empty when it is no text
    const Object& members() const;      // empty when it is no object

private:
    std::variant<std::monostate, bool, std::int64_t, double, std::string, List, Object> value_;
};

// Nothing when the text is no JSON or nested too deeply.
std::optional<JsonValue> parseJson(std::string_view text);
std::string writeStyledJson(const JsonValue& value);   // indented
std::string writeCompactJson(const JsonValue& value);  // one line

// A record that is written or read as JSON.
class JsonSerializable {
public:
    virtual ~JsonSerializable() = default;
    virtual void toJson(JsonValue&) const {}
    virtual void fromJson(const JsonValue&) {}
};
[[nodiscard]] bool parseJsonInto(JsonSerializable& record, std::string_view text);
std::string writeStyledJson(const JsonSerializable& record);

}  // namespace ovx
