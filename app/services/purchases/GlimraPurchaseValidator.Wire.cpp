// What goes to the receipt validation service, and what its answers mean.
#include "app/services/purchases/GlimraPurchaseValidator.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/platform/Device.h"
#include "engine/platform/Http.h"
#include "sdk/Blackboard.h"
#include "sdk/PlatformUtils.h"
#include "sdk/purchases/MavrinPurchasing.h"
#include <climits>

using Dravik::IAP::Bundle;
using Validation = GlimraPurchaseValidation;

#ifdef DEVELOPMENT
static constexpr int DefaultServer = 1;
#else
static constexpr int DefaultServer = 0;
#endif

// ---- the request

// Receipts leave the device encrypted only.
static bool IsSafeAddress(std::string_view address) {
    constexpr std::string_view thisDevice = "http://127.0.0.1:";
    int port = 0;
    return address.starts_with("https://") ||
           (address.starts_with(thisDevice) && TryParseInt(address.substr(thisDevice.size()), port));
}

std::string GlimraPurchaseValidator::GetValidationUrl() {
    static constexpr const char* suffixes[] = {"", "-staging", "-dev"};
    const int server = Blackboard::Get<int>(AnalyticsServerKey, DefaultServer);
    const auto settings = ReceiptValidationSettings::Load();
    if (server < 0 || server > 2 || !settings || !IsSafeAddress(settings->address)) return "";
    return Replace(settings->address, "{0}", suffixes[server]) + "/purchase/verify/v2";
}

static JsonValue TextOrNull(const std::string& text) { return text.empty() ? JsonValue() : JsonValue(text); }
static JsonValue Published(const char* key) { return TextOrNull(Blackboard::Get<std::string>(key, "")); }
static JsonValue ShortNumber(float number) { return JsonValue::Parse(NumberText(number)); }  // 1.99, not 1.9900000095

static const char* GetAdjustEventName(const ProductReceivedInfo& purchase, const std::string& noAdsProductId) {
    if (purchase.productId == noAdsProductId) return "purchase_noads";
    switch (purchase.productType) {
        case PurchaseProductType::Consumable: return "purchase_consumable";
        case PurchaseProductType::NonConsumable: return "purchase_nonconsumable";
        case PurchaseProductType::Subscription: return "purchase_subscription";
        default: return "product_unknown";
    }
}

static JsonValue GetRewardsJson(const Bundle* bundle) {
    if (!bundle || bundle->rewards.empty()) return nullptr;
    JsonValue list = JsonValue::List();
    for (const Dravik::IAP::Reward& reward : bundle->rewards) {
        JsonValue row = JsonValue::Object({{"id", reward.id}, {"quantity", reward.quantity}});
        if (!reward.additionalData.empty()) row.Set("additionalData", reward.additionalData);
        list.Add(row);
    }
    return list.ToText();
}

static float GetNormalizedDiscount(const Bundle* bundle) {
    return !bundle ? -1 : bundle->discount > 1 ? bundle->discount / 100 : bundle->discount;  // above 1: per cent
}

static JsonValue ReceiptPurchase(
    const ProductReceivedInfo& purchase, const Bundle* bundle, const std::string& sharedKey) {
    return JsonValue::Object({{"transactionId", purchase.transactionID},
        {"transactionUuid", TransactionUtility::GetId(purchase.productId)}, {"type", EnumName(purchase.productType)},
        {"token", purchase.token}, {"productId", purchase.productId}, {"price", purchase.localizedPriceInfo.price},
        {"priceId", nullptr}, {"currency", purchase.localizedPriceInfo.isoCurrencyCode}, {"productType", nullptr},
        {"productName", bundle && !bundle->name.empty() ? bundle->name : purchase.productName},
        {"sharedSecretId", TextOrNull(sharedKey)}, {"isRestored", purchase.isRestorationPurchase},
        {"storeProductName", purchase.productName}});
}

static JsonValue PurchaseInfo(const ProductReceivedInfo& purchase, const Bundle* bundle) {
    return JsonValue::Object(
        {{"rewards", GetRewardsJson(bundle)}, {"productFamily", TextOrNull(purchase.productFamily)},
            {"usdPrice", ShortNumber(purchase.usdPrice)}, {"placement", TextOrNull(bundle ? bundle->placement : "")},
            {"discount", ShortNumber(GetNormalizedDiscount(bundle))},
            {"purchaseCount", UserPurchasedProducts::PurchaseCount()}});
}

static JsonValue AdjustInfo(const ProductReceivedInfo& purchase, const std::string& noAdsProductId) {
    return JsonValue::Object({{"adid", Published("adid")}, {"appToken", Published("appToken")},
        {"eventName", GetAdjustEventName(purchase, noAdsProductId)}});
}

static JsonValue KelInfo() {
    return JsonValue::Object({{"segment_uuid", Published("segmentIds")}, {"ab_test_uuid", Published("abTestIds")},
        {"cohort_uuid", Published("cohortIds")}, {"version_uuid", Published("versionId")},
        {"session_id", Published("sessionId")}, {"session_length", Blackboard::Get("sessionLength", 0)},
        {"session_count", Blackboard::Get("sessionCount", 0)}});
}

JsonValue GlimraPurchaseValidator::BuildVerificationData(const ProductReceivedInfo& purchase) const {
    const std::optional<Transaction> transaction = TransactionUtility::Get(purchase.productId);
    const Bundle* bundle = transaction ? &transaction->bundle : nullptr;
    return JsonValue::Object({{"bundleId", PlatformUtils::BundleId()}, {"appVersion", PlatformUtils::Version()},
        {"platform", PlatformUtils::Platform() == RuntimePlatform::Android ? "android" : "ios"},
        {"userId", Published("userId")}, {"advertisingId", Published("idfa")}, {"idfv", Published("idfv")},
        {"dvkVersion", Published("dvkVersion")}, {"limitAdTracking", Blackboard::Get("hasLimitedAdTracking", false)},
        {"locale", Published("deviceLocale")}, {"connectivity", Published("deviceConnectivity")},
        {"device", Device::Model()}, {"osVersion", Device::System()},
        {"contextProperties", bundle ? bundle->customAnalyticsProperties : JsonValue()},
        {"receipt", ReceiptPurchase(purchase, bundle, _subscriptionSharedKey)},
        {"purchaseInfo", PurchaseInfo(purchase, bundle)}, {"adjustInfo", AdjustInfo(purchase, _noAdsProductId)},
        {"kelInfo", KelInfo()}, {"adsConsentGiven", Blackboard::Get("adsConsentGiven", false)},
        {"analyticsConsentGiven", Blackboard::Get("analyticsConsentGiven", false)}});
}

static Task<Validation> ReadAnswer(Task<HttpResponse> sent, std::string transactionId) {
    const HttpResponse response = co_await sent;
    co_return GlimraPurchaseValidator::ParseValidationResponse(
        response.error.empty(), response.status, response.body, transactionId);
}

Task<Validation> GlimraPurchaseValidator::SendValidationRequestAsync(
    const ProductReceivedInfo& purchase, CancellationToken token) const {
    const std::string address = GetValidationUrl();
    if (address.empty()) {
        LogError("[GlimraPurchaseValidator] The validation service has no HTTPS address for this environment.");
        return Task<Validation>::FromResult(Pending(purchase.transactionID));
    }
    const HttpRequest request{.method = "POST",
        .address = address,
        .body = BuildVerificationData(purchase).ToText(),
        .headers = {{"Content-Type", "application/json"}},
        .timeout = RequestTimeoutSeconds};
    return ReadAnswer(Http::Send(request, token), purchase.transactionID);
}

// ---- the answer

static bool IsIntegerWithin(const JsonValue& value, int least, int most) {
    const int64_t number = value.AsInt64(INT64_MIN);
    return value.GetKind() == JsonValue::Kind::Integer && number >= least && number <= most;
}

static bool TryParseStatus(const JsonValue& value, ValidationStatus& status) {
    for (ValidationStatus known : {ValidationStatus::success, ValidationStatus::failure, ValidationStatus::pending})
        if (IsIntegerWithin(value, int(known), int(known)) || EqualsIgnoringCase(value.AsText(), EnumName(known))) {
            status = known;
            return true;
        }
    return false;
}

// False when anything is not as agreed.
static bool TryReadData(const JsonValue& data, Validation& answer) {
    const JsonValue &id = data["transactionId"], &reason = data["statusReason"];
    const JsonValue *restored = data.Find("restored"), *code = data.Find("storeStatusCode");
    if (!TryParseStatus(data["status"], answer.status)) return false;
    if (!(id.IsText() || id.IsNull()) || !(reason.IsText() || reason.IsNull())) return false;
    if (answer.status == ValidationStatus::success && IsBlank(id.AsText())) return false;
    if (restored && restored->GetKind() != JsonValue::Kind::Bool) return false;
    if (code && !IsIntegerWithin(*code, INT_MIN, INT_MAX)) return false;

    if (!IsBlank(id.AsText())) answer.originalTransactionId = id.AsText();
    if (restored) answer.isRestorationPurchase = restored->AsBool();
    if (code) answer.storeStatusCode = code->AsInt();
    answer.validationFailureReason = reason.AsText();
    return true;
}

Validation GlimraPurchaseValidator::ParseValidationResponse(
    bool transportSucceeded, int responseCode, const std::string& body, const std::string& transactionId) {
    if (!transportSucceeded) return Pending(transactionId);
    try {
        Validation answer = Pending(transactionId);
        if (responseCode >= 200 && responseCode <= 299 && TryReadData(JsonValue::Parse(body)["data"], answer))
            return answer;
    } catch (const FormatException&) {
    }
    LogError("[GlimraPurchaseValidator] The service's answer (HTTP {0}) can't be used; the purchase stays pending.",
        responseCode);
    return Pending(transactionId);
}
