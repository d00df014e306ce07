#pragma once
#include "engine/async/Cancellation.h"
#include "engine/async/Task.h"
#include <map>
#include <string>

namespace Nakama {

// Lets one run of some work serve all who ask while it lasts; each scope, such as a user id, has a run
// of its own. A run whose lifetime was cancelled takes nobody in any more. Main thread.
//     guard.RunOrJoin(userId, sessionToken, [this] { return LoadAll(); });
class InFlightTaskGuard {
public:
    using Factory = Callback<Task<void>()>;     // starts the work, in the next turn

    Task<void> RunOrJoin(Factory factory);      // the one run without a scope
    Task<void> RunOrJoin(const std::string& scope, Factory factory) {
        return RunOrJoin(scope, CancellationToken(), std::move(factory));
    }
    Task<void> RunOrJoin(const std::string& scope, CancellationToken lifetime, Factory factory);
    void Reset();                               // forgets all runs; they go on for those who have them

private:
    struct Flight {
        Task<void> task;
        CancellationToken lifetime;
    };
    Flight unscoped;
    std::map<std::string, Flight> scoped;
};

}
