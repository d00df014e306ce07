#pragma once
#include "engine/base/Callback.h"
#include <initializer_list>
#include <memory>

class CancellationState;

// A callback's stay with a token: dropping this removes it, and then it neither runs nor will.
class CancellationCallback {
public:
    CancellationCallback() = default;
    CancellationCallback(CancellationCallback&& other) noexcept
        : state(std::move(other.state)), id(std::exchange(other.id, 0)) {}
    CancellationCallback& operator=(CancellationCallback&& other) noexcept;
    ~CancellationCallback() { Remove(); }
    void Remove();

private:
    friend class CancellationToken;
    std::shared_ptr<CancellationState> state;
    uint64_t id = 0;
};

// Tells work that nobody wants its result any more. Given by a source; usable on any thread.
class CancellationToken {
public:
    CancellationToken() = default;              // never cancelled
    bool CanBeCancelled() const { return state != nullptr; }
    bool IsCancelled() const;
    void ThrowIfCancelled() const;              // OperationCanceledException
    // The call runs inside Cancel, or at once when that was before.
    [[nodiscard]] CancellationCallback OnCancel(Callback<void()> call) const;

private:
    friend class CancellationSource;
    std::shared_ptr<CancellationState> state;
};

// Gives tokens and cancels them. Copies are the same source.
class CancellationSource {
public:
    CancellationSource();
    explicit CancellationSource(double seconds) : CancellationSource() { CancelAfter(seconds); }
    CancellationSource(std::initializer_list<CancellationToken> tokens);        // cancelled with any of them
    CancellationToken Token() const;
    bool IsCancelled() const;
    void Cancel() const;                        // the first time runs all callbacks, in order; from any thread
    void CancelAfter(double seconds) const;     // by the DelayClock

private:
    std::shared_ptr<CancellationState> state;
};
