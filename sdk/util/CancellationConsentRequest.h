#pragma once
#include "engine/async/Cancellation.h"
#include "engine/async/Task.h"

enum class CancellationPolicy { CancelWhenAny, CancelWhenAll };

// Who may cancel a request that several callers share.
class CancellationConsent {
public:
    bool TryRegisterCaller(const CancellationToken& callerToken);       // false: too late, make a new request
    void Dispose();                             // cancels the work

protected:
    explicit CancellationConsent(CancellationPolicy policy);
    void ReleaseWhenDone(AnyTask work);
    struct State;
    std::shared_ptr<State> state;
    CancellationToken Token() const;
};

// One request for several callers: its work starts at once and is cancelled only when the callers'
// cancellations agree with the policy. Who registered may await Task().
template <class T> class CancellationConsentRequest : public CancellationConsent {
public:
    CancellationConsentRequest(Callback<::Task<T>(CancellationToken)> factory, CancellationPolicy policy)
        : CancellationConsent(policy), task(factory(Token())) {
        ReleaseWhenDone(task);
    }
    ~CancellationConsentRequest() { Dispose(); }
    const ::Task<T>& Task() const { return task; }

private:
    ::Task<T> task;
};
