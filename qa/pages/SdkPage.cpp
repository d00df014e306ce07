/*
 * Builds a debugger page that reads the SDK's state and calls its ads, premium and store functions
 * directly. Rows given a function can be asked for their value again, while the app, user and
 * foldout rows hold what was read as SetupScreen ran. Both ad buttons feed one pair of counters,
 * which the "Ads" row reads back. The service lookups assume that the SDK has registered its
 * services; the store alone is looked up as optional.
 */
#include "engine/base/DateTime.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include "sdk/AppServices.h"
#include "sdk/Blackboard.h"
#include "sdk/Dravik.h"
#include "sdk/DravikServices.h"
#include "sdk/PackageRegistry.h"
#include "sdk/PhoneServices.h"
#include "sdk/PlatformUtils.h"
#include "sdk/TrustedTimeService.h"
#include "sdk/analytics/AnalyticsLogger.h"
#include "sdk/debugger/CustomDebugger.h"
#include <atomic>

namespace {
// What the SDK knows, and its ads and store without the game around them.
class SdkPage final : public CustomDebugger {
public:
    // Batches, packages and records are read during set-up, so a page set up only once would keep
    // showing the old lists.
    bool ReSetupScreenOnShown() const override { return true; }
    std::string GetTitle() const override { return "SDK"; }
    int GetOrderIndex() const override { return -100; }
    void SetupScreen(Screen& screen) override {
        screen.Label("App", PlatformUtils::BundleId() + " " + PlatformUtils::Version());
        screen.CopyToClipboard("User", Blackboard::Get<std::string>("userId", ""));
        screen.Label("Ready", [] { return Dravik::InitResult() ? "yes" : "no"; });
        screen.Label("Network", [] { return EnumName(DravikServices::Get<IConnectivityService>()->CurrentState()); });
        screen.Label("Trusted time", [] {
            return ITrustedTimeService::ToString(
                DravikServices::Get<ITrustedTimeService>()->Timestamp(), "yyyy-MM-dd HH:mm:ss");
        });
        screen.Button("Refresh", [&screen] { screen.RefreshWidgets(); });
        screen.Separator(2);

        screen.Label("Ads", [answers = answers] {
            return std::to_string(answers->yes) + " to the end, " + std::to_string(answers->no) + " not";
        });
        // Picks one of the two counters and raises it: a rewarded video left early adds 1 to "no".
        // Interstitials count here too.
        const auto onDone = [answers = answers](bool toTheEnd) { (toTheEnd ? answers->yes : answers->no)++; };
        screen.Button("Show rewarded video", [onDone] { Dravik::ShowRewardedVideo(onDone, "debugger"); });
        screen.Button("Show interstitial", [onDone] { Dravik::ShowInterstitial(onDone, true, "debugger"); });
        screen.Label("Premium", [] { return Dravik::IsPremiumOrHasOngoingSubscriptions() ? "yes" : "no"; });
        // The refresh comes after the change, so that the "Premium" row is asked again.
        screen.Button("Enable premium", [&screen] {
            Dravik::EnablePremium();
            screen.RefreshWidgets();
        });
        screen.Button("Privacy settings", [] { Dravik::ShowGDPRSettings(); });
        screen.Separator(2);

        screen.Label("Store", [] { return EnumName(Dravik::GetIAPStatus().iapInitializationState); });
        // The typed text becomes the product id as it stands.
        screen.ButtonWithInput(
            "Buy", "product id", [](const std::string& product) { Dravik::Purchase(Dravik::IAP::Bundle(product)); });
        screen.Label("Unconfirmed purchases", &Unconfirmed);

        screen.OpenFoldout("Event batches, newest first");
        // Walked from the back, so the batch added last comes first. An empty error shows as
        // "sent". The joined events are captured by value, so a later tap does not depend on the
        // logger still holding the batch.
        const auto& batches = AnalyticsEventLogger::GetInstance().LastBatches();
        for (auto batch = batches.rbegin(); batch != batches.rend(); ++batch)
            screen.CopyToClipboard(Format("{0}: {1} events", batch->provider, batch->events.size()),
                batch->error.empty() ? "sent" : batch->error, [events = Join(batch->events, "\n")] { return events; });
        screen.OpenFoldout("Packages");
        for (const auto& package : DravikServices::Get<IPackageRegistry>()->Packages())
            screen.Label(package->DisplayName(), package->Version().ToText());
        screen.OpenFoldout("Remote records");
        for (const auto& [name, text] : OmbrelManager::GetItemsJson()) screen.CopyToClipboard(name, text);
        screen.CloseFoldout();
    }

private:
    struct Answers {
        std::atomic<int> yes = 0, no = 0;       // counted on any thread
    };
    // Without a store the text is empty. Two purchases "a" and "b" give "a, b", as the comma is
    // put only before later ones.
    static std::string Unconfirmed() {
        std::string products;
        if (auto store = DravikServices::TryGet<IStore>())
            for (const StorePurchase& purchase : store->Unconfirmed())
                products += (products.empty() ? "" : ", ") + purchase.productId;
        return products;
    }
    // Shared with the callbacks, so an ad that ends late still has counters to write to, and a new
    // set-up keeps the counts.
    std::shared_ptr<Answers> answers = std::make_shared<Answers>();
};
DebuggerPage<SdkPage> page;
}
