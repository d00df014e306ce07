/*
 * Sorts product ids into families by comparing the whole text, and maps the managed ones to their
 * popup. Managed are the buy-all products and the three packs; endless ones have a test of their
 * own and fail the managed one. OfferIapContext rests its pending checks on this split.
 */
#pragma once
#include "liveops/offers/OfferPopupKind.h"
#include <algorithm>
#include <string_view>

// The store's products of the offers. A managed one is sold once in a campaign and claimed in its popup.
struct OfferIapIds {
    // A claim is stored on the device under this text, so after a change an id stored earlier
    // would no longer count as managed.
    static constexpr const char* BuyAll1 = "offer_buyall_1_zubrik";
    static constexpr const char* BuyAll2 = "offer_buyall_2_zubrik";
    static constexpr const char* BuyAll3 = "offer_buyall_3_zubrik";
    static constexpr const char* BuyAllMaster = "offer_buyall_master_zubrik";  // all three at once
    static constexpr const char* PoLow = "offer_po1_bronze_zubrik";
    static constexpr const char* PoMid = "offer_po2_silver_zubrik";
    static constexpr const char* PoHigh = "offer_po3_gold_zubrik";
    static constexpr const char* Endless1 = "endless_offer1_zubrik";
    static constexpr const char* Endless2 = "endless_offer2_zubrik";
    static constexpr const char* Endless3 = "endless_offer3_zubrik";
    static constexpr const char* Endless4 = "endless_offer4_zubrik";
    static constexpr const char* Endless5 = "endless_offer5_zubrik";
    static constexpr const char* Endless6 = "endless_offer6_zubrik";
    // The tests below don't read this list: a new tier has to be added here and in
    // IsBuyAllTierOnly. The endless test does read its list.
    static constexpr const char* BuyAllProductIds[] = {BuyAll1, BuyAll2, BuyAll3, BuyAllMaster};
    static constexpr const char* EndlessProductIds[] = {Endless1, Endless2, Endless3, Endless4, Endless5, Endless6};

    static bool IsBuyAllTierOnly(std::string_view id) { return id == BuyAll1 || id == BuyAll2 || id == BuyAll3; }
    static bool IsBuyAllProduct(std::string_view id) { return IsBuyAllTierOnly(id) || id == BuyAllMaster; }
    static bool IsPoPack(std::string_view id) { return id == PoLow || id == PoMid || id == PoHigh; }
    static bool IsManagedOfferProduct(std::string_view id) { return IsBuyAllProduct(id) || IsPoPack(id); }
    static bool IsEndlessProduct(std::string_view id) {
        // Compares contents, not pointers; as no id stands twice in the list, the count is 0 or 1.
        return std::count(std::begin(EndlessProductIds), std::end(EndlessProductIds), id);
    }
};

struct OfferIapProductKindHelper {
    static OfferPopupKind TryGetKindFromProductId(std::string_view id) {  // None for all but managed products
        // The four buy-all ids share one kind, while each pack has its own.
        if (OfferIapIds::IsBuyAllProduct(id)) return OfferPopupKind::BuyAll;
        if (id == OfferIapIds::PoLow) return OfferPopupKind::PoLow;
        if (id == OfferIapIds::PoMid) return OfferPopupKind::PoMid;
        return id == OfferIapIds::PoHigh ? OfferPopupKind::PoHigh : OfferPopupKind::None;
    }
};
