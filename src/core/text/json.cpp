#include "core/text/json.h"

#include <json/json.h>

#include <cmath>
#include <limits>
#include <memory>

#include "core/text/charsets.h"

namespace ovx {
namespace {
constexpr int deepestNesting = 100;

JsonValue fromLibrary(const Json::Value& value) {
    switch (value.type()) {
        case Json::nullValue: return {};
        case Json::booleanValue: return value.asBool();
        case Json::intValue: return value.asLargestInt();
        case Json::uintValue: return value.isInt64() ? JsonValue(value.asLargestInt()) : JsonValue(value.asDouble());
        case Json::realValue: return value.asDouble();
        case Json::stringValue: return value.asString();
        case Json::arrayValue: {
            JsonValue list = JsonValue::List();
            for (const Json::Value& item : value) list.append(fromLibrary(item));
            return list;
        }
        case Json::objectValue: {
            JsonValue object = JsonValue::Object();
            for (auto member = value.begin(); member != value.end(); ++member)
                object[member.name()] = fromLibrary(*member);
            return object;
        }
    }
    return {};
}

Json::Value toLibrary(const JsonValue& value) {
    if (value.isBool()) return value.asBool();
    if (value.isInt()) return Json::Int64(value.asInt());
    if (value.isNumber()) return std::isfinite(value.asDouble()) ? Json::Value(value.asDouble()) : Json::Value();
    if (value.isText()) return value.asText();
    Json::Value out(value.isList() ? Json::arrayValue : value.isObject() ? Json::objectValue : Json::nullValue);
    if (value.isList())
        for (std::size_t i = 0; i < value.size(); ++i) out.append(toLibrary(value.at(i)));
    for (const auto& [key, member] : value.members()) out[key] = toLibrary(member);
    return out;
}

const JsonValue nullValue;
}  // namespace

JsonValue::JsonValue(std::string_view text) : value_(toUtf8(text)) {}

JsonValue& JsonValue::operator[](std::string_view key) {
    if (!isObject()) value_ = Object();
    auto& members = std::get<Object>(value_);
    const auto known = members.find(key);
    return known != members.end() ? known->second : members[toUtf8(key)];
}
const JsonValue& JsonValue::get(std::string_view key) const {
    const auto found = members().find(key);
    return found != members().end() ? found->second : nullValue;
}
bool JsonValue::has(std::string_view key) const { return members().contains(key); }
const JsonValue::Object& JsonValue::members() const {
    static const Object none;
    const auto* object = std::get_if<Object>(&value_);
    return object ? *object : none;
}

void JsonValue::append(JsonValue item) {
    if (!isList()) value_ = List();
    std::get<List>(value_).push_back(std::move(item));
}
std::size_t JsonValue::size() const {
    const auto* list = std::get_if<List>(&value_);
    return list ? list->size() : members().size();
}
const JsonValue& JsonValue::at(std::size_t index) const {
    const auto* list = std::get_if<List>(&value_);
    return list && index < list->size() ? (*list)[index] : nullValue;
}

bool JsonValue::asBool(bool otherwise) const {
    const auto* value = std::get_if<bool>(&value_);
    return value ? *value : otherwise;
}
std::int64_t JsonValue::asInt(std::int64_t otherwise) const {
    if (const auto* value = std::get_if<std::int64_t>(&value_)) return *value;
    constexpr double beyond = 9223372036854775808.0;
    const auto* real = std::get_if<double>(&value_);
    return real && *real >= -beyond && *real < beyond ? std::int64_t(*real) : otherwise;
}
std::uint32_t JsonValue::asUInt(std::uint32_t otherwise) const {
    const std::int64_t value = asInt(-1);
    return value >= 0 && value <= std::numeric_limits<std::uint32_t>::max() ? std::uint32_t(value) : otherwise;
}
double JsonValue::asDouble(double otherwise) const {
    if (const auto* value = std::get_if<double>(&value_)) return *value;
    return isInt() ? double(asInt()) : otherwise;
}
std::string JsonValue::asText(std::string_view otherwise) const {
    const auto* text = std::get_if<std::string>(&value_);
    return text ? *text : std::string(otherwise);
}

std::optional<JsonValue> parseJson(std::string_view text) try {
    Json::CharReaderBuilder builder;
    builder["stackLimit"] = deepestNesting;
    const std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
    Json::Value value;
    if (!reader->parse(text.data(), text.data() + text.size(), &value, nullptr)) return {};
    return fromLibrary(value);
} catch (const std::exception&) {
    return {};
}

std::string writeStyledJson(const JsonValue& value) { return Json::StyledWriter().write(toLibrary(value)); }
std::string writeCompactJson(const JsonValue& value) {
    Json::FastWriter writer;
    writer.omitEndingLineFeed();
    return writer.write(toLibrary(value));
}

bool parseJsonInto(JsonSerializable& record, std::string_view text) {
    const auto value = parseJson(text);
    if (value) record.fromJson(*value);
    return value.has_value();
}
std::string writeStyledJson(const JsonSerializable& record) {
    JsonValue value;
    record.toJson(value);
    return writeStyledJson(value);
}

}  // namespace ovx
