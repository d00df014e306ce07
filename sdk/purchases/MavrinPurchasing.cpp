/*
 * Carries a purchase from the request to the grant. Purchase writes a transaction record and asks
 * the store to sell; the store's signals then lead to OnPaid, Fail or OnDeferred, which tell the
 * listeners. A payment is confirmed with the store and counted once a listener accepts it, and
 * until then it stays unconfirmed and can be offered again, even after a restart. The live state
 * sits in one shared Module, while the book of transactions is kept as JSON in the preferences.
 * Initialize has to connect the store first, because Purchase and Restore are refused unless the
 * status is Initialized.
 */
#include "sdk/purchases/MavrinPurchasing.h"

#include "engine/async/MainThread.h"
#include "engine/async/Task.h"
#include "engine/base/EnumName.h"
#include "engine/base/ParseOrNone.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "sdk/AppServices.h"
#include "sdk/Dravik.h"
#include "sdk/DravikLog.h"
#include "sdk/DravikServices.h"
#include "sdk/PhoneServices.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include <algorithm>
#include <cmath>

RECORD_TABLE(IAPProduct, FIELD(id), FIELD(name), FIELD(type), FIELD(price));
RECORD_TABLE(IAPSettings, FIELD(subscriptionSharedKey), FIELD(noAdsProductId), FIELD(products));

using Dravik::IAP::Bundle;
using Dravik::IAP::Reward;

static LogCategory& Log() { return DravikLog("Purchases"); }

// ---- The book of purchases

namespace {
// The last purchase of one product.
struct StoredTransaction : Transaction {
    // Get hides a record once this is false, but the record itself stays, so GetId can still name
    // the last transaction.
    bool isValid = false;  // until the purchase has ended
};
struct PurchaseBook {
    std::map<std::string, StoredTransaction> transactions;  // by product
    // Repeats are meant: a product granted twice stands here twice, and PurchaseCount is simply
    // the length.
    std::vector<std::string> purchased;  // a product for each purchase
};
constexpr const char* bookKey = "Dravik.Purchases";
}
RECORD_TABLE(Reward, FIELD(id), FIELD(quantity), FIELD(additionalData));
RECORD_TABLE(Bundle, FIELD(productId), FIELD(rewards), FIELD(quantity), FIELD(placement), FIELD(discount),
    FIELD(additionalData), FIELD(name), FIELD(paymentProvider), FIELD(customAnalyticsProperties));
// id and bundle come from the Transaction base; isValid is what the book adds.
RECORD_TABLE(StoredTransaction, FIELD(id), FIELD(isValid), FIELD(bundle));
RECORD_TABLE(PurchaseBook, FIELD(transactions), FIELD(purchased));

// Hands out a fresh copy each time, and an empty book when the stored text yields none. A change
// to the copy lasts only if it is passed to WriteBook.
static PurchaseBook ReadBook() {
    return ParseOrNone<PurchaseBook>(Preferences::GetText(bookKey)).value_or(PurchaseBook());
}
// Saving is a separate step that the callers take: OpenTransaction lets a failed save throw,
// CloseTransaction uses SaveOrLog.
static void WriteBook(const PurchaseBook& book) { Preferences::SetText(bookKey, ToJson(book)); }

// Replaces an earlier record of the same product, so the caller must first make sure that no
// payment still depends on it. It has to succeed before the store is asked for money, since the
// record holds the rewards that a payment is for.
static void OpenTransaction(const Bundle& bundle) {
    PurchaseBook book = ReadBook();
    // The id is made here and isn't the store's transaction id, which arrives with the payment.
    book.transactions[bundle.productId] = {{Crypto::NewGuid(), bundle}, true};
    WriteBook(book);
    Preferences::Save();
}

// With wasPurchased the product is counted even if it has no record, as with a payment whose
// record was lost. Without it, an existing record is merely made invalid.
static void CloseTransaction(const std::string& productId, bool wasPurchased) {
    PurchaseBook book = ReadBook();
    // Looks with find, because [] would write an empty record into the saved book for a product
    // that never had one, such as one refused as unavailable.
    if (const auto transaction = book.transactions.find(productId); transaction != book.transactions.end())
        transaction->second.isValid = false;
    if (wasPurchased) book.purchased.push_back(productId);
    WriteBook(book);
    SaveOrLog();                                // the listeners hear the outcome in any case
}

std::optional<Transaction> TransactionUtility::Get(const std::string& productId) {
    // Here [] is harmless, as it works on a temporary copy: a product without a record gives a
    // default one whose isValid is false, and nothing is stored.
    const StoredTransaction transaction = ReadBook().transactions[productId];
    return transaction.isValid ? std::optional<Transaction>(transaction) : std::nullopt;
}

std::string TransactionUtility::GetId(const std::string& productId) { return ReadBook().transactions[productId].id; }
int UserPurchasedProducts::PurchaseCount() { return int(ReadBook().purchased.size()); }

// With what the game gave along for it, so before the transaction is closed.
static void Report(const char* eventName, const ProductReceivedInfo& product, const std::string& reason = "") {
    const LocalizedPriceInfo& price = product.localizedPriceInfo;
    // The dollar price is rounded to cents: 2.3456 becomes 234.56, then 235, then 2.35.
    JsonValue data = JsonValue::Object(
        {{"product_id", product.productId}, {"product_type", EnumName(product.productType)}, {"price", price.price},
            {"currency", price.isoCurrencyCode}, {"usd_price", std::round(double(product.usdPrice) * 100) / 100}});
    if (!reason.empty()) data.Set("reason", reason);
    const auto transaction = TransactionUtility::Get(product.productId);
    Dravik::AnalyticsEvents()({.name = eventName,
        .data = std::move(data),
        .context = transaction ? transaction->bundle.customAnalyticsProperties : JsonValue()});
}

// ---- The module

namespace {
// Must be owned by a shared_ptr, as TheModule makes it: shared_from_this hands ownership to the
// coroutines, which go on using the module after a wait.
struct Module : std::enable_shared_from_this<Module> {
    IAPStatus status;
    std::shared_ptr<IStore> store;
    // Empty until a connection succeeds. Connect replaces the whole list, so a pointer from Find
    // mustn't be kept across a wait.
    std::vector<StoreProduct> products;
    std::vector<Ref<IIAPListener>> listeners;
    std::map<std::string, std::shared_ptr<IPurchaseValidator>> validators;  // of the purchases under way, by product
    // Also serves as the number of the latest attempt, by which an older Connect sees that its
    // retry is no longer wanted.
    int connections = 0;  // begun in this run

    const StoreProduct* Find(const std::string& productId) const {
        for (const StoreProduct& product : products)
            if (product.id == productId) return &product;
        return nullptr;
    }
    ProductReceivedInfo Describe(const std::string& productId) const;
    ProductReceivedInfo Describe(const StorePurchase& purchase) const;
    template <class Call> void Tell(Call call) const;  // every listener, in order
    void ChangeState(IAPInitializationState state,
        std::optional<MavrinInitializationFailureReason> reason = std::nullopt, const std::string& error = "");
    void TellState(IIAPListener& listener) const;
    bool IsUnconfirmed(const std::string& transactionId) const;
    bool IsPaidFor(const std::string& productId) const;  // and not granted yet
    bool Offer(const StorePurchase& purchase, IPurchaseListener& listener);
    void OfferToAll(const StorePurchase& purchase);
    void Fail(const std::string& productId, MavrinPurchaseFailureReason reason, const std::string& description);

    void OnPaid(const StorePurchase& purchase);
    // Leaves both the transaction record and the validator in place, so that a payment which comes
    // later in this run still finds its rewards and its check.
    void OnDeferred(const std::string& productId) {
        Report("iap_deferred", Describe(productId));
        Tell([&](IPurchaseListener& listener) { listener.OnPurchaseDeferred(Describe(productId)); });
    }
    void OnConnectivityChanged(NetworkState state);
};
}
static PerRun<std::shared_ptr<Module>> current;

// Makes the module on first use, so listeners can be added and the status read before Initialize.
static const std::shared_ptr<Module>& TheModule() {
    if (!*current) *current = std::make_shared<Module>();
    return *current;
}

// An unknown product still gets a description with its id, which lets a failure for it be
// reported; the name, price and availability then keep their defaults.
ProductReceivedInfo Module::Describe(const std::string& productId) const {
    ProductReceivedInfo info;
    info.productId = productId;
    if (const StoreProduct* product = Find(productId)) {
        info.productName = product->name;
        info.productType = product->type;
        info.localizedPriceInfo = product->price;
        info.usdPrice = product->usdPrice;
        info.isAvailable = true;
    }
    return info;
}

// Rewards and additional data come from the open transaction. Once that is closed they are
// missing, so a payment must be described before CloseTransaction, and a restored purchase
// normally comes without them.
ProductReceivedInfo Module::Describe(const StorePurchase& purchase) const {
    ProductReceivedInfo info = Describe(purchase.productId);
    info.transactionID = purchase.transactionId;
    info.token = purchase.token;
    info.isRestorationPurchase = purchase.isRestoration;
    if (const auto transaction = TransactionUtility::Get(purchase.productId)) {
        info.rewards = transaction->bundle.rewards;
        info.additionalData = transaction->bundle.additionalData;
    }
    return info;
}

// The parameter type of the call picks the audience: one that takes IIAPListener& reaches all
// listeners, one that takes IPurchaseListener& only those that the cast finds to be buyers.
template <class Call> void Module::Tell(Call call) const {
    // A listener may add or remove listeners while it is being told, which would upset a loop over
    // the member itself.
    const std::vector<Ref<IIAPListener>> snapshot = listeners;
    for (const Ref<IIAPListener>& listener : snapshot) {
        if (!listener) continue;
        // Caught for each listener separately, so that one failure doesn't keep the news from the
        // rest.
        try {
            if constexpr (std::is_invocable_v<Call, IIAPListener&>) call(*listener);
            else if (auto* buyer = dynamic_cast<IPurchaseListener*>(listener.Get())) call(*buyer);
        } catch (...) {
            Log().Exception(std::current_exception(), "A purchase listener failed");
        }
    }
}

// Gives the whole present state rather than a change, so AddListener can use it for latecomers
// too. A Disabled store also carries a reason and is therefore told as a failure.
void Module::TellState(IIAPListener& listener) const {
    listener.OnInitializationStateChanged({StoreIdentifier::Default, status});
    if (status.iapInitializationState == IAPInitializationState::Initialized) {
        listener.OnInitializeSuccess();
        std::vector<std::string> ids;
        for (const StoreProduct& product : products) ids.push_back(product.id);
        listener.OnIAPProductsListChanged(ids);
    }
    if (status.initializationFailureReason) listener.OnInitializeFailure(*status.initializationFailureReason);
}

void Module::ChangeState(
    IAPInitializationState state, std::optional<MavrinInitializationFailureReason> reason, const std::string& error) {
    // Set as a whole, so a new attempt wipes the reason of the last failure, and set before the
    // listeners are told, so one that asks for the status sees the new one.
    status = {state, reason, error};
    Log().InfoFormat("Store: {0}{1}", EnumName(state), error.empty() ? "" : ", " + error);
    Tell([&](IIAPListener& listener) { TellState(listener); });
}

bool Module::IsUnconfirmed(const std::string& transactionId) const {
    return std::ranges::count(store->Unconfirmed(), transactionId, &StorePurchase::transactionId) > 0;
}

bool Module::IsPaidFor(const std::string& productId) const {
    // The store is null before Initialize and where there is none, and Fail still gets here then,
    // by way of a refused purchase.
    return store && std::ranges::count(store->Unconfirmed(), productId, &StorePurchase::productId) > 0;
}

// A payment counts once, also when the store tells of it twice, or when the listener asks for all pending ones
// meanwhile.
bool Module::Offer(const StorePurchase& purchase, IPurchaseListener& listener) {
    // A restoration passes without this check, and further down it is neither confirmed nor
    // counted.
    if (!purchase.isRestoration && !IsUnconfirmed(purchase.transactionId)) return false;
    // A listener that throws counts as one that didn't grant, so the payment stays unconfirmed and
    // can be offered again.
    bool isGranted = false;
    try {
        isGranted = listener.OnPurchaseComplete(Describe(purchase));
    } catch (...) {
        Log().Exception(std::current_exception(), "The delivery of " + purchase.productId + " failed");
    }
    // Asked a second time because the listener may have called SendPending from within
    // OnPurchaseComplete, and that nested offer may already have confirmed and counted this
    // payment.
    if (isGranted && !purchase.isRestoration && IsUnconfirmed(purchase.transactionId)) {
        Report("iap_rewarded", Describe(purchase));
        // From here on the store no longer lists the payment as unconfirmed, which is how the
        // check at the top turns away a repeat.
        store->Confirm(purchase.transactionId);
        CloseTransaction(purchase.productId, true);
    }
    return isGranted;
}

void Module::OfferToAll(const StorePurchase& purchase) {
    bool isGranted = false;
    // The first listener that grants ends the offer, as || then skips Offer for the others;
    // otherwise two listeners could deliver the same goods.
    Tell([&](IPurchaseListener& listener) { isGranted = isGranted || Offer(purchase, listener); });
}

// Serves both the store's onFailed and the refusals of Purchase. The report precedes the closing
// because it takes the analytics properties from the open record.
void Module::Fail(const std::string& productId, MavrinPurchaseFailureReason reason, const std::string& description) {
    validators.erase(productId);
    Report(reason == MavrinPurchaseFailureReason::UserCancelled ? "iap_canceled" : "iap_failed", Describe(productId),
        EnumName(reason));
    if (!IsPaidFor(productId)) CloseTransaction(productId, false);  // else its record says what is still to be granted
    Log().InfoFormat("Purchase of {0} failed: {1}", productId, EnumName(reason));
    Tell([&](IPurchaseListener& listener) { listener.OnPurchaseFailure(reason, Describe(productId), description); });
}

// A payment whose receipt isn't accepted yet, or never, stays unconfirmed with the store.
static Task<void> ValidateAndOffer(
    std::shared_ptr<Module> module, StorePurchase purchase, std::shared_ptr<IPurchaseValidator> validator) {
    ValidationResult result;
    // Described before the wait, while the transaction record is at hand.
    auto validation = validator->Validate(module->Describe(purchase));
    try {
        result = co_await validation;
    } catch (const std::exception& error) {
        Log().Warn("The receipt of " + purchase.productId + " couldn't be checked: " + error.what());
    }
    // The payment may have been granted through SendPending while the validator was at work;
    // without the second look it would be reported as validated after the fact.
    if (result.status == ValidationStatus::success && module->IsUnconfirmed(purchase.transactionId)) {
        Report("iap_validated", module->Describe(purchase));
        module->OfferToAll(purchase);
    }
    // The transaction record stays open along with the unconfirmed payment. With a pending verdict
    // neither branch runs, and the listeners hear nothing.
    if (result.status == ValidationStatus::failure) {
        Report("iap_failed", module->Describe(purchase), EnumName(MavrinPurchaseFailureReason::IAPValidationFailed));
        module->Tell([&](IPurchaseListener& listener) {
            listener.OnPurchaseFailure(
                MavrinPurchaseFailureReason::IAPValidationFailed, module->Describe(purchase), result.failureReason);
        });
    }
}

void Module::OnPaid(const StorePurchase& purchase) {
    const auto found = validators.find(purchase.productId);
    // Copied out before the entry is erased, so the validator lives on for the check. It may be
    // null, either because Purchase was given none or because the payment stems from an earlier
    // run; the listeners are then asked at once.
    const std::shared_ptr<IPurchaseValidator> validator = found == validators.end() ? nullptr : found->second;
    if (found != validators.end()) validators.erase(found);
    if (validator)
        ValidateAndOffer(shared_from_this(), purchase, validator).Forget("Purchase of " + purchase.productId);
    else OfferToAll(purchase);
}

static bool IsOffline() {
    const auto network = DravikServices::TryGet<IConnectivityService>();
    // Without a connectivity service the network counts as present, so the retries in Connect go
    // on.
    return network && network->CurrentState() != NetworkState::Connected;
}

// A store may also be out of reach for a while with the network there, as when its app is being renewed.
static Task<void> Connect(std::shared_ptr<Module> module) {
    constexpr double secondsToNextConnection = 60;
    // Compared with the counter after the pause, to see whether another attempt has begun since.
    const int number = ++module->connections;
    module->ChangeState(IAPInitializationState::InitializationInProgress);
    auto products = module->store->Connect();
    std::string problem;
    try {
        // Assigned only when the store answers; if the wait throws, the earlier list stays as it
        // was.
        module->products = co_await products;
    } catch (const std::exception& error) {
        problem = error.what();
    }
    if (problem.empty() && !module->products.empty()) {
        module->ChangeState(IAPInitializationState::Initialized);
        // Payments left from an earlier run, offered after the listeners have heard that the store
        // is open. Unconfirmed returns a copy, so confirming one inside the loop doesn't disturb
        // it.
        for (const StorePurchase& purchase : module->store->Unconfirmed()) module->OfferToAll(purchase);
        co_return;
    }
    if (!problem.empty())
        module->ChangeState(IAPInitializationState::InitializationFailed,
            MavrinInitializationFailureReason::StoreDisconnected, problem);
    else
        module->ChangeState(IAPInitializationState::InitializationFailed,
            MavrinInitializationFailureReason::NoProductsAvailable, "the store sells nothing");
    auto pause = Delay(secondsToNextConnection);
    co_await pause;
    // If attempt 1 fails and the network's return starts attempt 2 after 20 seconds, attempt 1
    // wakes at 60, finds the counter at 2 and stops, so there is one chain of retries. Offline the
    // chain ends here, and OnConnectivityChanged starts a new one.
    if (number == module->connections && !IsOffline()) Connect(module).Forget("Store");
}

// Acts only after a failure, so it neither doubles an attempt in progress nor reconnects an open
// store.
void Module::OnConnectivityChanged(NetworkState state) {
    if (state == NetworkState::Connected &&
        status.iapInitializationState == IAPInitializationState::InitializationFailed)
        ::Connect(shared_from_this()).Forget("Store");
}

void MavrinPurchasing::Initialize() {
    const std::shared_ptr<Module> module = TheModule();
    module->store = DravikServices::TryGet<IStore>();
    if (!module->store)
        return module->ChangeState(IAPInitializationState::Disabled,
            MavrinInitializationFailureReason::PurchasingUnavailable, "there is no store");
    // The handlers are in place before Connect, so that a payment the store tells of while
    // connecting isn't missed.
    module->store->onPaid.Add(module, &Module::OnPaid);
    module->store->onFailed.Add(module, &Module::Fail);
    module->store->onDeferred.Add(module, &Module::OnDeferred);
    if (auto connectivity = DravikServices::TryGet<IConnectivityService>())
        connectivity->onConnectivityChanged.Add(module, &Module::OnConnectivityChanged);
    Connect(module).Forget("Store");
}

const IAPStatus& MavrinPurchasing::Status() { return TheModule()->status; }

// One that comes after the store is ready is told so in the next turn.
void MavrinPurchasing::AddListener(Ref<IIAPListener> listener) {
    const std::shared_ptr<Module> module = TheModule();
    // Keeps a listener from standing in the list twice and hearing everything double; adding it
    // again moves it to the end.
    RemoveListener(listener);
    module->listeners.push_back(listener);
    // Nothing to tell yet: the first ChangeState will reach it through the list.
    if (module->status.iapInitializationState == IAPInitializationState::NotInitialized) return;
    MainThread::Post([module, listener] {
        // By the time this runs, the listener may be gone or removed again.
        if (!listener ||
            std::find(module->listeners.begin(), module->listeners.end(), listener) == module->listeners.end())
            return;
        module->TellState(*listener);
        auto* buyer = dynamic_cast<IPurchaseListener*>(listener.Get());
        // Connect offered the waiting payments when the store opened, perhaps before this listener
        // was there.
        if (buyer && module->status.iapInitializationState == IAPInitializationState::Initialized) SendPending(*buyer);
    });
}

void MavrinPurchasing::RemoveListener(Ref<IIAPListener> listener) { std::erase(TheModule()->listeners, listener); }

void MavrinPurchasing::Purchase(const Bundle& bundle, std::shared_ptr<IPurchaseValidator> validator) {
    const std::shared_ptr<Module> module = TheModule();
    // Posted, so that OnPurchaseFailure never comes inside the call to Purchase. The id is copied
    // because the bundle is only borrowed and may be gone by then.
    const auto refuse = [&](MavrinPurchaseFailureReason reason) {
        MainThread::Post(
            [module, reason, productId = bundle.productId] { module->Fail(productId, reason, EnumName(reason)); });
    };
    if (module->status.iapInitializationState != IAPInitializationState::Initialized)
        return refuse(MavrinPurchaseFailureReason::NotInitialized);
    if (!module->Find(bundle.productId)) return refuse(MavrinPurchaseFailureReason::ProductUnavailable);
    try {
        // While a payment waits to be granted, its record is kept: a new one would replace the
        // rewards already paid for. The store is still asked below and decides about the second
        // purchase.
        if (!module->IsPaidFor(bundle.productId)) OpenTransaction(bundle);
    } catch (const IOException& error) {  // what is paid now might be forgotten
        Log().Error("No purchase is begun: " + error.Message());
        return refuse(MavrinPurchaseFailureReason::PurchasingUnavailable);
    }
    // Must precede Buy, as a store may call onPaid from within it, and OnPaid looks for the
    // validator here.
    module->validators[bundle.productId] = std::move(validator);
    Report("iap_started", module->Describe(bundle.productId));
    module->store->Buy(bundle.productId);
}

bool MavrinPurchasing::IsPaidFor(const std::string& productId) { return TheModule()->IsPaidFor(productId); }

std::optional<bool> MavrinPurchasing::IsPutOff(const std::string& productId) {
    const std::shared_ptr<Module> module = TheModule();
    const auto putOff = module->store ? module->store->PutOff() : std::nullopt;
    if (!putOff) return std::nullopt;
    return std::ranges::count(*putOff, productId) > 0;
}

// Asks just this listener, and in the same call. A payment it declines stays with the store for
// the next time.
void MavrinPurchasing::SendPending(IPurchaseListener& listener) {
    const std::shared_ptr<Module> module = TheModule();
    if (!module->store) return;
    for (const StorePurchase& purchase : module->store->Unconfirmed()) module->Offer(purchase, listener);
}

static Task<void> RestoreAll(std::shared_ptr<Module> module, Callback<void(bool, const std::string&)> callback) {
    // Success means that the store answered, even with an empty list or with purchases that no
    // listener accepted.
    auto owned = module->store->Restore();
    std::string problem;
    try {
        const std::vector<StorePurchase> purchases = co_await owned;
        for (const StorePurchase& purchase : purchases) module->OfferToAll(purchase);
    } catch (const std::exception& error) {
        problem = error.what();
    }
    if (callback) callback(problem.empty(), problem);
}

void MavrinPurchasing::Restore(Callback<void(bool, const std::string&)> callback) {
    const std::shared_ptr<Module> module = TheModule();
    if (module->status.iapInitializationState == IAPInitializationState::Initialized)
        return RestoreAll(module, std::move(callback)).Forget("Restoring purchases");
    // Posted like the other answers, so the callback doesn't run before Restore returns.
    if (callback) MainThread::Post([callback] { callback(false, "The store is not ready."); });
}

bool MavrinPurchasing::HasOngoingSubscription() {
    // Takes both sides: the book says that the purchase was granted, the store that it still runs.
    // Until the products are loaded Find gives null and the answer is no; a product that is found
    // implies that the store is set.
    return std::ranges::any_of(ReadBook().purchased, [](const std::string& productId) {
        const StoreProduct* product = TheModule()->Find(productId);
        return product && product->type == PurchaseProductType::Subscription &&
               TheModule()->store->LastPurchase(product->id);  // the store forgets one that has ended
    });
}

std::vector<ProductReceivedInfo> MavrinPurchasing::Products() {
    std::vector<ProductReceivedInfo> all;
    for (const StoreProduct& product : TheModule()->products) all.push_back(TheModule()->Describe(product.id));
    return all;
}

// The store identifier makes no difference to the result; the same holds for
// GetLocalizedProductPriceInfo.
std::optional<ProductReceivedInfo> MavrinPurchasing::GetProductWithId(const std::string& productId, StoreIdentifier) {
    if (!TheModule()->Find(productId)) return std::nullopt;
    return TheModule()->Describe(productId);
}

std::optional<LocalizedPriceInfo> MavrinPurchasing::GetLocalizedProductPriceInfo(
    const std::string& productId, StoreIdentifier) {
    const StoreProduct* product = TheModule()->Find(productId);
    if (!product) return std::nullopt;
    return product->price;
}

// None means that the product isn't on sale. One that is on sale but wasn't bought gives a record
// with an empty receipt, so HasReceipt is false.
std::optional<StoreProductRecord> MavrinPurchasing::GetStoreProduct(const std::string& productId) {
    if (!TheModule()->Find(productId)) return std::nullopt;
    const auto last = TheModule()->store->LastPurchase(productId);
    return last ? StoreProductRecord{productId, last->receipt, last->transactionId}
                : StoreProductRecord{productId, "", ""};
}
