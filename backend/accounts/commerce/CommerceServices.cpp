/*
 * Turns a request from the game into at most one client call, and the outcome into a Result. A
 * service method builds a local Operation, gives it the checks in the order in which they count,
 * and hands Run a lambda that makes the client call. Run copies the operation into the coroutine
 * Await, which either returns the recorded refusal or makes the call and turns an exception into
 * an error code. The lambdas refer to the method's own locals, so the call has to be made before
 * Await first suspends. Purchases and inventory share this path and differ in client and error
 * enum.
 */
#include "backend/accounts/commerce/CommerceServices.h"

#include "backend/accounts/AccountCalls.h"
#include "backend/identity/IdentityService.h"
#include <algorithm>

namespace Nakama::Commerce {

namespace {
// One operation of either service: its checks in their order, of which the first that fails counts, then its call.
template <class Code, class Client> class Operation {
public:
    Operation(std::shared_ptr<Client> client, LogCategory& log, const char* failureLine, CancellationToken token)
        : client(std::move(client)), log(&log), failureLine(failureLine), token(std::move(token)) {}

    // Only the first failure is kept, but later checks still run, so none may rely on an earlier
    // one having held. With both an empty purchase token and an empty product id,
    // ValidatePlayStoreReceipt reports the token.
    void Require(bool holds, std::string message, Code code = Code::InvalidParameter) {
        if (!holds && !refusal) refusal.emplace(code, std::move(message));
    }
    // After a refusal the identity service is not asked at all, and the empty id changes nothing
    // because the earlier refusal stands. An empty return therefore means that Run will not make
    // the call.
    std::string RequireInstallationId(IIdentityService& identity) {
        const std::string id = refusal ? "" : identity.GetInstallationId();
        Require(!id.empty(), "Installation ID is not available. The Identity service may not be initialized.",
            Code::NotReady);
        return id;
    }

    // The call is made at once, or not at all; an operation without a value has none in its result.
    template <class... Value, class Call> Task<Result<Value..., Code>> Run(Call call) const {
        // Hands over a copy of the whole operation, since the original is a local of the service
        // method and is gone before a waiting task ends.
        return Await<Result<Value..., Code>>(*this, call);
    }

private:
    // Static and by value, because parameters are copied into the coroutine frame, whereas a
    // member coroutine would keep only a pointer to the caller's local. The lambda is copied too,
    // but what it captured stays a reference: put no co_await before call().
    template <class Outcome, class Call> static Task<Outcome> Await(Operation self, Call call) {
        if (self.refusal) co_return *self.refusal;
        try {
            // Thrown rather than returned, so that ToError decides the code and a cancelled token
            // still counts first. It comes after the refusal, so a bad argument is reported even
            // when the client isn't ready.
            if (!self.client->IsReady())
                throw InvalidOperationException(
                    ShortName(typeid(Client)) +
                    " is not initialized. Call NakamaPackage.InitializeServerAsync() first.");
            auto answer = call();
            co_await answer;
            // With no Value the outcome is Result<Code>, which has nothing to carry. The other
            // branch is then discarded at compile time, so a task without a value never has to
            // supply one.
            if constexpr (std::is_same_v<Outcome, Result<Code>>) co_return Outcome::Success();
            else co_return Outcome::Success(answer.Result());
        } catch (...) {
            co_return self.ToError(std::current_exception());
        }
    }
    // The order decides the code. An ArgumentException thrown once the token is cancelled gives
    // Canceled; with a live token and a ready client it gives InvalidParameter. Cancellation and a
    // client that isn't ready return before the log line, so they leave no warning.
    Error<Code> ToError(const std::exception_ptr& error) const {
        if (token.IsCancelled()) return {Code::Canceled, error};
        if (!client->IsReady()) return {Code::NotReady, error};
        log->Warn(failureLine);
        return {ErrorAs<ArgumentException>(error) ? Code::InvalidParameter : Code::RequestFailed, error};
    }

    // Shared, so a call under way keeps its client alive even if the service is destroyed
    // meanwhile.
    std::shared_ptr<Client> client;
    LogCategory* log;
    // Not copied, so the text must outlive the task; the services pass string literals.
    const char* failureLine;
    CancellationToken token;
    // Empty as long as every check so far has held; once set it is never replaced.
    std::optional<Error<Code>> refusal;
};

using IapOperation = Operation<IapError, IIapClient>;
using InventoryOperation = Operation<InventoryError, IInventoryClient>;
}

// ---- Purchases

static void RequirePurchase(
    IapOperation& operation, const InAppPurchaseData& purchase, const CheckoutSessionData& eventData) {
    // Only the presence of an intent is tested. One whose item lists are all empty passes.
    operation.Require(purchase.intent.has_value(), "Purchase data or intent cannot be null");
    operation.Require(!eventData.purchaseTraceId.empty(),
        "Checkout session event data cannot be null and must contain a valid purchase trace ID");
}

// An enum can hold a value outside its names: 2, cast to the platform type, is refused here. Code
// that runs after this check can take whatever isn't Ios for Android.
static void RequirePlatform(IapOperation& operation, InAppPurchasePlatform platform) {
    operation.Require(platform == InAppPurchasePlatform::Ios || platform == InAppPurchasePlatform::Android,
        Format("Unsupported platform: {0}", platform), IapError::UnsupportedPlatform);
}

// Owns the task by value, so it lives in this coroutine's frame while being awaited. A success
// holding "" becomes RequestFailed; errors and other ids pass through unchanged.
static IapTask<std::string> RefusingEmptyId(IapTask<std::string> checkout) {
    const Result<std::string, IapError>& result = co_await checkout;
    if (result.IsSuccess() && result.Value().empty())
        co_return Error(IapError::RequestFailed, "Empty checkout session id from server");
    co_return result;
}

IapService::IapService(std::shared_ptr<IIapClient> newClient, std::shared_ptr<IIdentityService> identity)
    : client(std::move(newClient)), identityService(std::move(identity)) {
    // Tests the member, because the parameter has already been moved from and would be null here.
    // The different parameter name keeps the two apart.
    if (!client) throw ArgumentNullException("client");
    if (!identityService) throw ArgumentNullException("identityService");
}

IapTask<std::string> IapService::CreateCheckoutSession(InAppPurchaseData purchase, CheckoutSessionData eventData,
    InAppPurchasePlatform platform, CancellationToken token) {
    IapOperation operation(client, NakamaLogger::Iap(), "Error creating checkout session", token);
    RequirePurchase(operation, purchase, eventData);
    // Asked before the platform is checked, so if both fail the result is NotReady.
    // CreateStripeCheckoutSession has the opposite order and gives UnsupportedPlatform.
    const std::string installationId = operation.RequireInstallationId(*identityService);
    RequirePlatform(operation, platform);
    // The wrapper sees refusals and failed calls as well, and leaves them as they are. The choice
    // of store is made inside the lambda, so it happens only after the platform has passed.
    return RefusingEmptyId(operation.Run<std::string>([&] {
        return platform == InAppPurchasePlatform::Ios
                   ? client->CreateAppStoreCheckoutSession(installationId, purchase, eventData, token)
                   : client->CreatePlayStoreCheckoutSession(installationId, purchase, eventData, token);
    }));
}

IapTask<StripeCheckoutSessionResponse> IapService::CreateStripeCheckoutSession(StripePurchaseData purchase,
    CheckoutSessionData eventData, InAppPurchasePlatform platform, CancellationToken token) {
    IapOperation operation(client, NakamaLogger::Iap(), "Error creating stripe checkout session", token);
    RequirePurchase(operation, purchase, eventData);
    RequirePlatform(operation, platform);
    const std::string installationId = operation.RequireInstallationId(*identityService);
    return operation.Run<StripeCheckoutSessionResponse>(
        [&] { return client->CreateStripeCheckoutSession(installationId, purchase, eventData, platform, token); });
}

IapTask<ValidationResponseData> IapService::ValidateAppStoreReceipt(
    std::string jwsTransaction, CancellationToken token) {
    IapOperation operation(client, NakamaLogger::Iap(), "Error validating app store receipt", token);
    // Only emptiness is tested here; the content of the token goes to the client as it came.
    operation.Require(!jwsTransaction.empty(), "JWS Token cannot be null or empty");
    const std::string installationId = operation.RequireInstallationId(*identityService);
    return operation.Run<ValidationResponseData>(
        [&] { return client->ValidateAppStoreReceipt(jwsTransaction, installationId, token); });
}

IapTask<ValidationResponseData> IapService::ValidatePlayStoreReceipt(
    std::string purchaseToken, std::string storeProductId, PurchaseKind kind, CancellationToken token) {
    IapOperation operation(client, NakamaLogger::Iap(), "Error validating play store receipt", token);
    operation.Require(!purchaseToken.empty(), "Purchase token cannot be null or empty");
    operation.Require(!storeProductId.empty(), "Store product ID cannot be null or empty");
    const std::string installationId = operation.RequireInstallationId(*identityService);
    return operation.Run<ValidationResponseData>(
        [&] { return client->ValidatePlayStoreReceipt(purchaseToken, storeProductId, installationId, kind, token); });
}

IapTask<ValidationResponseData> IapService::ValidateStripeReceipt(
    std::string checkoutSessionId, CancellationToken token) {
    IapOperation operation(client, NakamaLogger::Iap(), "Error validating stripe receipt", token);
    operation.Require(!checkoutSessionId.empty(), "Checkout session ID cannot be null or empty");
    const std::string installationId = operation.RequireInstallationId(*identityService);
    return operation.Run<ValidationResponseData>(
        [&] { return client->ValidateStripeReceipt(checkoutSessionId, installationId, token); });
}

IapTask<std::vector<StripeProductInfo>> IapService::GetStripeProducts(
    InAppPurchasePlatform platform, CancellationToken token) {
    IapOperation operation(client, NakamaLogger::Iap(), "Error getting stripe products", token);
    // The sole check: no installation id is needed, so products can be asked for while the
    // identity service has none.
    RequirePlatform(operation, platform);
    return operation.Run<std::vector<StripeProductInfo>>([&] { return client->GetStripeProducts(platform, token); });
}

IapTask<ValidationResponseData> IapService::ValidateReceiptDebug(
    std::string checkoutSessionId, SimulatedValidationStatus status, CancellationToken token) {
    IapOperation operation(client, NakamaLogger::Iap(), "Error validating debug receipt", token);
    operation.Require(!checkoutSessionId.empty(), "Checkout session ID cannot be null or empty");
    // The status is handed on unchecked, Unspecified included, and no installation id goes with
    // it.
    return operation.Run<ValidationResponseData>(
        [&] { return client->ValidateReceiptDebug(checkoutSessionId, status, token); });
}

// ---- The inventory

static void RequireIds(InventoryOperation& operation, const std::vector<std::string>& ids, const std::string& name) {
    operation.Require(!ids.empty(), name + " cannot be null or empty");
    // One empty entry refuses the whole list: {"a", ""} counts 1 and nothing is sent. Duplicates
    // pass. An empty list counts 0 and passes here, but the check above has already refused it.
    operation.Require(std::ranges::count(ids, "") == 0, name + " cannot contain a null or empty entry");
}

InventoryService::InventoryService(
    std::shared_ptr<IInventoryClient> newClient, std::shared_ptr<IIdentityService> identity)
    : client(std::move(newClient)), identityService(std::move(identity)) {
    if (!client) throw ArgumentNullException("client");
    if (!identityService) throw ArgumentNullException("identityService");
}

InventoryTask<std::vector<ItemType>> InventoryService::GetItemTypes(CancellationToken token) {
    // Can be const because no check is recorded; what can still go wrong is found in Await.
    const InventoryOperation operation(client, NakamaLogger::Inventory(), "Error getting item types", token);
    return operation.Run<std::vector<ItemType>>([&] { return client->GetItemTypes(token); });
}

InventoryTask<SyncResponse> InventoryService::SyncInventoryAsync(CancellationToken token) {
    InventoryOperation operation(client, NakamaLogger::Inventory(), "Error synchronizing inventory", token);
    const std::string installationId = operation.RequireInstallationId(*identityService);
    return operation.Run<SyncResponse>([&] { return client->Sync(installationId, token); });
}

InventoryTask<> InventoryService::AcknowledgePendingDeliveryAsync(
    std::vector<std::string> ackIds, CancellationToken token) {
    InventoryOperation operation(client, NakamaLogger::Inventory(), "Error acknowledging pending delivery", token);
    RequireIds(operation, ackIds, "Ack IDs");
    // Without a type argument Run yields Result<InventoryError>. All the ids travel in one call,
    // so there is one outcome for the whole list.
    return operation.Run([&] { return client->AcknowledgeDelivery(ackIds, token); });
}

InventoryTask<> InventoryService::AddItemsDebug(
    std::optional<Owned> ownedItems, std::vector<PendingDeliveryBundle> deliveries, CancellationToken token) {
    InventoryOperation operation(client, NakamaLogger::Inventory(), "Error adding debug inventory items", token);
    // Tests whether the optional is set, not whether it holds items: an empty Owned passes without
    // deliveries, while no value and no deliveries is refused.
    operation.Require(ownedItems || !deliveries.empty(), "You should have at least 1 owned item or pending delivery");
    const std::string installationId = operation.RequireInstallationId(*identityService);
    // A missing Owned is sent as an empty one, which is how a request with deliveries only gets
    // through.
    return operation.Run(
        [&] { return client->AddItemsDebug(installationId, ownedItems.value_or(Owned()), deliveries, token); });
}

InventoryTask<> InventoryService::AddItemTypeDebug(std::vector<ItemType> itemTypes, CancellationToken token) {
    InventoryOperation operation(client, NakamaLogger::Inventory(), "Error adding debug item types", token);
    operation.Require(!itemTypes.empty(), "Item types cannot be null or empty");
    return operation.Run([&] { return client->AddItemTypeDebug(itemTypes, token); });
}

InventoryTask<> InventoryService::DeleteItemTypeDebug(std::vector<std::string> itemTypeIds, CancellationToken token) {
    InventoryOperation operation(client, NakamaLogger::Inventory(), "Error deleting debug item types", token);
    RequireIds(operation, itemTypeIds, "Item type IDs");
    return operation.Run([&] { return client->DeleteItemTypeDebug(itemTypeIds, token); });
}

InventoryTask<> InventoryService::UnlockPendingDeliveriesDebug(std::string targetUserId, CancellationToken token) {
    InventoryOperation operation(client, NakamaLogger::Inventory(), "Error unlocking pending deliveries", token);
    // The user is named by the caller, so the installation id is neither asked for nor sent.
    operation.Require(!targetUserId.empty(), "Target user ID cannot be null or empty");
    return operation.Run([&] { return client->UnlockPendingDeliveriesDebug(targetUserId, token); });
}

}
