#pragma once
#include "backend/standin/StandInBackend.h"

namespace Nakama {

// The stand-in server's gifts. It refuses to claim one that isn't pending, and forgets one that was acknowledged.
class StandInGifts final : public StandInService {
public:
    // For Refuse, Hold and Calls.
    static constexpr const char* pending = "Gifts/GetPendingGifts";
    static constexpr const char* claim = "Gifts/ClaimGifts";
    static constexpr const char* unacked = "Gifts/ListUnackedClaims";
    static constexpr const char* ack = "Gifts/AckGrant";

    struct SentGift {
        std::string id;                         // "gift-1", "gift-2"…
        std::map<std::string, int> items;
        std::string message, bundleSku;         // with a bundle it is the web store's
        int sentAtUnix = 0, claimedAtUnix = 0;  // 0: pending
    };

    explicit StandInGifts(StandInBackend& backend);
    JsonValue Save() const override;
    void Load(const JsonValue& json) override;
    void OnAccountDeleted(const std::string& userId) override { state.inboxes.erase(userId); }

    SentGift& Send(const std::string& userId, std::map<std::string, int> items, std::string message = "");

    struct State {
        std::map<std::string, std::vector<SentGift>> inboxes;  // by user
        std::map<std::string, std::string> rewardItems;        // descriptions by identifier
        int sent = 0;
    } state;
    bool hasReceipts = true;                    // else both of their calls are Unimplemented

private:
    void AddInbox();
    void AddCatalogue();
    void NeedReceipts() const;

    StandInBackend& backend;
};

}
