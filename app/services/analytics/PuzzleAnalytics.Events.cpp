/*
 * Builds the events for item transactions, for running out of lives or coins, and for the shop,
 * offers and videos, and hands them to the SDK. Each report reads the present level and balances
 * at the moment of the call, so a caller should report after the change it tells of. Reports other
 * than those on videos catch their exceptions here, so that a failed one doesn't interrupt the
 * purchase or screen that caused it.
 */
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/scene/Scenes.h"
#include "game/flow/GameManager.h"
#include "sdk/Dravik.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include <algorithm>
#include <cstdlib>

namespace {
ItemTransactionInfo InfoOf(ItemIAP item) {
    // Decides how an item is classed. Whatever isn't listed counts as persistent, booster_4
    // included, so a new consumable needs its own case.
    switch (item) {
        case ItemIAP::Coins: return {"coins", ItemType::soft_currency};
        case ItemIAP::Consumable:
        case ItemIAP::booster_1:
        case ItemIAP::booster_2:
        case ItemIAP::booster_3: return {EnumName(item), ItemType::consumable};
        default: return {EnumName(item), ItemType::persistent};
    }
}

// A transaction as the developer's log shows it.
JsonValue ItemTransactionJsonParameters(const ItemTransactionParameters& report) {
    // An unset unit cost or balance shows as 0 here, though the report itself leaves it unset.
    return JsonValue::Object(
        {{"item", report.item.itemName}, {"itemType", EnumName(report.item.itemType)}, {"nbUnits", int(report.nbUnits)},
            {"transactionType", EnumName(report.transactionType)}, {"level", report.level},
            {"unitCost", int(report.unitCost.value_or(0))}, {"currencyUsed", report.currencyUsed.name},
            {"balance", int(report.balance.value_or(0))}, {"iapLocalCurrency", report.iapLocalCurrency},
            {"placement", report.placement}, {"subPlacement", report.subPlacement}, {"placementId", report.placementId},
            {"eventContextProperties", report.eventContextProperties}});
}

void LogAndSend(const std::string& eventName, const JsonValue& context) {
    LogInfo("[PuzzleAnalytics] {0} {1}", eventName, context.ToText());
    Dravik::TrackCustomEventWithContext(eventName, context);
}
}

// The sign of the amount gives the direction and its size the units: -150 coins are 150 units
// going out. An amount of 0 counts as coming in.
void PuzzleAnalytics::OnItemTransaction(
    ItemIAP item, int amount, int cost, Placement placement, ItemIAP currencyUsed, int atLevel) try {
    const int units = std::abs(amount);
    ItemTransactionParameters report(InfoOf(item), units, amount < 0 ? TransactionType::Out : TransactionType::In);
    if (item == ItemIAP::Coins) {
        report.balance = Coins();
        // A coin costs one coin, whatever cost the caller gave.
        report.unitCost = 1;
    } else if (item >= ItemIAP::booster_1 && item <= ItemIAP::booster_3) {
        // Works because the three boosters follow each other in the enum: booster_2 has index 1.
        report.balance = BoosterBalance(int(item) - int(ItemIAP::booster_1));
        // The cost is for the whole pack, so 3 for 100 come to 33.33 each. With no units the cost
        // stays unset, which avoids dividing by zero.
        if (units != 0) report.unitCost = double(cost) / units;
    } else if (item == ItemIAP::Consumable) {
        report.balance = 0;
    }
    // -1 stands for the level the player is at now.
    report.level = std::to_string(atLevel == -1 ? CurrentLevel() : atLevel);
    report.currencyUsed = currencyUsed;
    report.placement = EnumName(placement);
    // Adding 0.5 before the cut rounds to the nearest whole: 3 * 33.33 + 0.5 = 100.5 becomes 100.
    // An unset cost gives 0, and a negative total is raised to 0.
    const int totalPrice = int(std::max(units * report.unitCost.value_or(0) + 0.5, 0.0));
    report.eventContextProperties = JsonValue::Object({{"total_price", totalPrice}, {"booster_name", BoosterNames()}});
    LogInfo("[PuzzleAnalytics] item_transaction {0}", ItemTransactionJsonParameters(report).ToText());
    Dravik::OnItemTransaction(report);
} catch (...) {                                 // the report is lost; the payment must go on
}

void PuzzleAnalytics::OOLCCustomEvent(OOLCTypes type) try {
    if (type != OOLCTypes::OOL && type != OOLCTypes::OOC) return;
    JsonValue context =
        JsonValue::Object({{"game_level", CurrentLevel()}, {"days_since_install", GetDaysSinceInstall()}});
    // Lives are told only when they ran out; the coin balance is in both events.
    if (type == OOLCTypes::OOL) context.Set("game_life_balance", Lives());
    context.Set("game_coin_balance", Coins());
    LogAndSend(type == OOLCTypes::OOL ? "ool_trigger" : "ooc_trigger", context);
} catch (...) {
    LogError("Exception OOLCCustomEvent");
}

void PuzzleAnalytics::ShopCustomEvent() try {
    LogAndSend("shop_open",
        JsonValue::Object({{"source", "OpenShopButton"},
            {"scene", Scenes::ActiveName() == "SampleScene" ? "in_game" : "menu"}, {"game_level", CurrentLevel()},
            {"days_since_install", GetDaysSinceInstall()}, {"game_coin_balance", Coins()}}));
} catch (const std::exception& error) {
    LogError("[PuzzleAnalytics] ShopCustomEvent: {0}", error.what());
}

void PuzzleAnalytics::TrackOfferShown(
    const std::string& offerKind, const std::string& campaignId, const std::string& presentationSource) try {
    // Here the level, the days and the coins go out as text.
    JsonValue context = JsonValue::Object({{"offer_kind", offerKind}, {"campaign_id", campaignId},
        {"presentation_source", presentationSource}, {"game_level", std::to_string(CurrentLevel())},
        {"days_since_install", std::to_string(GetDaysSinceInstall())}});
    // Without a GameManager the key is left out, so that no balance is made up.
    if (GameManager::instance) context.Set("game_coin_balance", std::to_string(Coins()));
    Dravik::TrackCustomEventWithContext("offer_shown", context);
} catch (const std::exception& error) {
    LogError("[PuzzleAnalytics] TrackOfferShown: {0}", error.what());
}

void PuzzleAnalytics::TrackRV(const std::string& eventName, RVType type) {
    static constexpr const char* names[] = {"booster_shop", "level_fail", "extra_moves", "double_reward"};
    // The names follow the order of RVType. A value beyond them becomes an empty text, which the
    // overload below reports as "other".
    TrackRV(eventName, size_t(type) < std::size(names) ? names[size_t(type)] : "");
}

void PuzzleAnalytics::TrackRV(const std::string& eventName, const std::string& type) {
    Dravik::TrackCustomEventWithContext(eventName, JsonValue::Object({{"rv_type", type.empty() ? "other" : type}}));
}
