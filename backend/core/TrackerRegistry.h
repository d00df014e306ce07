#pragma once
#include "backend/core/NakamaLogger.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/TypeTable.h"
#include <algorithm>
#include <memory>
#include <vector>

namespace Nakama {

// Base of the registries through which the game's analytics listen to a live event's service. One that
// fails is logged, and the others are still told. Main thread.
template <class T> class TrackerRegistryBase {
public:
    virtual ~TrackerRegistryBase() = default;
    void Register(std::shared_ptr<T> tracker) {
        if (!tracker) throw ArgumentNullException("tracker");
        if (std::find(trackers.begin(), trackers.end(), tracker) == trackers.end())
            trackers.push_back(std::move(tracker));
        else
            LogWarning(Format("{0}: tracker '{1}' already registered; ignoring duplicate.", ShortName(typeid(*this)),
                ReadableName(typeid(*tracker))));
    }

protected:
    virtual void LogWarning(const std::string& message) const = 0;
    virtual bool ShouldCatch(const std::exception_ptr& error) const;  // false: the failure reaches who told the event

    // Dispatch([&](IQuestTracker& tracker) { tracker.OnQuestWon(quest); }, "OnQuestWon")
    template <class Call> void Dispatch(Call call, const char* methodName) const {
        const std::vector<std::shared_ptr<T>> snapshot = trackers;
        for (const std::shared_ptr<T>& tracker : snapshot) {
            try {
                call(*tracker);
            } catch (...) {
                if (!ShouldCatch(std::current_exception())) throw;
                LogWarning(Format("{0} failed on {1}: {2}", ReadableName(typeid(*tracker)), methodName,
                    DescribeFully(std::current_exception())));
            }
        }
    }

private:
    std::vector<std::shared_ptr<T>> trackers;
};

bool IsOutOfMemory(const std::exception_ptr& error);
template <class T> bool TrackerRegistryBase<T>::ShouldCatch(const std::exception_ptr& error) const {
    return !IsOutOfMemory(error);
}

}
