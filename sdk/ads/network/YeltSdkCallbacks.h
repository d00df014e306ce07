#pragma once
#include "engine/base/Callback.h"
#include <mutex>
#include <string>
#include <vector>

namespace Mavrin::YELT {

struct YeltAdInfo {
    std::string name;                           // of the event
    std::string id, adFormat;
    double revenue = 0;
    std::string creativeId;

    std::string ToText() const;
};

struct YeltErrorInfo {
    int code = -1;
    std::string message;

    std::string ToText() const;
};

// An event that the plug-in's thread reads while the main thread subscribes. A handler goes by its name.
template <class... Args> class YeltEvent {
public:
    struct Subscriber {
        std::string name;
        Callback<void(Args...)> handler;
    };

    void Subscribe(std::string name, Callback<void(Args...)> handler) {
        const std::lock_guard guard(lock);
        subscribers.push_back({std::move(name), std::move(handler)});
    }
    void Unsubscribe(const std::string& name) {
        const std::lock_guard guard(lock);
        std::erase_if(subscribers, [&](const Subscriber& subscriber) { return subscriber.name == name; });
    }
    void Clear() {
        const std::lock_guard guard(lock);
        subscribers.clear();
    }
    std::vector<Subscriber> Subscribers() const {
        const std::lock_guard guard(lock);
        return subscribers;
    }

private:
    mutable std::mutex lock;
    std::vector<Subscriber> subscribers;
};

// The events of one ad format. Impressions come on the plug-in's thread; all others in the next frame, to those
// who had subscribed when the plug-in reported.
template <class... HiddenArgs> struct YeltFormatEvents {
    YeltEvent<const YeltAdInfo&> OnAdLoaded, OnAdDisplayed, OnAdClicked, OnAdImpression;
    YeltEvent<const YeltErrorInfo&> OnAdLoadFailed;
    YeltEvent<HiddenArgs..., const YeltAdInfo&> OnAdHidden;
};

// Turns what the plug-in reports into typed events. Each run begins without subscribers.
class YeltSdkCallbacks {
public:
    static constinit YeltEvent<bool> OnSdkInitialized;          // with success
    static constinit YeltFormatEvents<> Interstitial;
    static constinit YeltFormatEvents<bool> Rewarded;           // hidden: whether to reward

    static void ForwardEvent(const std::string& eventJson);     // throws FormatException
};
}
