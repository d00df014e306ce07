#pragma once
#include <cstdint>
#include <string>

// The texts of the endless offer in the player's language. Each key is its English text.
struct EndlessOfferLocalization {
    static constexpr const char* TableName = "Offer";
    static constexpr const char* ClaimOffersKey = "Claim offers to unlock free rewards!";
    static constexpr const char* FreeKey = "Free";
    static constexpr const char* AllClaimedKey = "All offers claimed!";
    static constexpr const char* SyncingKey = "Syncing…";
    static constexpr const char* SyncingOfferTimeKey = "Syncing offer time…";
    static constexpr const char* UnavailableKey = "Endless offers are unavailable.";
    static constexpr const char* StoreUnavailableKey = "Store is unavailable.";
    static constexpr const char* ClaimFailedKey = "Reward could not be claimed. Try again.";
    static constexpr const char* PriceUnavailableKey = "Price is unavailable.";
    static constexpr const char* PurchaseCouldNotStartKey = "Purchase could not be started.";
    static constexpr const char* DayUnitKey = "d (Day)";
    static constexpr const char* HourUnitKey = "h (Hour)";
    static constexpr const char* MinuteUnitKey = "m (Minute)";
    static constexpr const char* SecondUnitKey = "s (Second)";

    static std::string Get(std::string_view key, std::string_view fallback = "");  // without a fallback: the key
    static std::string FormatRemainingSeconds(int64_t seconds);  // "3d 4h"; "--" when nothing remains
    static std::string FormatInfiniteLifeMinutes(int minutes);  // "30m"; empty for none
};
