#include "sdk/util/CancellationConsentRequest.h"

#include <atomic>
#include <mutex>
#include <vector>

struct CancellationConsent::State {
    CancellationSource source;
    CancellationPolicy policy = {};
    std::atomic<int> activeCallers = 0;
    std::atomic<bool> isDisposed = false;
    std::mutex lock;                            // of what follows
    bool isWorkDone = false;
    std::vector<CancellationCallback> registrations;

    void Cancel() {
        if (!isDisposed) source.Cancel();
    }
    void Release() {
        std::vector<CancellationCallback> released;         // they go after the lock
        std::lock_guard guard(lock);
        isWorkDone = true;
        released.swap(registrations);
    }
};

CancellationConsent::CancellationConsent(CancellationPolicy policy) : state(std::make_shared<State>()) {
    state->policy = policy;
}

CancellationToken CancellationConsent::Token() const { return state->source.Token(); }

bool CancellationConsent::TryRegisterCaller(const CancellationToken& callerToken) {
    if (state->isDisposed || state->source.IsCancelled()) return false;
    const bool mustAllAgree = state->policy == CancellationPolicy::CancelWhenAll;
    if (mustAllAgree) state->activeCallers++;               // one that can't be cancelled never withdraws
    if (!callerToken.CanBeCancelled()) return true;
    CancellationCallback registration = callerToken.OnCancel([weak = std::weak_ptr(state), mustAllAgree] {
        std::shared_ptr<State> request = weak.lock();
        if (request && (!mustAllAgree || --request->activeCallers == 0)) request->Cancel();
    });
    std::lock_guard guard(state->lock);
    if (!state->isWorkDone) state->registrations.push_back(std::move(registration));
    return true;
}

void CancellationConsent::Dispose() {
    if (!state->isDisposed.exchange(true)) state->source.Cancel();
}

static Task<void> WaitForEnd(std::vector<AnyTask> work, Callback<void()> then) {
    auto end = WhenAny(std::move(work));
    co_await end;
    then();
}

void CancellationConsent::ReleaseWhenDone(AnyTask work) {
    WaitForEnd({std::move(work)}, [state = state] { state->Release(); }).Forget();
}
