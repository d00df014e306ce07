/*
 * Plays an ad's life without a network and reports its steps through AdEvents. Show picks the
 * answer, Play sends the events, waits for Watch, answers onDone and starts Load, which brings the
 * next ad after a delay. Between them, next holds the ad to be shown, and the counters shown and
 * watched grow over the run. The tasks hold a shared pointer to the object, so it lives until they
 * end.
 */
#include "sdk/standin/StandInAds.h"

#include "engine/async/DelayClock.h"
#include "engine/async/Worker.h"
#include "engine/platform/Crypto.h"
#include "sdk/standin/StandInAdScreen.h"

Task<bool> StandInAds::Initialize(bool) {
    if (!hasAds) return Task<bool>::FromResult(false);
    for (AdKind kind : {AdKind::Interstitial, AdKind::Rewarded}) {
        RequestNext(kind);
        AdEvents::Of(kind).onLoaded(next[int(kind)]);
    }
    return Task<bool>::FromResult(true);
}

void StandInAds::RequestNext(AdKind kind) {
    next[int(kind)] = {
        .adUnit = "stand-in", .adNetwork = "stand-in", .impressionId = Crypto::NewGuid(), .revenue = 0.01};
    AdEvents::Of(kind).onLoadRequested(next[int(kind)]);
}

void StandInAds::SetHasAds(bool has) {
    hasAds = has;
    // Both kinds are reported, whether or not their state has changed.
    for (AdKind kind : {AdKind::Interstitial, AdKind::Rewarded}) onLoadedChanged(kind, IsLoaded(kind));
}

void StandInAds::Show(AdKind kind, const std::string& adTag, Callback<void(bool)> onDone) {
    // A chosen answer counts for one show and then falls back to Watched. A show without a loaded
    // ad fails and leaves it for the next.
    const Answer answer = IsLoaded(kind) ? std::exchange(nextAnswer, Answer::Watched) : Answer::Fails;
    Play(shared_from_this(), kind, adTag, std::move(onDone), answer).Forget("Stand-in ad");
}

void StandInAds::Report(const Callback<void(bool)>& onDone, bool result) const {
    if (answersFromThread) Worker::Start([onDone, result] { onDone(result); });
    else onDone(result);
}

Task<void> StandInAds::Play(
    std::shared_ptr<StandInAds> self, AdKind kind, std::string adTag, Callback<void(bool)> onDone, Answer answer) {
    // Lets Show return before any event or answer comes.
    co_await Yield();
    // A copy, since the tag belongs to this show only.
    AdEventAnalyticsInfo info = self->next[int(kind)];
    info.adTag = adTag;
    if (answer == Answer::Fails) {
        AdEvents::Of(kind).onShowFailed({info, 1, 0, "no ad to show", ""});
        self->Report(onDone, false);
        co_return;
    }
    self->isLoaded[int(kind)] = false;
    self->onLoadedChanged(kind, false);
    self->shown[int(kind)]++;
    AdEvents::Of(kind).onShowSuccess({info});
    AdEvents::Of(kind).onRevenuePaid(info);
    // The ad counts as shown and paid, but neither onClosed nor onDone ever follows; the next ad
    // is loaded all the same.
    if (answer == Answer::Silent) {
        Load(self, kind).Forget("Stand-in ad");
        co_return;
    }

    const double start = DelayClock::Now();
    auto end = Watch(self, kind);
    const bool sawEnd = co_await end;
    // Closing too early overrides the planned answer, so a late reward is dropped too.
    if (!sawEnd) answer = Answer::Closed;
    const bool wasWatched = answer != Answer::Closed;
    self->watched[int(kind)] += wasWatched;
    // Only a rewarded ad says whether the reward was earned; for an interstitial that stays empty.
    AdEvents::Of(kind).onClosed({info, self->shown[int(kind)], self->watched[int(kind)], DelayClock::Now() - start,
        kind == AdKind::Rewarded ? std::optional(wasWatched) : std::nullopt});
    // An interstitial answers true even if closed early. A rewarded ad does so only for Watched;
    // RewardedLate gives false here.
    const bool result = answer == Answer::Watched || kind == AdKind::Interstitial;
    self->Report(onDone, result);
    // The same onDone is called a second time: false at the end of the ad, then true 0.2 seconds
    // later.
    if (answer == Answer::RewardedLate && !result) {
        auto moment = Delay(0.2);
        co_await moment;
        self->Report(onDone, true);
    }
    Load(self, kind).Forget("Stand-in ad");
}

// True if the ad ran to its end. Off screen it just waits and can't be closed early.
Task<bool> StandInAds::Watch(std::shared_ptr<StandInAds> self, AdKind kind) {
    if (!self->isOnScreen) {
        auto end = Delay(self->seconds);
        co_await end;
        co_return true;
    }
    const Ref<StandInAdScreen> screen = StandInAdScreen::Show(kind == AdKind::Rewarded);
    co_await Until([&] { return screen->IsClosed(); });
    screen->object->Destroy();
    co_return screen->WasWatched();
}

Task<void> StandInAds::Load(std::shared_ptr<StandInAds> self, AdKind kind) {
    // Sets the new ad before the wait, so onLoadRequested and onLoaded carry the same impression
    // id.
    self->RequestNext(kind);
    auto ready = Delay(self->loadSeconds);
    co_await ready;
    self->isLoaded[int(kind)] = true;
    AdEvents::Of(kind).onLoaded(self->next[int(kind)]);
    self->onLoadedChanged(kind, self->IsLoaded(kind));
}
