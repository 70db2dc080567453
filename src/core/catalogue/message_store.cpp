#include "core/catalogue/message_store.h"

#include "core/catalogue/catalogue_texts.h"
#include "core/text/strings.h"

namespace ovx {
namespace {
constexpr std::size_t mostTemplateBytes = 102400;

std::size_t numberOf(MessageId id) { return static_cast<std::size_t>(id); }
bool isTemplate(std::size_t number) { return number < catalogueTemplates.size(); }

// Editors of other systems, browsers and scripts end lines with LF alone; mails need CR LF.
std::string withCRLF(std::string text) {
    if (text.find('\r') == std::string::npos) replaceAll(text, "\n", "\r\n");
    return text;
}
}  // namespace

void MessageStore::setFolder(std::string_view configurationFolder) {
    std::string folder(configurationFolder);
    if (!folder.empty() && folder.back() != '\\' && folder.back() != '/') folder += '\\';
    std::scoped_lock hold(lock_);
    folder_ = std::move(folder);
}
void MessageStore::copyFolderFrom(const MessageStore& other) {
    std::unique_lock theirs(other.lock_);
    const std::string folder = other.folder_;
    theirs.unlock();
    setFolder(folder);
}

std::string MessageStore::getText(MessageId id) const {
    const std::size_t number = numberOf(id);
    if (!isTemplate(number)) return std::string(getDefaultText(id));
    std::scoped_lock hold(lock_);
    const std::string& text = refresh(number);
    return text.substr(0, text.find('\0'));
}

bool MessageStore::setText(MessageId id, std::string_view text) {
    const std::size_t number = numberOf(id);
    if (isTemplate(number)) {
        std::scoped_lock hold(lock_);
        return edit(number, text);
    }
    const bool exists = number < catalogueTemplates.size() + catalogueFixedTexts.size();
    return !exists || keepEditsInMemory_ || text == getDefaultText(id);  // a fixed text never changes
}
bool MessageStore::resetText(MessageId id) { return setText(id, getDefaultText(id)); }

platform::Done MessageStore::copyFrom(const MessageStore& workingCopy) {
    std::unique_lock theirs(workingCopy.lock_);
    const auto copied = workingCopy.slots_;
    theirs.unlock();
    std::scoped_lock hold(lock_);
    platform::Done allSaved;
    for (std::size_t i = 0; i < copied.size(); ++i)
        if (copied[i].state == Slot::State::edited)
            if (const platform::Done saved = edit(i, copied[i].text); !saved) allSaved = saved;
    return allSaved;
}
bool MessageStore::hasNoEdits() const {
    std::scoped_lock hold(lock_);
    for (const Slot& slot : slots_)
        if (slot.state == Slot::State::edited) return false;
    return true;
}
void MessageStore::clearAll() {
    std::scoped_lock hold(lock_);
    slots_.fill({});
}

std::string_view MessageStore::getTemplateName(MessageId id) {
    const std::size_t number = numberOf(id);
    return isTemplate(number) ? catalogueTemplates[number].name : std::string_view();
}
std::string_view MessageStore::getDefaultText(MessageId id) {
    const std::size_t number = numberOf(id);
    if (isTemplate(number)) return catalogueTemplates[number].text;
    const std::size_t fixed = number - catalogueTemplates.size();
    return fixed < catalogueFixedTexts.size() ? catalogueFixedTexts[fixed] : std::string_view();
}
std::string MessageStore::getTemplatePath(MessageId id) const {
    if (!isTemplate(numberOf(id))) return {};
    std::scoped_lock hold(lock_);
    return templatePath(numberOf(id));
}

std::string MessageStore::fillAppTags(std::string text) {
    replaceAll(text, "####APPNAME####", productName);
    replaceAll(text, "####APPNAMEVERSION####", std::string(productName) + " " + std::string(productVersion));
    replaceAll(text, "####APPCOMPANY####", productMaker);
    replaceAll(text, "####APPSITE####", productSite);
    replaceAll(text, "####APPVERSION####", productVersion);
    replaceAll(text, "\r\n", "");
    return text;
}

std::string MessageStore::templatePath(std::size_t number) const {
    return folder_ + "messages\\" + std::string(catalogueTemplates[number].name) + ".txt";
}

// Brings a template up to date with its file. An edit that never reached its file is given up, except in a working
// copy.
const std::string& MessageStore::refresh(std::size_t number) const {
    using enum Slot::State;
    Slot& slot = slots_[number];
    if (slot.state == edited && keepEditsInMemory_) return slot.text;

    const std::string path = templatePath(number);
    const auto written = platform::lastWriteTime(path);
    if (written && slot.state == fromFile && slot.fileTime == *written) return slot.text;
    auto content = written ? platform::readFile(path, mostTemplateBytes) : written.cause();
    if (!content && !content.isAbsent() && slot.state == fromFile) return slot.text;
    if (content)
        slot = {fromFile, withCRLF(*std::move(content)), *written};
    else if (slot.state != builtIn)
        slot = {builtIn, std::string(catalogueTemplates[number].text), 0};
    return slot.text;
}

platform::Done MessageStore::edit(std::size_t number, std::string_view given) {
    const std::string text(truncateString(withCRLF(std::string(given)), mostTemplateBytes));  // as it is read again
    if (refresh(number) == text) return {};
    Slot& slot = slots_[number];
    slot = {Slot::State::edited, text, 0};
    if (keepEditsInMemory_) return {};

    const std::string folder = folder_ + "messages";
    if (const platform::Done made = platform::makeFolder(folder); !made && !made.cause().isTaken()) return made;
    const auto written = platform::replaceFile(templatePath(number), text);
    if (!written) return written.cause();
    slot = {Slot::State::fromFile, std::move(slot.text), *written};
    return platform::flushFolder(folder);
}

std::string MessageStore::getFullServerName() const {
    return getAppText(MessageId::serverCompany) + " " + getAppText(MessageId::serverNameAndVersion);
}

}  // namespace ovx
