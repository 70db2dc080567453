#pragma once
#include <functional>
namespace ovx {

// For operations whose caller has better things to do than to wait for one mailbox: they are turned away by an account
// that is busy with something long, a large copy or a backup, do nothing and answer `accountAccessFailed`. They still
// queue behind short operations, however many.
struct Hurry {
    // Called once for each refusal, as soon as what was in the way has ended: by that thread, with no account held by
    // it, perhaps before the caller hears of the refusal and perhaps long after. So it is quick and owns what it
    // touches. Nobody calls it for the holder of an account's lock file: try again after some seconds in any case.
    std::function<void()> whenFree = {};
    bool metBusyAccount = false;
};

}  // namespace ovx
