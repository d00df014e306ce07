/*
 * Keeps texts that tell how far the last purchase request came and how well a store callback fits
 * it. A request goes through BeginRequest, then Refuse or Send, and after Send it ends with a
 * matching callback or with TimeOut. The product and number in flight are the shared state:
 * callbacks are compared with the product, timeouts with both.
 */
#include "app/services/purchases/PurchaseQaStatus.h"
#include "engine/base/Format.h"

static constexpr const char* Waiting = "NOT VERIFIED - waiting for callback";

std::string PurchaseQaStatus::LastCallbackUtc() const {
    return _qaLastCallbackTimestampUtc ? _qaLastCallbackTimestampUtc->ToText("yyyy-MM-dd HH:mm:ss 'UTC'") : "-";
}

std::string PurchaseQaStatus::InFlightStatus() const {
    if (_qaInFlightProductId.empty()) return "No tracked request in flight";
    return Format("Request #{0}: {1}", _qaInFlightRequestNumber, _qaInFlightProductId);
}

void PurchaseQaStatus::EndFlight() {
    // An empty product means that nothing is in flight. The number 0 can't belong to a request, as
    // Send counts from 1.
    _qaInFlightProductId.clear();
    _qaInFlightRequestNumber = 0;
}

void PurchaseQaStatus::BeginRequest(const std::string& productId) {
    _qaLastRequestedProductId = productId;
    _qaLastRequestStatus = "BuyProduct called; validating before store request";
    // What the previous purchase left is cleared, so that its callback can't be taken for an
    // answer to this one.
    _qaLastCallbackProductId.clear();
    _qaLastCallbackResult = "No store callback received for this request";
    _qaLastCallbackCorrelation = Waiting;
    _qaLastCallbackTimestampUtc.reset();
    EndFlight();
}

void PurchaseQaStatus::Refuse(const std::string& status) {
    _qaLastRequestStatus = status;
    _qaLastCallbackCorrelation = "NOT VERIFIED - store request was not sent";
    EndFlight();
}

int PurchaseQaStatus::Send(const std::string& productId) {
    _qaInFlightProductId = productId;
    _qaLastRequestStatus = "SDK purchase call starting; store acceptance is unverified";
    _qaLastCallbackCorrelation = Waiting;
    return _qaInFlightRequestNumber = ++_qaNextRequestNumber;
}

void PurchaseQaStatus::TimeOut(const std::string& productId, int requestNumber) {
    // The number tells apart two requests for one product: if request 1 runs out after request 2
    // was sent, 1 differs from 2 and the newer one stays in flight.
    if (requestNumber != _qaInFlightRequestNumber || productId != _qaInFlightProductId) return;
    _qaLastRequestStatus = "Timed out - store result is unverified";
    _qaLastCallbackResult = "NOT VERIFIED - no callback before purchase timeout";
    _qaLastCallbackCorrelation = "NOT VERIFIED - timed out; a later callback will be uncorrelated";
    EndFlight();
}

const char* PurchaseQaStatus::Correlate(const std::string& productId, bool isRestoration) const {
    // The order matters: a missing product is reported before it is compared, and a restoration
    // only once the product has matched. ReceiveCallback looks at how these texts begin, so a
    // change of wording here must be made there too.
    if (productId.empty()) return "UNRELATED / NOT VERIFIED - callback SKU is missing";
    if (_qaInFlightProductId.empty()) return "UNRELATED - no tracked store request is in flight";
    if (productId != _qaInFlightProductId) return "UNRELATED - callback SKU differs from in-flight SKU";
    if (isRestoration)
        return "NOT VERIFIED - restoration callback has the same SKU; it does not prove this request completed";
    return "SKU MATCH ONLY - SDK callback has no request ID; same-SKU replay cannot be excluded";
}

void PurchaseQaStatus::ReceiveCallback(const std::string& productId, bool isRestoration) {
    _qaLastCallbackProductId = productId;
    _qaLastCallbackCorrelation = Correlate(productId, isRestoration);
    _qaLastCallbackResult = "Store callback received";
    _qaLastCallbackTimestampUtc = DateTime::UtcNow();
    // Unrelated callbacks and restorations leave the request in flight, so its own callback can
    // still match or its timeout still apply. After a match a second callback finds nothing in
    // flight and counts as unrelated.
    if (!_qaLastCallbackCorrelation.starts_with("SKU MATCH ONLY")) return;
    _qaLastRequestStatus = "Callback received for matching SKU; transaction correlation is not guaranteed";
    EndFlight();
}

void PurchaseQaStatus::SetResult(const std::string& result) {
    // Correlate gives no text that begins so. The mark has to be written to the public field after
    // ReceiveCallback and before this call, and it then outweighs the given result.
    const bool isReplay = _qaLastCallbackCorrelation.starts_with("REPLAYED");
    _qaLastCallbackResult = isReplay ? "Complete callback - previously fulfilled transaction" : result;
}
