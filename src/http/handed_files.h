#pragma once
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>

#include "http/http_response.h"
#include "http/large_replies.h"
#include "platform/mutex.h"
#include "platform/outcome.h"
namespace ovx {

// The files whose paths a session was told, so that its browser may come and fetch them: no other path is ever sent or
// deleted at a client's word. Each belongs to the API name that serves it. The temporary ones are deleted when the
// session ends, at the latest. Any thread may call.
class HandedFiles {
public:
    enum class Life {
        once,     // temporary, and gone when it has been sent
        session,  // temporary
        lasting,  // somebody's own file: never deleted
    };
    // Beyond `most` files the oldest is dropped.
    explicit HandedFiles(std::size_t most = SIZE_MAX) : most_(most) {}
    ~HandedFiles();

    // A new empty file in the folder for temporary files; its path.
    platform::Outcome<std::string> create(std::string_view api, Life life, std::string_view extension = {});
    void add(std::string_view api, std::string_view path, Life life);
    void drop(std::string_view path);  // forgets it, and deletes it if it is temporary
    // A large file's room is kept until it was sent or dropped.
    void hold(std::string_view path, std::shared_ptr<LargeReplies::Reply> room);
    std::shared_ptr<LargeReplies::Reply> roomOf(std::string_view path) const;  // null for a small one

    // Paths may come back with either separator.
    bool contains(std::string_view api, std::string_view path) const;
    // Makes it the reply. False, and the reply as it was, when this name was not given that path.
    bool send(std::string_view api, std::string_view path, HTTPResp& reply, HTTPResp::FileOptions options = {});

private:
    struct File {
        std::string api, path;
        Life life;
        std::shared_ptr<LargeReplies::Reply> room = nullptr;
        bool isAt(std::string_view other) const;
        void discard() const;
    };
    std::deque<File>::const_iterator find(std::string_view api, std::string_view path) const NEEDS_LOCK(lock_);

    const std::size_t most_;
    mutable platform::Mutex lock_;
    std::deque<File> files_ GUARDED_BY(lock_);  // the oldest first
};

}  // namespace ovx
