#pragma once
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>

#include "core/jobs/shared_places.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "platform/wake_up.h"
#include "service/connection_monitoring.h"
namespace ovx {
class ServiceListeningHandler;

// The live connections of one service and what all of them, past ones too, have carried. Any thread may call it.
class ServiceConnections : public std::enable_shared_from_this<ServiceConnections> {
    struct Entry final : SharedPlaces::Guest {
        explicit Entry(bool tls) : implicitTLS(tls) {}
        SharedPlaces::Time idleSince() const override { return idle; }
        void giveWay() override;

        const bool implicitTLS;
        bool isAdmitted = false;
        std::atomic<ServiceListeningHandler*> handler{nullptr};  // while the entry is in the list, it lives
        std::atomic<SharedPlaces::Time> idle{SharedPlaces::atWork};
        std::atomic<bool> gaveWay{false};
        std::atomic<std::uint64_t> bytesIn{0}, bytesOut{0};
    };

public:
    // A connection's place among the others. It ends when little is left of the connection, so nobody waits for less
    // than its end.
    class Place {
    public:
        Place(Place&& other) noexcept : all_(std::move(other.all_)), entry_(other.entry_) {}
        Place& operator=(Place&&) = delete;
        ~Place();
        void setHandler(ServiceListeningHandler& handler);      // from now on it is woken and stopped
        bool isAdmitted() const { return entry_->isAdmitted; }  // or else all are at work: it may only hear that
        bool hasGivenWay() const { return entry_->gaveWay; }  // somebody else needs it: there is no time for long words
        void setIdleSince(SharedPlaces::Time since) { entry_->idle.store(since, std::memory_order_relaxed); }
        void moveTo(const SharedPlaces::Holder& account);  // its client has logged in
        void leaveToOthers();                              // it has only its last words to say
        SharedPlaces::Guest& guest() const { return *entry_; }
        void setTraffic(std::uint64_t bytesIn, std::uint64_t bytesOut);

    private:
        friend class ServiceConnections;
        Place(std::shared_ptr<ServiceConnections> all, std::list<Entry>::iterator entry)
            : all_(std::move(all)), entry_(entry) {}
        std::shared_ptr<ServiceConnections> all_;
        std::list<Entry>::iterator entry_;
    };

    // Plain and implicit-TLS connections count apart, each up to the maximum; those who come when all are at work, or
    // go since their place is needed, have some room beside them.
    struct Newcomer {
        Place place;
        std::string news;  // for the log, when there is no room left
    };
    Newcomer add(bool implicitTLS, const IPAddress& client);
    void setMaximum(unsigned connections);
    bool isFull() const;                                // no place is left on the plain ports, or on the others
    bool isOverfull(bool implicitTLS) const;            // nor any beside them: further clients wait with the system
    platform::WakeUp& roomMade() { return roomMade_; }  // set when `isOverfull` may answer otherwise than before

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
    // Whoever is ended at his work has to finish what he is doing.
    unsigned mostWithThoseWhoGo() const NEEDS_LOCK(lock_) { return maximum_ + maximum_ / 2 + 100; }
    struct Side {
        SharedPlaces places;
        unsigned connections = 0;
    };
    Side& sideOf(const Entry& entry) NEEDS_LOCK(lock_) { return sides_[entry.implicitTLS]; }

    mutable platform::Mutex lock_;
    std::list<Entry> entries_ GUARDED_BY(lock_);
    std::condition_variable left_;
    unsigned maximum_ GUARDED_BY(lock_) = 200;
    std::array<Side, 2> sides_ GUARDED_BY(lock_);  // plain, implicit TLS
    Totals past_ GUARDED_BY(lock_);
    platform::WakeUp roomMade_;
};

}  // namespace ovx
