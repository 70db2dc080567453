#include "webmail/compose/unsent_files.h"

#include "platform/clock.h"
#include "platform/files.h"
namespace ovx {

UnsentFiles::OfMail::~OfMail() {
    std::scoped_lock hold(all_.lock_);
    all_.places_.leave(*this);
}

UnsentFiles::OfMail::Held UnsentFiles::OfMail::use() {
    ++uses_;
    return {this, [mail = shared_from_this()](void*) {
                mail->lastUse_ = platform::steadyNow();
                --mail->uses_;
            }};
}

UnsentFiles::OfMail::Held UnsentFiles::OfMail::add(const std::string& path, std::uint64_t size) {
    std::vector<std::string> lost;
    {
        std::scoped_lock hold(all_.lock_);
        if (!all_.places_.enter(*this, user_, size_ + size)) return nullptr;
        size_ += size;
        files_[path] = size;
        lost.swap(all_.lost_);
    }
    for (const std::string& file : lost) (void)platform::removeFile(file);
    return {this, [mail = shared_from_this(), path](void*) { mail->remove(path); }};
}

void UnsentFiles::OfMail::remove(const std::string& path) {
    std::scoped_lock hold(all_.lock_);
    const auto file = files_.find(path);
    if (file == files_.end()) return;  // it was lost
    size_ -= file->second;
    files_.erase(file);
    (void)all_.places_.enter(*this, user_, size_);
}

void UnsentFiles::OfMail::giveWay() {
    for (const auto& [path, size] : files_) all_.lost_.push_back(path);
    files_.clear();
    size_ = 0;
}

}  // namespace ovx
