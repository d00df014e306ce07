#include "app/services/purchases/GlimraPurchaseValidator.h"
#include "app/services/purchases/StandInValidator.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Crypto.h"
#include "sdk/purchases/MavrinPurchasing.h"

RECORD_TABLE(ReceiptValidationSettings, FIELD(address));

using Validation = GlimraPurchaseValidation;

GlimraPurchaseValidator::GlimraPurchaseValidator() {
    if (const auto store = IAPSettings::Load()) {
        _subscriptionSharedKey = store->subscriptionSharedKey;
        _noAdsProductId = store->noAdsProductId;
    }
    const auto service = ReceiptValidationSettings::Load();
    if (!service || service->address.empty()) _transport = &StandInValidator::Ask;
    else
        _transport = [this](ProductReceivedInfo purchase, CancellationToken token) {
            return SendValidationRequestAsync(purchase, token);
        };
}

GlimraPurchaseValidator::GlimraPurchaseValidator(Transport transport) : _transport(std::move(transport)) {
    if (!_transport) throw ArgumentNullException("transport");
}

void GlimraPurchaseValidator::Dispose() {
    if (std::exchange(_disposed, true)) return;
    _terminal.clear();
    for (const auto& [identity, waiting] : std::exchange(_inflight, {}))
        waiting.completion.TrySetResult(Pending(waiting.transactionId));
    _disposeSource.Cancel();
}

// Each piece carries its length, so that no two purchases give the same text.
std::string GlimraPurchaseValidator::GetIdentity(const ProductReceivedInfo& purchase) {
    std::string text;
    for (const std::string* piece : {&purchase.productId, &purchase.transactionID, &purchase.token})
        text += Format("{0}:{1}|", LengthInUtf16(*piece), *piece);
    return Crypto::Hex(Crypto::Sha256(text));
}

int GlimraPurchaseValidator::GetRetryDelayMilliseconds(int retryCount) {
    return retryCount >= 1 && retryCount <= 3 ? retryCount * retryCount * 1000 : 10000;
}

bool GlimraPurchaseValidator::TryGetAccepted(const ProductReceivedInfo& purchase, Validation& validation) const {
    const auto known = _terminal.find(GetIdentity(purchase));
    const bool isAccepted = known != _terminal.end() && known->second.status == ValidationStatus::success;
    validation = isAccepted ? known->second : Pending(purchase.transactionID);
    return isAccepted;
}

Task<Validation> GlimraPurchaseValidator::ValidateStrictAsync(const ProductReceivedInfo& purchase) {
    if (_disposed) return Task<Validation>::FromResult(Pending(purchase.transactionID));
    const std::string identity = GetIdentity(purchase);
    if (const auto known = _terminal.find(identity); known != _terminal.end())
        return Task<Validation>::FromResult(known->second);
    const auto [entry, isNew] =
        _inflight.try_emplace(identity, InflightValidation{.transactionId = purchase.transactionID});
    const Task<Validation> answer = entry->second.completion.Task();
    if (isNew) CompleteValidationAsync(shared_from_this(), identity, purchase).Forget("Receipt validation");
    return answer;
}

static Task<ValidationResult> ConvertToSdkResultAsync(Task<Validation> asked) {
    const Validation answer = co_await asked;
    co_return ValidationResult{
        answer.status, answer.originalTransactionId, answer.validationFailureReason, answer.storeStatusCode};
}

Task<ValidationResult> GlimraPurchaseValidator::Validate(ProductReceivedInfo purchase) {
    return ConvertToSdkResultAsync(ValidateStrictAsync(purchase));
}

Task<void> GlimraPurchaseValidator::CompleteValidationAsync(
    Self self, std::string identity, ProductReceivedInfo purchase) {
    Validation answer = Pending(purchase.transactionID);
    auto asking = ValidateUntilTerminalAsync(purchase, self->_transport, self->_disposeSource.Token());
    try {
        answer = co_await asking;
    } catch (const OperationCanceledException&) {
    }
    const auto entry = self->_inflight.extract(identity);
    if (entry.empty()) co_return;  // disposed meanwhile
    if (IsTerminal(answer)) self->_terminal[identity] = answer;
    entry.mapped().completion.TrySetResult(answer);
}

Task<Validation> GlimraPurchaseValidator::ValidateUntilTerminalAsync(
    ProductReceivedInfo purchase, Transport transport, CancellationToken token) {
    if (IsBlank(purchase.transactionID) || IsBlank(purchase.token)) co_return Pending(purchase.transactionID);
    for (int retries = 1;; retries = std::min(retries + 1, 4)) {
        token.ThrowIfCancelled();
        try {
            auto exchange = transport(purchase, token);
            const Validation answer = co_await exchange;
            if (IsTerminal(answer)) co_return answer;
        } catch (const std::exception& error) {
            if (!token.IsCancelled())  // the message isn't logged: it may quote the request
                LogWarning("[GlimraPurchaseValidator] No answer about {0}: {1}", purchase.productId,
                    ReadableName(typeid(error)));
        }
        auto pause = Delay(GetRetryDelayMilliseconds(retries) / 1000.0, token);
        co_await pause;
    }
}
