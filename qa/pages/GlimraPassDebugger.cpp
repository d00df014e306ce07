/*
 * Lets testers read and change the season pass while the game runs. Rows show text made by the
 * small functions at the top, which read the service singletons, and buttons call one method on a
 * service and then redraw the widgets. A service can be absent at either moment, so the readers
 * fall back to a placeholder and the buttons skip the call. A further section talks to the server
 * through the bridge, whose operations are awaited before the redraw. GetOverallStatus and the
 * other local readers feed both the rows and the copied report.
 */
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/server/PassSeasonTimingSave.h"
#include "liveops/season_pass/server/PassServerMode.h"
#include "liveops/season_pass/server/SorvanBattlePassBridge.h"
#include "liveops/season_pass/ui/PassCanvasController.h"
#include "qa/pages/GamePage.h"
#include <functional>

namespace {

using namespace GlimraPass;
using Screens = PassCanvasController;

// What a service says, or "-" while it isn't there.
template <class Service, class Ask> std::string Asked(Ask ask) {
    // std::invoke takes a member function pointer as well as a lambda that receives the service,
    // so the one-line readers and the longer ones share this null check.
    const Service* service = Service::instance.Get();
    return service ? Format("{0}", std::invoke(ask, *service)) : "-";
}

std::string SeasonIndex() { return Asked<PassTimer>(&PassTimer::CurrentSeasonIndex); }
std::string SeasonExpired() { return Asked<PassTimer>(&PassTimer::IsSeasonExpired); }
std::string SeasonEnd() {
    // Without a timer the timestamp 0 goes to UtcText, so this row doesn't show the "-" that Asked
    // gives.
    return UtcText(PassTimer::instance ? PassTimer::instance->GetCurrentSeasonEndTimestamp() : 0);
}
std::string Remaining() { return Asked<PassTimer>(&PassTimer::RemainingTimeDisplay); }
std::string Tokens() { return Asked<PassProgression>(&PassProgression::TotalTokens); }
std::string Tier() { return Asked<PassProgression>(&PassProgression::CurrentTier); }
std::string Purchased() { return Asked<PassPurchaseManager>(&PassPurchaseManager::IsPurchased); }

// Two things can be absent here, the service and its table. Asked covers the first and the lambda
// the second, and both read as "-".
std::string TierCount() {
    return Asked<PassProgression>(
        [](const PassProgression& pass) { return pass.Table() ? std::to_string(pass.Table()->TierCount()) : "-"; });
}

// Reads wins within the current tier against the wins it needs, so 2 of 5 shows as "2/5".
std::string Progress() {
    return Asked<PassProgression>([](const PassProgression& pass) {
        return Format("{0}/{1}", pass.WinsInCurrentTier(), pass.WinsRequiredForCurrentTier());
    });
}

// The order matters: the config checks dereference the timer and the progression, so the missing
// instances must be ruled out first. That also keeps "not started yet" (WAIT) apart from "started
// without config" (FAIL).
std::string GetOverallStatus() {
    if (!PassTimer::instance || !PassProgression::instance || !PassPurchaseManager::instance)
        return "WAIT — Pass runtime is not initialized";
    if (!PassTimer::instance->passConfig || !PassProgression::instance->passConfig)
        return "FAIL — Pass config is missing";
    return "PASS — Ombrel local Pass state is ready";
}

// Uses the same readers as the rows, so report and page agree when read at the same moment. It
// covers the local state; the server rows are not part of it.
std::string BuildQaReport() {
    return Join(
        {"ZUBRIK - GLIMRA PASS / OMBREL QA REPORT",
            "Generated UTC: " + DateTime::UtcNow().ToText("yyyy-MM-dd HH:mm:ss"), "Overall: " + GetOverallStatus(),
            "Season index: " + SeasonIndex(), "Season expired: " + SeasonExpired(), "Season end UTC: " + SeasonEnd(),
            "Remaining: " + Remaining(), "Tokens: " + Tokens(), "Tier: " + Tier(), "Premium purchased: " + Purchased()},
        "\n");
}

// ---- the server-backed mode

using Bridge = SorvanBattlePassBridge;

std::string ServerSeason() {
    return Bridge::IsReady() ? Bridge::ActiveContainerId() + " / " + Bridge::ActiveBackendInstanceId() : "-";
}

// The balance is dereferenced, so it is asked for after IsReady has said yes.
std::string ServerTokens() { return Bridge::IsReady() ? std::to_string(*Bridge::CloudTokenBalance()) : "-"; }
std::string ServerPremium() { return Format("{0}", Bridge::IsPremiumUnlocked()); }
std::string LastSync() { return Format("{0} ({1})", Bridge::LastSyncStatus(), Bridge::LastSyncError()); }
std::string LastOperation() { return Format("{0} ({1})", Bridge::LastDebugOperation(), Bridge::LastDebugError()); }

// The bridge fills the four counts by reference and returns the verdict. Each pair prints local
// before server, so "free 3:2" means three claims here and two there.
std::string Claims() {
    int localFree, cloudFree, localPremium, cloudPremium;
    const bool match = Bridge::TryGetClaimConsistency(localFree, cloudFree, localPremium, cloudPremium);
    return Format("{0} — free {1}:{2}, premium {3}:{4}", match ? "PASS" : "FAIL", localFree, cloudFree, localPremium,
        cloudPremium);
}

// The cast drops the fraction, so a drift of 2.7 shows as "2s apart". The verdict comes from
// TimerMatches and not from the shortened number.
std::string Countdown() {
    const auto timing = PassSeasonTimingDiagnostics::Capture();
    if (!timing.CanCompare()) return "-";
    return Format("{0} — {1}s apart", timing.TimerMatches() ? "PASS" : "FAIL", int(timing.CountdownDriftSeconds));
}

// The testers' page of the season pass: its clock, tokens, premium track and screens.
class GlimraPassDebugger : public GamePage {
public:
    // The title is also the first part of the path by which the debug command reaches a row, as in
    // "Glimra Pass/Season index".
    GlimraPassDebugger() : GamePage("Glimra Pass", 100, "glimra_pass") {}

private:
    void Build() override {
        Row("Overall / Genel", GetOverallStatus);
        screen->Button("Refresh / Yenile", [this] { screen->RefreshWidgets(); });
        screen->CopyToClipboard("Copy QA Report", "Tap to copy", [] { return BuildQaReport(); });
        BuildSeason();
        BuildProgression();

        screen->OpenFoldout("Premium Pass", true);
        Row("Purchased", Purchased);
        Action("Buy Pass (debug)", &PassPurchaseManager::DebugPurchase);
        Action("Reset purchase", &PassPurchaseManager::DebugResetPurchase);

        screen->OpenFoldout("UI controls", true);
        Action("Open Shop", &Screens::OpenShop, Screens::SeasonButtonSource);
        Action("Close Shop", &Screens::CloseShop);
        Action("Open Buy Chest", &Screens::OpenBuyChest);
        Action("Close Buy Chest", &Screens::CloseBuyChest);
        Action("Close All", &Screens::CloseAll);
        // Server mode is asked once, while the page is built; a later switch doesn't add or remove
        // the section until Build runs again. BuildServer leaves its foldout open for the
        // CloseFoldout below.
        if (PassServerMode::IsOn()) BuildServer();
        screen->CloseFoldout();
    }

    void BuildServer() {
        screen->OpenFoldout("Server", true);
        Row("Container / instance", ServerSeason);
        Row("Server tokens", ServerTokens);
        Row("Server premium", ServerPremium);
        Row("Claims (local:server)", Claims);
        Row("Countdown", Countdown);
        Row("Last sync", LastSync);
        Row("Last operation", LastOperation);
        ServerAction("Sync and verify", Bridge::DebugSynchronizeAndVerifyAsync);
        // The flag means "locked", so false unlocks premium and true, in the next button, resets
        // it.
        ServerAction("Server: unlock premium", [] { return Bridge::DebugSetPremiumLockedAsync(false); });
        ServerAction("Server: reset premium", [] { return Bridge::DebugSetPremiumLockedAsync(true); });
        ServerAction("Server: reset progress", Bridge::DebugResetProgressAsync);
        ServerAction("Server: reset all", Bridge::DebugResetAllAsync);
        ServerAction("Server: reset migration state", Bridge::DebugResetMigrationStateAsync);
    }

    // The operation starts on the tap, not when the page is built. A plain function pointer is
    // enough because the lambdas passed in capture nothing.
    void ServerAction(const std::string& label, Task<bool> (*start)()) {
        screen->Button(label, [=, this] { RefreshAfter(start()).Forget(label); });
    }
    // The redraw waits for the operation to end, since an earlier one would show the values from
    // before it. The bool isn't used, and if the operation throws, the redraw is not reached.
    Task<void> RefreshAfter(Task<bool> operation) {
        co_await operation;
        screen->RefreshWidgets();
    }

    void BuildSeason() {
        screen->OpenFoldout("Local season / Yerel sezon", true);
        Row("Season index", SeasonIndex);
        Row("Season expired", SeasonExpired);
        Row("Season end (UTC)", SeasonEnd);
        Row("Remaining", Remaining);
        DescribeClock();
        Action("+15 min", &PassTimer::DebugSkipMinutes, 15);
        Action("+1 hour", &PassTimer::DebugSkipHours, 1);
        Action("+6 hours", &PassTimer::DebugSkipHours, 6);
        Action("+1 day", &PassTimer::DebugSkipDays, 1);
        // The typed number arrives as the lambda's argument, so this can't go through Action and
        // needs its own check for the timer.
        MinutesInput([](int minutes) {
            if (PassTimer::instance) PassTimer::instance->DebugSkipMinutes(minutes);
        });
        Action("Reset time offset", &PassTimer::DebugResetOffset);
        Action("Reset local Pass season", &PassTimer::DebugResetAll);
    }

    void BuildProgression() {
        screen->OpenFoldout("Progression", true);
        Row("Tier count", TierCount);
        Row("Current tier", Tier);
        Row("Progress", Progress);
        Row("Total tokens", Tokens);
        Action("Recalculate", &PassProgression::DebugRecalculate);
        // Makes four buttons, "Tokens +3" to "Tokens +50", and binds each amount to its own button
        // by value.
        for (int tokens : {3, 6, 10, 50})
            Action(Format("Tokens +{0}", tokens), &PassProgression::DebugAddTokens, tokens);
        Action("Reset progress", &PassProgression::DebugResetProgress);
    }

    // Wraps the function as a Producer instead of passing its text, so the row can be read anew
    // after a button has changed the state.
    void Row(const std::string& label, std::string (*value)()) {
        screen->Label(label, Screen::Producer([value] { return value(); }));
    }

    // The service type is deduced from the method pointer, which tells the button whose singleton
    // to look up. For example, "+6 hours" calls DebugSkipHours(6) on PassTimer::instance. The
    // lookup happens on the tap, and without a service the tap just redraws. The arguments are
    // captured by value because they are gone by then.
    template <class Service, class Method, class... Arguments>
    void Action(const std::string& label, Method Service::* method, Arguments... arguments) {
        screen->Button(label, [=, this] {
            if (Service* service = Service::instance) (service->*method)(arguments...);
            screen->RefreshWidgets();
        });
    }
};

// Nothing else here refers to this object, but it is what hands the page class to DebuggerPage.
DebuggerPage<GlimraPassDebugger> page;

}
