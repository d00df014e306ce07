/*
 * Guards short steps with one atomic flag: Lock sleeps while it is taken, Unlock clears it and
 * wakes one waiter.
 */
#pragma once
#include <atomic>

// A mutex for headers that many include. Never held while waiting.
class LightLock {
public:
    // Not reentrant: a second Lock on the same thread waits forever.
    void Lock() {
        while (isTaken.exchange(true, std::memory_order_acquire)) isTaken.wait(true, std::memory_order_relaxed);
    }
    void Unlock() {
        isTaken.store(false, std::memory_order_release);
        isTaken.notify_one();
    }
    class Guard {
    public:
        explicit Guard(LightLock& lock) : lock(lock) { lock.Lock(); }
        ~Guard() { lock.Unlock(); }
        Guard(const Guard&) = delete;

    private:
        LightLock& lock;
    };

private:
    std::atomic<bool> isTaken = false;
};
