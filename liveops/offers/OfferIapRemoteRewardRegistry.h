#pragma once
#include <string>
#include <vector>

struct OfferIapRemoteRewardRow {
    std::string productId;
    int coinAmount = 0;
    // Boosters, by place in the booster bar.
    int extraSlotAmount = 0, moveBlockedBucketAmount = 0, fillABucketAmount = 0;
    int lifeMinute = 0;                         // of endless lives
    bool grantsNoAds = false;
    int badgePercentMore = 0;                   // 0: none
};

// What the products of the offers bring, from a remote table.
class OfferIapRemoteRewardRegistry {
public:
    static constexpr const char* DefaultResourceName = "OfferIapRemoteRewardsDefault";
    static constexpr const char* SourceRuntimeResourcesFallback =
        "IAPManager runtime fallback: Resources/OfferIapRemoteRewardsDefault (önceki yükleme registry’yi doldurmadı)";

    static void ApplyFromJson(const std::string& json);     // replaces the table; a text without offers empties it
    static void Clear();
    static bool IsLoaded();                     // there is at least one row
    static const OfferIapRemoteRewardRow* TryGet(const std::string& productId);
    static std::string LoadDefaultJsonFromResources();      // the built-in table; empty when there is none

    static void SetLastLoadSourceDescription(const std::string& source);        // for testers
    static const std::string& LastLoadSourceDescription();
    static void SetSourceAsRuntimeResourcesFallback() { SetLastLoadSourceDescription(SourceRuntimeResourcesFallback); }
    static std::string GetLastJsonLoadSourceSummary();
    static std::string GetDiagnosticsSummary();
};
