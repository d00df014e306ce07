#pragma once
#include "engine/base/DateTime.h"

// What testers see of the last purchase: was it sent, did the store answer, and is that answer surely its own?
// IAPManager writes it; it lasts for the run.
class PurchaseQaStatus {
public:
    std::string LastRequestedProductId() const { return OrDash(_qaLastRequestedProductId); }
    std::string LastCallbackProductId() const { return OrDash(_qaLastCallbackProductId); }
    std::string LastCallbackUtc() const;
    std::string InFlightStatus() const;

    void BeginRequest(const std::string& productId);
    void Refuse(const std::string& status);
    int Send(const std::string& productId);  // gives the request's number
    void TimeOut(const std::string& productId, int requestNumber);
    void ReceiveCallback(const std::string& productId, bool isRestoration);
    void SetResult(const std::string& result);

    std::string _qaLastRequestedProductId, _qaLastRequestStatus = "Not tested";
    std::string _qaInFlightProductId;
    int _qaInFlightRequestNumber = 0, _qaNextRequestNumber = 0;
    std::string _qaLastCallbackProductId, _qaLastCallbackResult = "No store callback received";
    std::string _qaLastCallbackCorrelation = "NOT VERIFIED - no callback";
    std::optional<DateTime> _qaLastCallbackTimestampUtc;

private:
    static std::string OrDash(const std::string& text) { return text.empty() ? "-" : text; }
    const char* Correlate(const std::string& productId, bool isRestoration) const;
    void EndFlight();
};
