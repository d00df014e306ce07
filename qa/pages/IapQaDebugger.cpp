/*
 * Shows testers how the last purchase request went, what the store's catalogue says about its
 * product, and copies reports for three test cases. The request and callback data come from
 * IAPManager's static records, and PurchaseVerdicts turns them into judgments. The catalogue is a
 * snapshot in the page, read when the page is built and again by the refresh button. The catalogue
 * rows and the analytics report look up the last requested product in that snapshot. Whatever
 * can't be established reads as NOT VERIFIED with its reason, never as a pass.
 */
#include "app/services/purchases/IAPManager.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "qa/pages/GamePage.h"
#include "qa/pages/PurchaseVerdicts.h"
#include "sdk/Dravik.h"
#include "sdk/PlatformUtils.h"

namespace {
using Verdicts = PurchaseVerdicts;
using Lines = std::vector<std::string>;

std::string RequestedId() { return IAPManager::Qa()._qaLastRequestedProductId; }  // empty: none

// Each early return names its own reason, so a tester can tell a missing request from a missing
// manager or an unreadable reward. The amount is the one configured now, not a record of what a
// purchase paid out.
std::string ConfiguredCoinReward() {
    if (RequestedId().empty()) return "NOT VERIFIED - no requested SKU";
    if (!IAPManager::Instance) return "NOT VERIFIED - IAPManager is unavailable";
    int coins = 0;
    if (IAPManager::Instance->TryGetQaCoinReward(RequestedId(), coins))
        return Format("{0} coins (current configured reward)", coins);
    return "NOT VERIFIED - no readable reward configuration for this SKU";
}

// An empty master is an answer of its own: the product was requested but has no mapping. It is
// worded differently from the case where nothing was requested.
std::string ExpectedProductMaster() {
    if (RequestedId().empty()) return "NOT VERIFIED - no requested SKU in this app session";
    const std::string master = IAPManager::QaExpectedProductMaster(RequestedId());
    return master.empty() ? "No product_master mapping for this SKU; compare with the approved tracking spec" : master;
}

// No report holds a receipt, a token, or the id of a transaction or an account.
std::string Report(const char* title, const Lines& findings) {
    // Request and callback texts pass through this before they enter a report. The findings are
    // appended as given, so a caller must clean outside text itself, as ProductTitle and
    // ProductPrice do.
    const auto clean = &Verdicts::Sanitize;
    // The head that the three reports share. The build number is left for the tester to fill in,
    // since the page doesn't read one.
    Lines lines{title, "Platform: " + EnumName(PlatformUtils::Platform()), "App version: " + PlatformUtils::Version(),
        "Build number: QA to record from installed build metadata",
        "Request status: " + clean(IAPManager::QaLastRequestStatus()),
        "In-flight request: " + clean(IAPManager::QaInFlightStatus()),
        Format("Callback SKU/result/correlation: {0} / {1} / {2}", clean(IAPManager::QaLastCallbackProductId()),
            clean(IAPManager::QaLastCallbackResult()), clean(IAPManager::QaLastCallbackCorrelation())),
        "Callback UTC: " + clean(IAPManager::QaLastCallbackUtc()), "Requested SKU: " + clean(RequestedId())};
    lines.insert(lines.end(), findings.begin(), findings.end());
    return Join(lines, "\n");
}

// Takes one Verdicts value for the whole report, so the callback line, the entitlement and the
// assessment are judged from the same reading. The last two lines ask for evidence the app can't
// see, such as the store's own sheet.
std::string CancellationReport() {
    const Verdicts now = Verdicts::OfThisRun();
    return Report("P05 — SANDBOX CANCELLATION REPORT",
        {"Cancel callback: " + now.CancelCallbackStatus(), "Pass local entitlement: " + now.PassLocalStatus(),
            "Local transaction ledger: " + now.LedgerStatus(), "Debugger assessment: " + now.CancelAssessment(),
            "Manual evidence required: confirm the sandbox store sheet was cancelled and Premium was locked before and after this attempt; attach screenshot/video.",
            "Use approved sandbox account only. Editor debug unlock is not a store test."});
}

// Built like CancellationReport, but with the success judgments. What happens after a relaunch is
// left as instructions, because the callback records live in memory and don't outlast the session.
std::string SuccessReport() {
    const Verdicts now = Verdicts::OfThisRun();
    return Report("P05 — SANDBOX SUCCESS + RESTART REPORT",
        {"Success callback: " + now.SuccessCallbackStatus(), "Pass local entitlement: " + now.PassLocalStatus(),
            "Local transaction ledger: " + now.LedgerStatus(), "Debugger assessment: " + now.SuccessAssessment(),
            "Premium reward gate: manually verify a Premium reward is claimable only after purchase and reaching its target.",
            "Restart state: NOT VERIFIED by this in-memory report; relaunch and inspect local Premium without initiating another purchase.",
            "Second payment sheet / duplicate charge: record manually after restart; not observable here.",
            "Attach before/after premium status and sandbox payment-sheet evidence. Never include transaction identifiers."});
}

// Shows how the last purchase went, and makes reports of it. It never buys anything.
class IapQaDebugger : public GamePage {
public:
    IapQaDebugger() : GamePage("IAP QA (P05 / X04 / G03)", 102, "") {}

private:
    void Build() override {
        // Must come before the catalogue rows are first read, or they would show the "has not been
        // read" text and an empty snapshot.
        RefreshCatalogue();
        AddTrail();
        screen->Separator(10);
        AddCatalogue();
        AddCancellationCase();
        AddSuccessCase();
        AddAnalyticsCase();
        screen->CloseFoldout();
        Note("Purchase control",
            "Read-only diagnostics. Start purchases from the normal game UI with an approved sandbox account.");
        Note("Privacy", "Reports exclude receipts, purchase tokens, transaction IDs, and personal/account IDs.");
        Note("Session limit",
            "Purchase callbacks are in-memory for this app session. After restart, inspect the existing entitlement without starting another purchase; this report cannot recover a prior callback.");
    }

    // The text is fixed when the page is built. Values that change during the session are given to
    // Label as functions instead.
    void Note(const char* label, const std::string& text) { screen->Label(label, text); }
    // Makes a new Verdicts each time the label is read, so the row follows the latest purchase
    // without the page being built again. It accepts judgments that are const, take no arguments
    // and return a string.
    void Verdict(const char* label, std::string (Verdicts::*judge)() const) {
        screen->Label(label, [judge] { return (Verdicts::OfThisRun().*judge)(); });
    }
    // Shared by the cancellation and success cases, which look at the same two facts and expect
    // opposite results. LedgerStatus is passed as a plain function, since it needs no Verdicts
    // value.
    void AddEntitlement() {
        Verdict("Local Pass entitlement", &Verdicts::PassLocalStatus);
        screen->Label("Local fulfilled transaction ledger", &Verdicts::LedgerStatus);
    }

    // Platform and version can't change while the app runs, so they are a fixed note; the request
    // and callback rows are passed as functions and read live.
    void AddTrail() {
        Note("Session", Format("{0} / app {1} / build number: record manually", EnumName(PlatformUtils::Platform()),
                            PlatformUtils::Version()));
        screen->Label("Last requested SKU", &IAPManager::QaLastRequestedProductId);
        screen->Label("Request status", &IAPManager::QaLastRequestStatus);
        screen->Label("Tracked in-flight request", &IAPManager::QaInFlightStatus);
        screen->Label("Last callback SKU", &IAPManager::QaLastCallbackProductId);
        screen->Label("Last callback result", &IAPManager::QaLastCallbackResult);
        screen->Label("Callback correlation", &IAPManager::QaLastCallbackCorrelation);
        screen->Label("Callback UTC", &IAPManager::QaLastCallbackUtc);
    }

    void AddCatalogue() {
        // The catalogue rows capture the page because the snapshot lives in it. They read that
        // copy and don't ask the SDK again.
        screen->Label("Store catalogue snapshot", [this] { return _catalogueSnapshotStatus; });
        screen->Label("Requested SKU in catalogue", [this] { return Presence(); });
        screen->Label("Catalogue availability", [this]() -> std::string {
            // An absent product is reported before availability, so "Unavailable" means the store
            // listed the product but doesn't offer it.
            if (!Requested()) return "NOT VERIFIED - requested product is not in the catalogue snapshot";
            return Requested()->isAvailable ? "Available" : "Unavailable";
        });
        screen->Label("Store product title", [this] { return ProductTitle(); });
        screen->Label("Localized price", [this] { return ProductPrice(); });
        screen->Label("Configured coin reward", &ConfiguredCoinReward);
        // The snapshot is read again before the redraw; the other way round, the labels would show
        // the old one.
        screen->Button("Refresh store catalogue", [this] {
            RefreshCatalogue();
            screen->RefreshWidgets();
        });
    }

    // Must be worked through before the success case: it expects Premium to stay locked, which
    // can't be seen once a purchase has unlocked it.
    void AddCancellationCase() {
        screen->OpenFoldout("P05 — Sandbox cancellation", true);
        Note("Test",
            "Use Glimra Pass Premium with an approved sandbox account; start purchase and cancel in the store sheet.");
        Note("Record before next purchase",
            "Copy this P05 report now; the debugger retains only the most recent purchase attempt.");
        // This row and the "QA result" row use the same judgments as CancellationReport, so a
        // change to a verdict shows in both.
        Verdict("Observed cancel callback", &Verdicts::CancelCallbackStatus);
        AddEntitlement();
        Note("Expected",
            "Cancel leaves Premium locked for the active local season. There is no cloud entitlement sync in this Ombrel build.");
        Verdict("QA result", &Verdicts::CancelAssessment);
        screen->CopyToClipboard("Copy P05 cancellation report", "Tap to copy", &CancellationReport);
    }

    // The rows cover the purchase itself. The restart half of the case is given as notes, because
    // this session's callback data is gone after the relaunch.
    void AddSuccessCase() {
        screen->OpenFoldout("P05 — Sandbox success + restart", true);
        Note("Test",
            "After the cancellation case, make one successful Glimra Pass Premium sandbox purchase, then restart the app.");
        Note("Record before restart", "Copy this report before relaunch; purchase callback data is session-only.");
        Verdict("Observed purchase callback", &Verdicts::SuccessCallbackStatus);
        AddEntitlement();
        Verdict("QA result", &Verdicts::SuccessAssessment);
        Note("Premium reward gate",
            "Manually verify a Premium reward becomes claimable only after purchase and reaching its target; Editor debug unlock does not count.");
        Note("Restart / no second payment",
            "Check manually after relaunch: local Premium remains unlocked, no new payment sheet appears, and no second charge occurs.");
        screen->CopyToClipboard("Copy P05 success report", "Tap to copy", &SuccessReport);
    }

    // The notes are fixed text, and the expected product_master is the one live row. The result
    // stays BLOCKED whatever was bought, because the page never receives the event's payload.
    void AddAnalyticsCase() {
        screen->OpenFoldout("X04 / G03 — iap_rewarded context", true);
        Note("Test",
            "One sandbox purchase per active product family on iOS and Android; submit X04 and G03 evidence separately with platform/build.");
        screen->Label("Expected product_master", &ExpectedProductMaster);
        Note("Expected reskin_name", "none");
        Note("Expected balance fields",
            "life_balance; endless_life_balance; booster_1_balance; booster_2_balance; booster_3_balance");
        Note("Repeat for active families",
            "Coin packs 1–6; bundles; no-ads; Glimra Pass; Buy All; PO1/PO2/PO3; fail; endless. Read this SKU's expected product_master above.");
        Note("Actual event payload",
            "NOT CAPTURED here — inspect Mavrin Debugger > Event Console > iap_rewarded and record product_id + eventContextProperties.");
        Note("Analytics QA result",
            "BLOCKED until the actual iap_rewarded payload is visible and all expected fields/values are confirmed.");
        Note("Excluded SKU",
            "conveyor_speed_offer_zubrik is inactive; do not purchase or expect product_master for it.");
        // Needs the page, unlike the other two reports, because the title and price come from its
        // snapshot.
        screen->CopyToClipboard("Copy X04 / G03 analytics report", "Tap to copy", [this] { return AnalyticsReport(); });
    }

    // Fills in product_master, title and price for the last requested product; the rest tells the
    // tester what to compare by hand. Title and price have already been through Sanitize.
    std::string AnalyticsReport() const {
        return Report("X04 / G03 — IAP_REWARDED ANALYTICS REPORT",
            {"Expected product_master: " + ExpectedProductMaster(), "Expected reskin_name: none",
                "Expected context keys: life_balance, endless_life_balance, booster_1_balance, booster_2_balance, booster_3_balance",
                "Event payload: NOT CAPTURED in this report; copy/attach actual iap_rewarded from Event Console.",
                "Store product title/price: " + ProductTitle() + " / " + ProductPrice(),
                "Assessment: BLOCKED until actual product_id and eventContextProperties are checked against the approved spec.",
                "Excluded inactive SKU: conveyor_speed_offer_zubrik",
                "Do not include receipt, transaction/payment ID, or personal/account ID. X04 and G03 are the same analytics check, reported with each test ID."});
    }

    // ---- the store's catalogue, as it was when last read

    void RefreshCatalogue() {
        // Emptied first, so a failed read can't leave products from an earlier one to be taken for
        // current.
        _catalogueById.clear();
        // Build calls this as its first step, so an exception let through here would leave the
        // page without its rows. It becomes a status line instead.
        try {
            _catalogueSnapshotStatus = ReadCatalogue();
        } catch (const std::exception& error) {
            // Only the type of the error is shown. Its message is left out.
            _catalogueSnapshotStatus =
                Format("NOT VERIFIED - catalogue read failed ({0})", ReadableName(typeid(error)));
        }
    }

    std::string ReadCatalogue() {
        // The state is checked before the products are asked for, so an SDK that hasn't started is
        // reported as such and not as an empty catalogue.
        const IAPInitializationState state = Dravik::GetIAPStatus().iapInitializationState;
        if (state != IAPInitializationState::Initialized)
            return Format("NOT VERIFIED - IAP state is {0}; refresh after initialization", EnumName(state));
        // Products without an ID are skipped, and a repeated ID replaces the earlier entry. Four
        // products with the IDs A, A, B and none therefore give entries=2.
        for (const ProductReceivedInfo& product : Dravik::GetProducts())
            if (!product.productId.empty()) _catalogueById[product.productId] = product;
        if (_catalogueById.empty()) return "NOT VERIFIED - SDK returned no catalogue";
        return Format("Read successfully; entries={0}", _catalogueById.size());
    }

    // The pointer leads into the map and dies when RefreshCatalogue clears it, so callers look the
    // product up each time and don't keep it. With nothing requested the result is null, since
    // products without an ID are never stored.
    const ProductReceivedInfo* Requested() const {
        const auto found = _catalogueById.find(RequestedId());
        return found == _catalogueById.end() ? nullptr : &found->second;
    }

    // The order of the tests gives NOT FOUND its meaning: a product was requested and the snapshot
    // holds entries, yet none has that exact ID. An empty snapshot asks for a refresh instead.
    std::string Presence() const {
        if (RequestedId().empty()) return "NOT VERIFIED - no BuyProduct request recorded in this app session";
        if (_catalogueById.empty()) return "NOT VERIFIED - refresh the store catalogue";
        return Requested() ? "FOUND - exact requested ID is present in SDK catalogue"
                           : "NOT FOUND - exact requested ID is absent from SDK catalogue";
    }

    // A product missing from the snapshot and one with a blank title give the same message. A
    // title that exists is sanitized here, because AnalyticsReport copies it as it is.
    std::string ProductTitle() const {
        const std::string title = Requested() ? Requested()->productName : "";
        return title.empty() ? "NOT VERIFIED - title unavailable" : Verdicts::Sanitize(title);
    }

    // Passes on the price as the store formatted it, currency and all, without any calculation. A
    // missing product and an empty price read alike.
    std::string ProductPrice() const {
        const std::string price = Requested() ? Requested()->localizedPriceInfo.formattedPrice : "";
        return price.empty() ? "NOT VERIFIED - localized price unavailable" : Verdicts::Sanitize(price);
    }

    // Keyed by the store's product ID, which must match the requested ID exactly. It holds copies,
    // so it stays as it was until the next refresh.
    std::map<std::string, ProductReceivedInfo> _catalogueById;
    // RefreshCatalogue sets this whether the read succeeds, finds nothing or throws, so it
    // describes the latest attempt.
    std::string _catalogueSnapshotStatus = "NOT VERIFIED - catalogue has not been read";
};

DebuggerPage<IapQaDebugger> page;
}
