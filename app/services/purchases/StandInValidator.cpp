#include "app/services/purchases/StandInValidator.h"
#include "sdk/DravikServices.h"
#include "sdk/standin/StandInStore.h"

StandInValidator& StandInValidator::Get() {
    static PerRun<StandInValidator> instance;
    return *instance;
}

static std::string BodyOf(StandInValidator::Answer answer, bool isGenuine, const ProductReceivedInfo& purchase) {
    using enum StandInValidator::Answer;
    if (answer == Garbled) return "<html>";
    // Check turns into success only for a purchase that the store has sold. With Check and an
    // unknown transaction the answer is a failure, just as with Refuse.
    const char* status = answer == Pending ? "pending" : answer == Check && isGenuine ? "success" : "failure";
    const JsonValue data = JsonValue::Object(
        {{"status", status}, {"transactionId", purchase.transactionID}, {"restored", purchase.isRestorationPurchase}});
    return JsonValue::Object({{"data", data}}).ToText();
}

Task<GlimraPurchaseValidation> StandInValidator::Ask(ProductReceivedInfo purchase, CancellationToken token) {
    Get().requests++;
    auto moment = Delay(Get().answerSeconds, token);
    co_await moment;
    const auto store = std::dynamic_pointer_cast<StandInStore>(DravikServices::TryGet<IStore>());
    const bool isGenuine = store && store->HasSold(purchase.productId, purchase.transactionID, purchase.token);
    co_return GlimraPurchaseValidator::ParseValidationResponse(
        store && store->isReachable, 200, BodyOf(Get().answer, isGenuine, purchase), purchase.transactionID);
}
