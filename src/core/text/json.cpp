#include "core/text/json.h"

#include <json/json.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>

#include "core/text/charsets.h"
#include "core/text/strings.h"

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

// Writes the library's two layouts without building its tree first: a reply may hold a million rows or a whole log.
class Writer {
public:
    explicit Writer(bool styled) : styled_(styled) {}
    std::string take() { return std::move(out_); }

    void write(const JsonValue& value) {
        if (value.isObject()) return writeObject(value);
        if (value.isList()) return writeList(value);
        if (value.isText()) return writeText(value.viewText());
        if (value.isBool())
            out_ += value.asBool() ? "true" : "false";
        else if (value.isInt())
            out_ += Json::valueToString(Json::LargestInt(value.asInt()));
        else if (value.isNumber() && std::isfinite(value.asDouble()))
            out_ += Json::valueToString(value.asDouble());
        else
            out_ += "null";
    }

private:
    static constexpr std::size_t indent = 3, margin = 74, pieceSize = 65536;

    void writeText(std::string_view text) {
        if (text.size() > pieceSize) out_.reserve(std::max(out_.capacity(), out_.size() + text.size() / 4 * 5));
        out_ += '"';
        while (!text.empty()) {
            std::string_view piece = truncateString(text, pieceSize);
            piece = piece.substr(0, piece.find('\0'));  // the library would take it for the end
            const std::string quoted =
                piece.empty() ? R"("\u0000")" : Json::valueToQuotedString(std::string(piece).c_str());
            out_.append(quoted, 1, quoted.size() - 2);
            text.remove_prefix(std::max<std::size_t>(piece.size(), 1));
        }
        out_ += '"';
    }

    void writeObject(const JsonValue& object) {
        out_ += '{';
        ++depth_;
        bool isFirst = true;
        for (const auto& [key, member] : object.members()) {
            beginItem(std::exchange(isFirst, false));
            writeText(key);
            out_ += styled_ ? " : " : ":";
            write(member);
        }
        end(object, '}');
    }

    void writeList(const JsonValue& list) {
        if (styled_ && writeInOneLine(list)) return;
        out_ += '[';
        ++depth_;
        for (std::size_t i = 0; i < list.size(); ++i) {
            beginItem(i == 0);
            write(list.at(i));
        }
        end(list, ']');
    }

    // False, and nothing written, unless it is a short list of plain values.
    bool writeInOneLine(const JsonValue& list) {
        Writer line(false);
        for (std::size_t i = 0; i < list.size(); ++i) {
            if (list.at(i).size() > 0) return false;
            line.out_ += i == 0 ? "[ " : ", ";
            line.write(list.at(i));
            if (line.out_.size() + 2 >= margin) return false;
        }
        if (list.size() > 0) out_.append(line.out_).append(" ]");
        return list.size() > 0;
    }

    void beginItem(bool isFirst) {
        if (!isFirst) out_ += ',';
        newLine();
    }
    void end(const JsonValue& container, char bracket) {
        --depth_;
        if (container.size() > 0) newLine();
        out_ += bracket;
    }
    void newLine() {
        if (styled_) out_.append(1, '\n').append(depth_ * indent, ' ');
    }

    const bool styled_;
    std::size_t depth_ = 0;
    std::string out_;
};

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
std::string_view JsonValue::viewText() const {
    const auto* text = std::get_if<std::string>(&value_);
    return text ? std::string_view(*text) : std::string_view();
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

std::string writeStyledJson(const JsonValue& value) {
    Writer writer(true);
    writer.write(value);
    return writer.take() + '\n';
}
std::string writeCompactJson(const JsonValue& value) {
    Writer writer(false);
    writer.write(value);
    return writer.take();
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
