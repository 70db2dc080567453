/*
 * Keeps the mails it is handed in memory until a test takes them. One lock guards the list, so
 * mails may arrive from other threads meanwhile.
 */
#pragma once
#include <atomic>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "message/service_neighbours.h"
namespace ovx {

// For tests: takes every mail that is handed over, unless it is told not to.
class KeptMails : public MessageIntake {
public:
    struct Kept {
        std::string source;
        bool filter;
        EmailPtr mail;
        std::string text() const { return platform::readFile(mail->getTempFilePath()).value_or(""); }
    };
    bool addEmail(std::string_view source, bool filter, EmailPtr mail) override {
        std::scoped_lock hold(lock_);
        // A mail whose note can't be written is refused just as with `refuses`, and isn't kept.
        if (refuses || !mail->getNoteOnceSafe().write()) return false;
        all_.push_back({std::string(source), filter, std::move(mail)});
        return true;
    }
    std::vector<Kept> take() {
        std::scoped_lock hold(lock_);
        // Leaves the list empty, so each mail is returned once.
        return std::exchange(all_, {});
    }
    std::atomic<bool> refuses{false};

private:
    std::mutex lock_;
    std::vector<Kept> all_;
};

}  // namespace ovx
