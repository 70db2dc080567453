#include "http/handed_files.h"

#include <algorithm>

#include "core/crypto/random_text.h"
#include "platform/files.h"
namespace ovx {

bool HandedFiles::File::isAt(std::string_view other) const {
    const auto plain = [](char c) { return c == '/' ? '\\' : c; };
    return std::equal(path.begin(), path.end(), other.begin(), other.end(),
                      [&](char a, char b) { return plain(a) == plain(b); });
}

void HandedFiles::File::discard() const {
    if (life != Life::lasting) (void)platform::removeFile(path);
}

HandedFiles::~HandedFiles() {
    for (const File& file : files_) file.discard();
}

platform::Outcome<std::string> HandedFiles::create(std::string_view api, Life life, std::string_view extension) {
    std::string path = std::string(httpTempFolder) + "web" + randomAlnum(16) + ".";
    path += extension.empty() ? "tmp" : extension;
    if (const platform::File file(path, platform::File::Open::createNew); !file.isOpen()) return file.whyNotOpen();
    add(api, path, life);
    return path;
}

void HandedFiles::add(std::string_view api, std::string_view path, Life life) {
    std::scoped_lock hold(lock_);
    if (const auto known = find(api, path); known != files_.end()) files_.erase(known);
    files_.push_back({std::string(api), std::string(path), life});
    if (files_.size() <= most_) return;
    files_.front().discard();
    files_.pop_front();
}

void HandedFiles::drop(std::string_view path) {
    std::scoped_lock hold(lock_);
    for (const File& file : files_)
        if (file.isAt(path)) file.discard();
    std::erase_if(files_, [&](const File& file) { return file.isAt(path); });
}

void HandedFiles::hold(std::string_view path, std::shared_ptr<LargeReplies::Reply> room) {
    std::scoped_lock hold(lock_);
    for (File& file : files_)
        if (file.isAt(path)) file.room = room;
}

std::shared_ptr<LargeReplies::Reply> HandedFiles::roomOf(std::string_view path) const {
    std::scoped_lock hold(lock_);
    for (const File& file : files_)
        if (file.isAt(path)) return file.room;
    return nullptr;
}

std::deque<HandedFiles::File>::const_iterator HandedFiles::find(std::string_view api, std::string_view path) const {
    return std::find_if(files_.begin(), files_.end(), [&](const File& f) { return f.api == api && f.isAt(path); });
}

bool HandedFiles::contains(std::string_view api, std::string_view path) const {
    std::scoped_lock hold(lock_);
    return find(api, path) != files_.end();
}

bool HandedFiles::send(std::string_view api, std::string_view path, HTTPResp& reply, HTTPResp::FileOptions options) {
    std::scoped_lock hold(lock_);
    const auto file = find(api, path);
    if (file == files_.end()) return false;
    options.deleteAfterSend = file->life == Life::once;
    reply.setFile(file->path, options);
    if (options.deleteAfterSend && reply.isSuccess()) files_.erase(file);  // it is the reply's now
    return true;
}

}  // namespace ovx
