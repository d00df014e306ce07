#include "sdk/standin/StandInAds.h"

#include "engine/async/Worker.h"
#include "sdk/ads/AdEvents.h"

static AdEvents& EventsOf(AdKind kind) {
    return kind == AdKind::Interstitial ? static_cast<AdEvents&>(InterstitialEvents::Instance())
                                        : RewardedEvents::Instance();
}

Task<bool> StandInAds::Initialize(bool) { return Task<bool>::FromResult(hasAds); }

void StandInAds::SetHasAds(bool has) {
    hasAds = has;
    for (AdKind kind : {AdKind::Interstitial, AdKind::Rewarded}) onLoadedChanged(kind, IsLoaded(kind));
}

void StandInAds::Show(AdKind kind, const std::string& adTag, Callback<void(bool)> onDone) {
    const Answer answer = IsLoaded(kind) ? std::exchange(nextAnswer, Answer::Watched) : Answer::Fails;
    Play(shared_from_this(), kind, adTag, std::move(onDone), answer).Forget("Stand-in ad");
}

void StandInAds::Report(const Callback<void(bool)>& onDone, bool result) const {
    if (answersFromThread) Worker::Start([onDone, result] { onDone(result); });
    else onDone(result);
}

Task<void> StandInAds::Play(
    std::shared_ptr<StandInAds> self, AdKind kind, std::string adTag, Callback<void(bool)> onDone, Answer answer) {
    co_await Yield();
    AdEventAnalyticsInfo info;
    info.adTag = adTag;
    info.adUnit = info.adNetwork = "stand-in";
    if (answer == Answer::Fails) {
        EventsOf(kind).onShowFailed({info, 1, 0, "no ad to show", ""});
        self->Report(onDone, false);
        co_return;
    }
    self->isLoaded[int(kind)] = false;
    self->onLoadedChanged(kind, false);
    self->shown[int(kind)]++;
    EventsOf(kind).onShowSuccess({info});
    if (answer == Answer::Silent) {
        Load(self, kind).Forget("Stand-in ad");
        co_return;
    }

    auto end = Delay(self->seconds);
    co_await end;
    const bool wasWatched = answer != Answer::Closed;
    self->watched[int(kind)] += wasWatched;
    EventsOf(kind).onClosed({info, self->shown[int(kind)], self->watched[int(kind)], self->seconds,
        kind == AdKind::Rewarded ? std::optional(wasWatched) : std::nullopt});
    const bool result = answer == Answer::Watched || kind == AdKind::Interstitial;
    self->Report(onDone, result);
    if (answer == Answer::RewardedLate && !result) {
        auto moment = Delay(0.2);
        co_await moment;
        self->Report(onDone, true);
    }
    Load(self, kind).Forget("Stand-in ad");
}

Task<void> StandInAds::Load(std::shared_ptr<StandInAds> self, AdKind kind) {
    auto ready = Delay(self->loadSeconds);
    co_await ready;
    self->isLoaded[int(kind)] = true;
    self->onLoadedChanged(kind, self->IsLoaded(kind));
}
