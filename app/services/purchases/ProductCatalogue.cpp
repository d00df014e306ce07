/*
 * Holds the fixed list of products the game sells, each with its store id, a name and its
 * Placement, and looks them up by id. What a product brings isn't said here: that is a
 * ProductReward, whose fields are listed for reading by name. The entries are static, so spans and
 * pointers handed out stay valid for the whole run.
 */
#include "app/services/purchases/ProductCatalogue.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/base/TypeTable.h"

// These names are also the keys of the reward tables in JSON, such as "coinAmount", so a renamed
// field would no longer find its value.
RECORD_TABLE(ProductReward, FIELD(productId), FIELD(coinAmount), FIELD(extraSlotAmount), FIELD(moveBlockedBucketAmount),
    FIELD(fillABucketAmount), FIELD(lifeMinute), FIELD(grantsNoAds), FIELD(defaultPriceString));

// The id alone tells products apart. Names repeat: coin1_zubrik and new_coin1_zubrik are both
// "coin pack 1" and differ in their Placement. A row added here is also offered by All().
static constexpr ProductCatalogue::Entry products[] = {
    {"coin1_zubrik", "coin pack 1", Placement::shop_coin1},
    {"coin2_zubrik", "coin pack 2", Placement::shop_coin2},
    {"coin3_zubrik", "coin pack 3", Placement::shop_coin3},
    {"coin4_zubrik", "coin pack 4", Placement::shop_coin4},
    {"coin5_zubrik", "coin pack 5", Placement::shop_coin5},
    {"coin6_zubrik", "coin pack 6", Placement::shop_coin6},
    {"largebundle_zubrik", "bundle large", Placement::shop_large_bundle},
    {"mediumbundle_zubrik", "bundle medium", Placement::shop_medium_bundle},
    {"smallbundle_zubrik", "bundle small", Placement::shop_small_bundle},
    {"starterpack_zubrik", "bundle starter", Placement::shop_starter_pack},
    {"noads_zubrik", "no ads", Placement::product_NoAds},
    {"new_coin1_zubrik", "coin pack 1", Placement::new_shop_coin1},
    {"new_coin2_zubrik", "coin pack 2", Placement::new_shop_coin2},
    {"new_coin3_zubrik", "coin pack 3", Placement::new_shop_coin3},
    {"new_coin4_zubrik", "coin pack 4", Placement::new_shop_coin4},
    {"new_coin5_zubrik", "coin pack 5", Placement::new_shop_coin5},
    {"new_coin6_zubrik", "coin pack 6", Placement::new_shop_coin6},
    {"new_largebundle_zubrik", "bundle large", Placement::new_shop_large_bundle},
    {"new_mediumbundle_zubrik", "bundle medium", Placement::new_shop_medium_bundle},
    {"new_smallbundle_zubrik", "bundle small", Placement::new_shop_small_bundle},
    {"new_oncestarterpack_zubrik", "bundle starter", Placement::new_shop_starter_pack},
    {"new_noads2_zubrik", "no ads", Placement::new_product_NoAds},
    {"new_failoffer1_zubrik", "fail", Placement::new_failoffer1_zubrik},
    {"noadspopup_zubrik", "no ads", Placement::noadspopup_zubrik},
    {"happyhour_zubrik", "endless", Placement::happyhour_zubrik},
    {"glimrapass_zubrik", "battle pass", Placement::battle_pass},
    {"offer_buyall_1_zubrik", "buy all", Placement::offer_buyall_1_zubrik},
    {"offer_buyall_2_zubrik", "buy all", Placement::offer_buyall_2_zubrik},
    {"offer_buyall_3_zubrik", "buy all", Placement::offer_buyall_3_zubrik},
    {"offer_buyall_master_zubrik", "buy all", Placement::offer_buyall_master_zubrik},
    {"offer_po1_bronze_zubrik", "po1", Placement::offer_po1_bronze_zubrik},
    {"offer_po2_silver_zubrik", "po2", Placement::offer_po2_silver_zubrik},
    {"offer_po3_gold_zubrik", "po3", Placement::offer_po3_gold_zubrik},
    {"conveyor_speed_offer_zubrik", "", Placement::conveyor_speed_offer_zubrik},
};
// Kept out of the list, so All() doesn't offer it, while Find still knows the id. It shares its
// Placement with new_noads2_zubrik.
static constexpr ProductCatalogue::Entry noLongerSold = {"new_noads_zubrik", "no ads", Placement::new_product_NoAds};

std::span<const ProductCatalogue::Entry> ProductCatalogue::All() { return products; }

const ProductCatalogue::Entry* ProductCatalogue::Find(std::string_view productId) {
    // Ids must match in full, with no regard to a "new_" in front. For new_noads_zubrik the loop
    // finds nothing and the entry above is returned; an unknown id gives null, which the caller
    // has to check.
    for (const Entry& product : products)
        if (productId == product.id) return &product;
    return productId == noLongerSold.id ? &noLongerSold : nullptr;
}
