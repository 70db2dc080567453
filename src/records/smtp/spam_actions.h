#pragma once
#include <cstddef>
#include <string>
namespace ovx {

constexpr std::size_t maxRefuseTextLength = 152;  // so that the reply stays one short line

// A short text that a check adds to the message: content filters test it and templates list it.
struct CustomEvent {
    bool add = false;
    std::string text;
    bool operator==(const CustomEvent&) const = default;

    template <class Event, class Field>
    static void eachField(Event& e, const std::string& check, Field&& field) {
        field("use" + check + "addcustomevent", e.add);
        field(check + "addcustomevent", e.text);
    }
    bool isUsable() const { return !add || !text.empty(); }
};

// What happens to mail that a check has caught: up to three things, each with its own switch.
struct SpamActions {
    bool refuse = true;
    std::string refuseText;  // may be empty
    bool setSpamFlag = true;
    CustomEvent event;
    bool operator==(const SpamActions&) const = default;

    template <class Actions, class Field>
    static void eachField(Actions& a, const std::string& check, Field&& field) {
        field("use" + check + "refusemail", a.refuse);
        field(check + "refusemailmsg", a.refuseText);
        field(check + "setflagspam", a.setSpamFlag);
        CustomEvent::eachField(a.event, check, field);
    }
    bool isRefuseTextUsable() const { return !refuse || refuseText.size() <= maxRefuseTextLength; }
};

}  // namespace ovx
