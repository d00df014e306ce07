/*
 * Starts the SDK and gives the game one set of functions to reach it. The package's Initialize
 * launches Start, which settles the privacy consent, fetches the remote records, starts the ads,
 * and then stores the result and raises initFinished. One shared Sdk object holds the result, the
 * records and the events. The facade reads from it, turns the game's reports into analytics events
 * raised on it, or hands the call on to the purchasing, session and debugger code.
 */
#include "sdk/Dravik.h"

#include "engine/async/DelayClock.h"
#include "engine/async/Task.h"
#include "engine/base/Json.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Run.h"
#include "sdk/Blackboard.h"
#include "sdk/DravikLog.h"
#include "sdk/DravikServices.h"
#include "sdk/PackageRegistry.h"
#include "sdk/PhoneServices.h"
#include "sdk/SdkSession.h"
#include "sdk/SdkStartup.h"
#include "sdk/ads/network/IYeltPlugin.h"
#include "sdk/ads/network/YeltWrapper.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include "sdk/analytics/AnalyticsManager.h"
#include "sdk/debugger/Debugger.h"
#include "sdk/purchases/MavrinPurchasing.h"

namespace {
constexpr double longestWait = 10;              // seconds for one answer at the start; then it goes on without
PerRun<int> returns;                            // of the player, from another app
// True for a moment only: the player may leave during the start, and return much later to an answer from before.
constexpr const char* serverTimeRecord = "RemoteMavrinServerTime";
constexpr double longestTrueTime = 15;          // seconds since it was asked for
// The two are added up: 3 is both, 0 is a refusal of both. A missing key means that no answer was
// ever stored, which is why readers ask HasKey and don't rely on 0.
constexpr const char* consentKey = "Dravik.Consent";        // 1: ads, 2: analytics
constexpr const char* premiumKey = "Dravik.Premium";
constexpr const char* recordsKey = "Dravik.RemoteRecords";

// What the service sent last, also to an earlier version of the game. Without it a start that has no network would end
// the events that are on, give the player other rules and another look for as long, and pay offers by the built-in
// table.
struct KeptRecords {
    std::map<std::string, std::string> items;  // by class name
};

// Each coroutine that works on it holds its own shared_ptr, so one that resumes late still finds
// it alive.
struct Sdk {
    std::optional<DravikInitCallbackResult> initResult;
    std::map<std::string, std::string> items;  // remote records by class name
    Event<const DravikInitCallbackResult&> initFinished;
    Event<const AnalyticsEvent&> analyticsEvents;
    Event<> privacyOpened, privacyClosed;
};
PerRun<std::shared_ptr<Sdk>> current;

// Made at first use, so handlers can be added to its events before the package is initialized.
const std::shared_ptr<Sdk>& TheSdk() {
    if (!*current) *current = std::make_shared<Sdk>();
    return *current;
}

LogCategory& Log() { return DravikLog("Core"); }
}
RECORD_TABLE(KeptRecords, FIELD(items));

// ---- The start

static PrivacyConsent StoredConsent(PrivacyConsent fallback) {
    // The fallback is for a player who has never answered. A stored 0 is an answer and gives false
    // for both.
    if (!Preferences::HasKey(consentKey)) return fallback;
    const int consent = Preferences::GetInt(consentKey);
    return {.ads = (consent & 1) != 0, .analytics = (consent & 2) != 0};
}

// Lasts for the run only. The lasting form is the number under consentKey, from which the next
// start publishes again.
static void Publish(const PrivacyConsent& consent) {
    Blackboard::Set("adsConsentGiven", consent.ads);
    Blackboard::Set("analyticsConsentGiven", consent.analytics);
}

// Without an answer the present consent stays, and a question that the law asks comes again at the next start.
static Task<PrivacyConsent> ShowPrivacyScreen(
    std::shared_ptr<Sdk> sdk, std::shared_ptr<IPrivacyScreen> screen, PrivacyConsent consent) {
    co_await Yield();  // the first scene is there by then, and hears that it opens
    sdk->privacyOpened();
    auto answer = screen->Show(consent);
    try {
        // Assigned only if an answer comes. After an error the consent is still the one passed in,
        // and nothing is stored or published.
        consent = co_await answer;
        Preferences::SetInt(consentKey, consent.ads + 2 * consent.analytics);
        SaveOrLog();
        // Start publishes after its own question, but the settings opened later have no one else
        // to do it.
        Publish(consent);
    } catch (const std::exception& error) {
        Log().Warn(std::string("The privacy screen ended without an answer: ") + error.what());
    }
    // Stands outside the try, so that who heard the screen open also hears it close when the
    // answer is an error.
    sdk->privacyClosed();
    co_return consent;
}

// Who looks elsewhere meanwhile keeps nobody waiting: the seconds count anew from the return. A phone stands still till
// then, and else an answer that was on its way would come too late for the whole run.
template <class T> static Task<void> WaitAWhileFor(Task<T> answer) {
    // The first round runs because -1 differs from any count. Each round waits for the answer or
    // ten seconds, and another follows only if the player came back meanwhile. With a count of 0,
    // a player who leaves at second 4 and returns makes it 1, so a further ten seconds begin; if
    // nobody leaves, the loop ends after one round. The answer may still be pending or failed at
    // the end, so callers must look at the task itself.
    for (int before = -1; !answer.IsCompleted() && before != returns;) {
        before = returns;
        auto first = WhenAny(answer, Delay(longestWait));
        co_await first;
    }
}

static void KeepItems(std::map<std::string, std::string> items) {
    // A server time from an earlier start would be wrong in a later one. The map is a copy, so the
    // caller's records keep theirs.
    items.erase(serverTimeRecord);
    Preferences::SetText(recordsKey, ToJson(KeptRecords{std::move(items)}));
    SaveOrLog();
}

// Gives an empty map when nothing was kept or the text can't be read, so a damaged record never
// stops the start.
static std::map<std::string, std::string> KeptItems() {
    try {
        if (auto kept = FromJson<KeptRecords>(Preferences::GetText(recordsKey))) return std::move(kept->items);
    } catch (const FormatException& error) {
        Log().Warn(std::string("The kept remote records can't be read: ") + error.what());
    }
    return {};
}

// An answer that comes too late for this start counts from the next one.
static Task<void> KeepLateItems(Task<std::map<std::string, std::string>> fetching) {
    // If the fetch fails after all, this throws and the records kept before stay as they are.
    auto items = co_await fetching;
    KeepItems(std::move(items));
}

static Task<void> FetchItems(std::shared_ptr<Sdk> sdk) {
    auto remote = DravikServices::TryGet<IRemoteConfiguration>();
    if (!remote) co_return;
    auto items = remote->Fetch();
    auto waiting = WaitAWhileFor(items);
    co_await waiting;
    // False for a failed fetch and for one still under way; both go on with the kept records.
    if (items.IsSucceeded()) {
        sdk->items = items.Result();
        co_return KeepItems(sdk->items);
    }
    Log().Warn("No remote configuration: " + (items.IsCompleted() ? Describe(items.Error()) : "no answer"));
    sdk->items = KeptItems();
    // A failed fetch has nothing more to bring, so only a pending one is followed. Its records go
    // to the preferences and not to sdk->items, so they don't change the rules in the middle of a
    // run.
    if (!items.IsCompleted()) KeepLateItems(items).Forget("Remote configuration");
}

static Task<bool> StartAds(bool isPersonalised) {
    using namespace Mavrin::YELT;
    // A registered mediation is used as it is, with Yelt set up beside it before it initializes.
    // With the plugin alone, the wrapper's adapter becomes the mediation. Either way one is
    // registered by the time Get asks for it below; with neither, there are no ads and the answer
    // is false.
    if (DravikServices::IsRegistered<IAdMediation>()) YeltWrapper::Setup(YeltSetupMode::WithMediation, isPersonalised);
    else if (DravikServices::IsRegistered<IYeltPlugin>())
        DravikServices::Add<IAdMediation>(YeltWrapper::CreateStandaloneAdapter());
    else co_return false;
    auto ads = DravikServices::Get<IAdMediation>();
    auto ready = ads->Initialize(isPersonalised);
    auto waiting = WaitAWhileFor(ready);
    co_await waiting;
    // Result is read only after success. False can also mean that the wait ran out: the
    // initialization isn't cancelled and may still end later.
    co_return ready.IsSucceeded() && ready.Result();
}

static Task<void> Start(std::shared_ptr<Sdk> sdk) {
    DravikInitCallbackResult result;
    // Both are granted where no answer is stored, unless the region demands a question, which is
    // dealt with below.
    PrivacyConsent consent = StoredConsent({.ads = true, .analytics = true});
    if (auto screen = DravikServices::TryGet<IPrivacyScreen>()) {
        const PrivacyRegion region = screen->Region();
        result.countryCode = region.countryCode;
        result.isEmbargoCountry = region.isEmbargoCountry;
        // Where the law asks and nothing is stored, the question starts from an empty consent
        // instead of the fallback above, and that empty one counts if no answer comes. A stored
        // answer skips the screen.
        if (region.mustAsk && !Preferences::HasKey(consentKey)) {
            auto answer = ShowPrivacyScreen(sdk, screen, {});
            consent = co_await answer;
        }
    }
    result.adsConsentGranted = consent.ads;
    result.analyticsConsentGranted = consent.analytics;
    // Comes before the fetch and the ads, so that what runs from here on can read the consent. It
    // also covers the cases in which no screen was shown.
    Publish(consent);

    // Taken after the privacy screen, so the time a player spends reading it doesn't count.
    const double askedAt = DelayClock::Now();
    auto items = FetchItems(sdk);
    co_await items;
    auto ads = StartAds(consent.ads);  // they have remote settings, too
    result.adsInitializedSuccessfully = co_await ads;
    // Checked after the last wait, because the ads' start ages the record as well. A fetch of 3
    // seconds and ads of 9 make 12, and the time stays; with ads of 13 it is 16, and the time is
    // dropped.
    if (DelayClock::Now() - askedAt > longestTrueTime) sdk->items.erase(serverTimeRecord);
    // Follows from the country alone; no provider is asked here.
    result.analyticsProvidersInitializedSuccessfully = !result.isEmbargoCountry;

    // Stored before the event, so that a handler which calls InitResult finds it.
    sdk->initResult = result;
    Log().InfoFormat("Initialized with {0} remote records", sdk->items.size());
    sdk->initFinished(result);
    // A handler added after this isn't called for this start. Who comes late must look at
    // InitResult first.
    sdk->initFinished.Clear();  // once for each handler
}

namespace {
class DravikPackage final : public IPackage {
public:
    std::string Name() const override { return "io.mavrin.dravik"; }
    std::string DisplayName() const override { return "Dravik"; }
    PackageVersion Version() const override { return {7, 4, 0}; }
    int Priority() const override { return 0; }
    void Initialize() override {
        SdkSession::Begin();
        AnalyticsManager::Initialize();
        // The event tells true on leaving and false on coming back, so only a return adds 1. It is
        // connected before Start, whose waits compare this count.
        Run::pauseChanged->Add(+[](bool isPaused) { returns.Get() += !isPaused; });
        // Nobody awaits the start: Initialize doesn't wait for it to end, and initFinished tells
        // when it has.
        Start(TheSdk()).Forget("The SDK's start");
    }
};
class PurchasingPackage final : public IPackage {
public:
    std::string Name() const override { return "io.mavrin.purchasing"; }
    std::string DisplayName() const override { return "Mavrin Purchasing"; }
    PackageVersion Version() const override { return {7, 4, 0}; }
    int Priority() const override { return 10; }
    void Initialize() override { MavrinPurchasing::Initialize(); }
};
}

void AddSdkPackages(IPackageRegistry& registry) {
    registry.AddPackage(std::make_shared<DravikPackage>());
    registry.AddPackage(std::make_shared<PurchasingPackage>());
}

// ---- The facade

namespace Dravik {

// Null until Start has finished. The pointer leads into the shared Sdk, so it is not the caller's
// to delete.
const DravikInitCallbackResult* InitResult() { return TheSdk()->initResult ? &*TheSdk()->initResult : nullptr; }
Event<const DravikInitCallbackResult&>& InitFinished() { return TheSdk()->initFinished; }

// The service may deliver a record as a list of one row, and JSON that a field holds as text as it is.
static bool ReadRow(const JsonValue& item, const TypeInfo& type, void* record) {
    // [{"a": 1}] and {"a": 1} are read alike; rows after the first are ignored.
    const JsonValue& row = item.IsList() ? item[0] : item;
    if (!row.IsObject()) return false;
    // Reports values of a wrong type only. "should be a text" is left out, because an object or
    // list meant for a text field is no mistake here: the loop below fills it in.
    ReadJson(row, type, record, {.onProblem = [&](std::string_view where, std::string_view problem) {
        if (problem.starts_with("should be") && problem != "should be a text")  // unknown fields are for newer games
            DravikLog("Remote").WarnFormat("{0}: {1}: {2}", type.ShortName(), where, problem);
    }});
    // A second pass for text fields that came as JSON. A text field "rows" sent as [1,2] gets the
    // text of that list, for the game to parse by itself. Plain values were dealt with by
    // ReadJson.
    for (const JsonMember& member : row.Members()) {
        if (!member.value.IsObject() && !member.value.IsList()) continue;
        const MemberInfo* field = type.Find(member.key);
        // The cast holds only because the table says that the field is a text, and because record
        // is of the very type that the table describes.
        if (field && field->type && field->type->kind == ValueKind::Text)
            *reinterpret_cast<std::string*>(static_cast<char*>(record) + field->offset) = member.value.ToText();
    }
    return true;
}

bool ReadItem(const std::type_info& type, void* record) {
    const TypeInfo* info = FindType(type);
    if (!info) return false;
    // Records are keyed by the class's short name, so renaming a class cuts it off from its remote
    // record. Until the fetch has ended the map is empty and the answer is false.
    const auto item = TheSdk()->items.find(std::string(info->ShortName()));
    if (item == TheSdk()->items.end()) return false;
    try {
        const JsonValue value = JsonValue::Parse(item->second);
        return ReadRow(value, *info, record);
    } catch (const FormatException& error) {
        Log().Error("Remote record " + item->first + " can't be read: " + error.what());
        return false;
    }
}

// Goes straight to the handlers; nothing is kept here for those that are added later.
static void Track(AnalyticsEvent event) { TheSdk()->analyticsEvents(event); }

// An unknown value leaves its key out instead of sending null. An optional that holds 0 is known
// and is sent as 0.
template <class T> static void SetIfKnown(JsonValue& data, std::string_view key, const std::optional<T>& value) {
    if (value) data.Set(key, *value);
}
static void SetIfKnown(JsonValue& data, std::string_view key, const EnumValue& value) {
    if (!value.name.empty()) data.Set(key, value.name);
}
static void SetIfKnown(JsonValue& data, std::string_view key, const std::string& value) {
    if (!value.empty()) data.Set(key, value);
}

void OnGameStarted(const GameStartedParameters& parameters) {
    // Only logs: the game is still counted and the event still sent.
    if (!InitResult()) Log().Error("OnGameStarted was called too early: wait for the initialization event.");
    SdkSession::CountGameStarted(parameters.level);
    JsonValue data =
        JsonValue::Object({{"level", parameters.level}, {"ordinal", parameters.ordinal}, {"loop", parameters.loop}});
    SetIfKnown(data, "level_definition_id", parameters.levelDefinitionID);
    SetIfKnown(data, "progression", parameters.progression);
    data.Set("level_moves", parameters.levelMoves);
    data.Set("additional_moves_granted", parameters.additionalMovesGranted);
    SetIfKnown(data, "number_of_objectives", parameters.numberOfObjectives);
    SetIfKnown(data, "game_mode", parameters.gameMode);
    SetIfKnown(data, "seed", parameters.seed);
    Track({"game_start", "", data, parameters.eventContextProperties, {}});
}

void OnGameFinished(const GameFinishedParameters& parameters) {
    SdkSession::CountGameFinished(parameters.status, parameters.score);
    // A duration of 0 counts as not given, and the session's own clock fills in. 90 is sent as 90.
    const int seconds = parameters.gameDuration ? parameters.gameDuration : SdkSession::SecondsInGame();
    JsonValue data =
        JsonValue::Object({{"level", parameters.level}, {"status", parameters.status}, {"game_duration", seconds},
            {"score", parameters.score}, {"level_definition_id", parameters.levelDefinitionID}});
    SetIfKnown(data, "game_end_reason", parameters.gameEndReason);
    SetIfKnown(data, "nb_stars", parameters.nbStars);
    SetIfKnown(data, "moves_used", parameters.movesUsed);
    SetIfKnown(data, "moves_left", parameters.movesLeft);
    SetIfKnown(data, "objectives_left", parameters.objectivesLeft);
    data.Set("soft_currency_used", parameters.softCurrencyUsed);
    data.Set("hard_currency_used", parameters.hardCurrencyUsed);
    data.Set("egps_used", parameters.egpsUsed);
    data.Set("egps_rv_used", parameters.egpsRvUsed);
    SetIfKnown(data, "level_moves", parameters.levelMoves);
    SetIfKnown(data, "additional_moves_granted", parameters.additionalMovesGranted);
    SetIfKnown(data, "egp_moves", parameters.egpMoves);
    SetIfKnown(data, "nb_in_game_boosters_used", parameters.nbInGameBoostersUsed);
    Track({"game_finish", "", data, parameters.eventContextProperties, {}});
}

void OnItemTransaction(const ItemTransactionParameters& parameters) {
    // Any type other than In is sent as "out".
    JsonValue data = JsonValue::Object({{"item_name", parameters.item.itemName},
        {"item_type", EnumName(parameters.item.itemType)}, {"nb_units", parameters.nbUnits},
        {"transaction_type", parameters.transactionType == TransactionType::In ? "in" : "out"}});
    SetIfKnown(data, "level", parameters.level);
    SetIfKnown(data, "unit_cost", parameters.unitCost);
    SetIfKnown(data, "currency_used", parameters.currencyUsed);
    SetIfKnown(data, "balance", parameters.balance);
    SetIfKnown(data, "iap_local_currency", parameters.iapLocalCurrency);
    SetIfKnown(data, "placement", parameters.placement);
    SetIfKnown(data, "sub_placement", parameters.subPlacement);
    SetIfKnown(data, "placement_id", parameters.placementId);
    // Sent by its name, so the optional is opened here and not handed to SetIfKnown.
    if (parameters.resourceType) data.Set("resource_type", EnumName(*parameters.resourceType));
    Track({"item_transaction", "", data, parameters.eventContextProperties, {}});
}

void TrackCustomEventWithContext(const std::string& eventName, const JsonValue& eventContextProperties,
    const std::string& type, const std::vector<AnalyticsProvider>& analyticsProviders) {
    // The properties travel as context; the event's own data stay null.
    Track({eventName, type, nullptr, eventContextProperties, analyticsProviders});
}

void LogException(const std::exception_ptr& exception) { Log().Exception(exception); }
Event<const AnalyticsEvent&>& AnalyticsEvents() { return TheSdk()->analyticsEvents; }

IAPStatus GetIAPStatus() { return MavrinPurchasing::Status(); }
void RegisterIAPListener(Ref<IIAPListener> listener) { MavrinPurchasing::AddListener(listener); }
void UnregisterIAPListener(Ref<IIAPListener> listener) { MavrinPurchasing::RemoveListener(listener); }
void Purchase(const IAP::Bundle& bundle, std::shared_ptr<IPurchaseValidator> customPurchaseValidator) {
    MavrinPurchasing::Purchase(bundle, std::move(customPurchaseValidator));
}
void RestorePurchases(Callback<void(bool, const std::string&)> callback) {
    MavrinPurchasing::Restore(std::move(callback));
}
std::vector<ProductReceivedInfo> GetProducts() { return MavrinPurchasing::Products(); }
std::string GetLocalizedProductPrice(const std::string& productId) {
    // An empty text means that no price is known for the product.
    const auto price = MavrinPurchasing::GetLocalizedProductPriceInfo(productId);
    return price ? price->formattedPrice : "";
}
void SendPendingPurchases(IPurchaseListener& caller) { MavrinPurchasing::SendPending(caller); }

void EnablePremium() {
    // Spares a save when premium is on already.
    if (Preferences::GetInt(premiumKey) == 1) return;
    Preferences::SetInt(premiumKey, 1);
    SaveOrLog();
}

bool IsPremiumOrHasOngoingSubscriptions() {
    // The stored flag answers without the shop. Subscriptions are asked for only once purchasing
    // has begun to initialize. The comparison relies on the order of the enum's values, so a new
    // state must go in at the right place.
    return Preferences::GetInt(premiumKey) == 1 ||
           (GetIAPStatus().iapInitializationState >= IAPInitializationState::InitializationInProgress &&
               MavrinPurchasing::HasOngoingSubscription());
}

static Task<void> OpenPrivacySettings(std::shared_ptr<Sdk> sdk, Callback<void()> onClosed) {
    if (auto screen = DravikServices::TryGet<IPrivacyScreen>()) {
        // Read from the blackboard, so the screen shows the consent now in force, even one that
        // was never stored. Before the start has published it, both show as refused.
        const PrivacyConsent present{.ads = Blackboard::Get("adsConsentGiven", false),
            .analytics = Blackboard::Get("analyticsConsentGiven", false)};
        auto answer = ShowPrivacyScreen(sdk, screen, present);
        co_await answer;
    }
    // Called without a screen, too, so a caller that waits for it can go on.
    if (onClosed) onClosed();
}
void ShowGDPRSettings(Callback<void()> onClosed) {
    OpenPrivacySettings(TheSdk(), std::move(onClosed)).Forget("Privacy settings");
}
Event<>& PrivacyOpened() { return TheSdk()->privacyOpened; }
Event<>& PrivacyClosed() { return TheSdk()->privacyClosed; }
}

// A reference to the living map: it is empty until the fetch ends, and may lose the server time at
// the end of the start. Copy it to keep it.
const std::map<std::string, std::string>& OmbrelManager::GetItemsJson() { return TheSdk()->items; }
void DravikBehaviour::OpenDebugger() { Debugger::Open(); }
