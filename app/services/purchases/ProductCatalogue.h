#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

enum class Placement : int32_t;

// What a product of the store brings.
struct ProductReward {
    std::string productId;
    int coinAmount = 0;
    int extraSlotAmount = 0, moveBlockedBucketAmount = 0, fillABucketAmount = 0;  // boosters, by place in the bar
    int lifeMinute = 0;  // of endless lives
    bool grantsNoAds = false;
    std::string defaultPriceString;  // shown while the store has no price

    static constexpr int BoosterSlots = 3;
    int BoosterAmount(int slot) const {
        return slot == 0 ? extraSlotAmount : slot == 1 ? moveBlockedBucketAmount : fillABucketAmount;
    }
    bool HasBoosters() const { return extraSlotAmount > 0 || moveBlockedBucketAmount > 0 || fillABucketAmount > 0; }
    bool HasAmounts() const { return coinAmount > 0 || HasBoosters() || lifeMinute > 0; }
    bool IsAnything() const { return HasAmounts() || grantsNoAds; }
};

// The game's products, apart from the steps of the endless offer, and what the analytics call them.
struct ProductCatalogue {
    static constexpr const char* NoAds = "noads_zubrik";
    static constexpr const char* NewNoAds = "new_noads2_zubrik";
    static constexpr const char* NoAdsPopup = "noadspopup_zubrik";  // no ads and a bundle
    static constexpr const char* StarterPack = "starterpack_zubrik";
    static constexpr const char* OnceStarterPack = "new_oncestarterpack_zubrik";
    static constexpr const char* SeasonPass = "glimrapass_zubrik";
    static constexpr const char* ConveyorSpeed = "conveyor_speed_offer_zubrik";

    struct Entry {
        const char* id;
        const char* master;  // the family that it is reported in; empty: none
        Placement placement;
    };
    static std::span<const Entry> All();
    static const Entry* Find(std::string_view productId);
    static bool IsBoughtForGood(std::string_view id) {          // no ads, the pass, the faster belt
        return id == NoAds || id == NewNoAds || id == NoAdsPopup || id == SeasonPass || id == ConveyorSpeed;
    }
};
