#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>

#include "platform/mutex.h"
#include "platform/wake_up.h"
namespace ovx {
class ServiceListeningHandler;

// The live connections of one service and what all of them, past ones too, have carried. Any thread may call it.
class ServiceConnections : public std::enable_shared_from_this<ServiceConnections> {
    struct Entry {
        bool implicitTLS;
        ServiceListeningHandler* handler = nullptr;  // while the entry is in the list, it lives
        std::atomic<std::uint64_t> bytesIn{0}, bytesOut{0};
    };

public:
    // A connection's place among the others. It is given up when little is left of the connection, so nobody waits for
    // less than its end.
    class Place {
    public:
        Place(Place&& other) noexcept : all_(std::move(other.all_)), entry_(other.entry_) {}
        Place& operator=(Place&&) = delete;
        ~Place();
        void setHandler(ServiceListeningHandler& handler);  // from now on it is woken and stopped
        void setTraffic(std::uint64_t bytesIn, std::uint64_t bytesOut);

    private:
        friend class ServiceConnections;
        Place(std::shared_ptr<ServiceConnections> all, std::list<Entry>::iterator entry)
            : all_(std::move(all)), entry_(entry) {}
        std::shared_ptr<ServiceConnections> all_;
        std::list<Entry>::iterator entry_;
    };

    Place add(bool implicitTLS);
    // Plain and implicit-TLS connections count apart, each up to the maximum.
    void setMaximum(unsigned connections);
    bool isFull(bool implicitTLS) const;
    platform::WakeUp& roomMade() { return roomMade_; }  // set when `isFull` may answer otherwise than before
    void countAllAsPlain();                             // the TLS ports are gone, their connections stay

    void wakeAll();
    void requestStop();
    // Asks all to stop and waits until they are gone, all but `caller`. False when some did not answer: they are left
    // behind.
    bool stopAll(std::chrono::milliseconds limit, const ServiceListeningHandler* caller);

    struct Totals {
        std::uint64_t bytesIn = 0, bytesOut = 0;
        unsigned connections = 0;
    };
    Totals getTotals() const;

private:
    unsigned& countOf(const Entry& entry) NEEDS_LOCK(lock_) { return entry.implicitTLS ? implicitTLS_ : plain_; }

    mutable platform::Mutex lock_;
    std::list<Entry> entries_ GUARDED_BY(lock_);
    std::condition_variable left_;
    unsigned maximum_ GUARDED_BY(lock_) = 200;
    unsigned plain_ GUARDED_BY(lock_) = 0;
    unsigned implicitTLS_ GUARDED_BY(lock_) = 0;
    Totals past_ GUARDED_BY(lock_);
    platform::WakeUp roomMade_;
};

}  // namespace ovx
