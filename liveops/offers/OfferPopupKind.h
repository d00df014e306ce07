#pragma once
#include <cstdint>

// The offers of the store; the number is the offer code that settings and saved data use.
enum class OfferPopupKind : int32_t { None, BuyAll, PoLow, PoMid, PoHigh, Endless };
constexpr int FirstOfferCode = 1, LastOfferCode = 5;

// Each offer has one campaign at a time, on its own track. The names are part of stored keys.
enum class OfferCampaignTrack : int32_t { BuyAll, PoLow, PoMid, PoHigh, Endless, Unknown };

struct OfferPopupKindExtensions {
    static constexpr OfferPopupKind FromCode(int code) {
        return code >= FirstOfferCode && code <= LastOfferCode ? OfferPopupKind(code) : OfferPopupKind::None;
    }
    static constexpr OfferCampaignTrack ToCampaignTrack(OfferPopupKind kind) {
        return FromCode(int(kind)) == OfferPopupKind::None ? OfferCampaignTrack::Unknown
                                                           : OfferCampaignTrack(int(kind) - 1);
    }
    static constexpr bool MainMenuSlotKeepsRowWhileCampaignActiveAfterFullPurchase(OfferPopupKind kind) {
        return kind >= OfferPopupKind::BuyAll && kind <= OfferPopupKind::PoHigh;
    }
};

// A set of offers is a mask with one bit for each code.
constexpr int OfferBit(int code) { return 1 << (code - 1); }
