#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"
#include <concepts>
#include <optional>

class JsonValue;

// What a transaction moved, or what it was paid with.
enum class ItemIAP : int32_t {
    Coins,
    Consumable,
    Other,
    NonConsumable,
    booster_1,
    booster_2,
    booster_3,
    booster_4,
    iap
};

// Where a transaction happened. The name is what is reported; boosters count on from the numbers of the first one.
enum class Placement : int32_t {
    level_win,
    shop,
    in_game,
    booster_reserve_used,
    Other,
    buy_refill_lifes,
    main_menu,
    booster_shop_panel,
    end_panel_game,
    on_press_booster_1,
    on_press_booster_2,
    on_press_booster_3,
    starting_extra_slot,
    starting_move_blocked_bucket,
    starting_fill_A_bucket,
    give_starting_extra_slot,
    give_starting_move_blocked_bucket,
    give_starting_fill_A_bucket,
    handle_extra_slot,
    handle_move_blocked_bucket,
    handle_fill_A_bucket,
    buy_all_booster_1,
    buy_all_booster_2,
    buy_all_booster_3,
    buy_all_booster_4,
    buy_booster_1,
    buy_booster_2,
    buy_booster_3,
    buy_booster_4,
    product_reward_booster_1,
    product_reward_booster_2,
    product_reward_booster_3,
    used_booster_1,
    used_booster_2,
    used_booster_3,
    used_booster_4,
    level_lose,
    product_NoAds,
    debugger_booster_1,
    debugger_booster_2,
    debugger_booster_3,
    debugger_coins,
    shop_starter_pack,
    shop_small_bundle,
    shop_medium_bundle,
    shop_large_bundle,
    shop_coin1,
    shop_coin2,
    shop_coin3,
    shop_coin4,
    shop_coin5,
    shop_coin6,
    buy_popup_booster_1,
    buy_popup_booster_2,
    buy_popup_booster_3,
    new_product_NoAds,
    new_shop_coin1,
    new_shop_coin2,
    new_shop_coin3,
    new_shop_coin4,
    new_shop_coin5,
    new_shop_coin6,
    new_shop_starter_pack,
    new_shop_small_bundle,
    new_shop_medium_bundle,
    new_shop_large_bundle,
    level_lose_giveup,
    default_Coin,
    play_on_space,
    play_on_move_blocked_bucket,
    play_on_fill_A_bucket,
    inside_game_buy_booster,
    booster_add_popup,
    add_popup_booster_1,
    add_popup_booster_2,
    add_popup_booster_3,
    add_popup_booster_4,
    level_winX2,
    new_failoffer1_zubrik,
    noadspopup_zubrik,
    rv_popup_booster_1,
    rv_popup_booster_2,
    rv_popup_booster_3,
    rv_popup_booster_4,
    coin_quest_1,
    coin_quest_2,
    coin_quest_3,
    quest_streak,
    happyhour_zubrik,
    play_on_remove_blocker,
    battle_pass,
    glimra_race,
    glimra_journey,
    offer_buyall_1_zubrik,
    offer_buyall_2_zubrik,
    offer_buyall_3_zubrik,
    offer_buyall_master_zubrik,
    offer_po1_bronze_zubrik,
    offer_po2_silver_zubrik,
    offer_po3_gold_zubrik,
    conveyor_speed_offer_zubrik,
    glimra_rush,
    weekly_missions
};

enum class OOLCTypes : int32_t { OOL, OOC, Other };             // out of lives, out of coins

// Reports the game to the publisher's analytics, counts what happens in the present attempt, and keeps a few
// counters for the life of the installation. One for the run; at its start it adds the AdsManager to its object.
class PuzzleAnalytics : public Component {
public:
    static PerRun<Ref<PuzzleAnalytics>> Instance;

    // ---- the attempt. No counter goes below 0.
    int level = 0;
    int numberObjects = 0;
    int softCurrencyUsed = 0;                   // coins
    int objectivesLeft = 0;                     // units of balls still to be collected
    int nbInGameBoostersUsed = 0;
    int egpsUsed = 0;                           // offers to go on
    int movesUsed = 0;
    int movesLeft = 0;                          // buckets still on the board; 0 is a win
    int booster1_addslot = 0, booster2_moveblockedbox = 0, booster3_fillabox = 0, booster4_used = 0;
    int coin_balance = 0;

    void ResetAttemptValues();
    void SetSoftCurrencyUsed(int coins);
    void AddSoftCurrencyUsed(int delta) { SetSoftCurrencyUsed(softCurrencyUsed + delta); }
    void SetObjectivesLeft(int units);
    void AddObjectivesLeft(int delta) { SetObjectivesLeft(objectivesLeft + delta); }
    void AddEgpsUsed(int delta);
    void SetMovesUsed(int moves);
    void AddMovesUsed(int delta) { SetMovesUsed(movesUsed + delta); }
    void SetMovesLeft(int moves);
    void AddMovesLeft(int delta) { SetMovesLeft(movesLeft + delta); }
    void SetMoves(int used, int left);
    void SetCoinBalance(int coins);
    void AddCoinBalance(int delta);             // the present coins, and this much more
    void AddBooster(BoosterTypes type);         // one use; the others go by the place in the bar
    void SetBooster1(int uses);
    void SetBooster2(int uses);
    void SetBooster3(int uses);
    void SetBooster4(int uses);
    void IncrementBooster1(int count = 1) { CountUses(booster1_addslot, count); }
    void IncrementBooster2(int count = 1) { CountUses(booster2_moveblockedbox, count); }
    void IncrementBooster3(int count = 1) { CountUses(booster3_fillabox, count); }
    void IncrementBooster4(int count = 1) { CountUses(booster4_used, count); }
    void AddNbInGameBoostersUsed();             // sums the four

    // ---- levels: PuzzleAnalytics.Levels.cpp
    void OnGameStart(int levelId, int objects, const std::string& levelName, int loopCount);
    void OnGameFinish(std::optional<int> battlePassTokensThisLevel = std::nullopt);
    template <std::same_as<bool> Won> void OnGameFinish(Won) = delete;  // movesLeft tells the outcome
    static std::string GetLevelFunnel(const std::string& description);

    // ---- economy, shop and videos: PuzzleAnalytics.Events.cpp
    enum class RVType : int32_t { BoosterShop, LevelFail, ExtraMoves, DoubleReward, Other };

    // A negative amount was spent; the balance is read, so report after the change. Level −1: the present one.
    void OnItemTransaction(
        ItemIAP item, int amount, int cost, Placement placement, ItemIAP currencyUsed, int atLevel = -1);
    void OOLCCustomEvent(OOLCTypes type);
    void ShopCustomEvent();
    void TrackOfferShown(
        const std::string& offerKind, const std::string& campaignId, const std::string& presentationSource);
    void TrackRV(const std::string& eventName, RVType type);
    void TrackRV(const std::string& eventName, const std::string& type);
    void RV_Trigger(const auto& type) { TrackRV("rv_trigger", type); }
    void RV_Shown(const auto& type) { TrackRV("rv_shown", type); }
    void RV_Watched(const auto& type) { TrackRV("rv_watched", type); }
    void RV_Click(const auto& type) { TrackRV("rv_click", type); }

    // ---- milestones that the attribution service hears, too: PuzzleAnalytics.Attribution.cpp
    void LevelEndEvent(int wonLevel);
    void IAPPurchaseEvent(bool isConsumable);

    // ---- live events: PuzzleAnalytics.LiveOps.cpp; the records are in LiveOpsRecords.h
    // An end comes again after a restart if it couldn't be saved. So its report, with the values of this moment,
    // goes out with the next save that succeeds: call it before the end is saved.
    static void SendWhenSaved(const std::string& eventName, const JsonValue& context);
    struct LOGeneral;
    struct LOProgression;
    struct LOMultipliers;
    struct LOCurrency;
    static int Coins();  // the player's
    enum class ImpressionTrigger : int32_t { Manual, Automatic };
    enum class TrackStatus : int32_t { Free, Premium };

    void LiveOps_EventJoined(const std::string& name, const LOGeneral& general, const LOProgression& progression,
        const LOMultipliers& multiplier, const LOCurrency& currency, const std::string& eventStep = "");
    void LiveOps_MilestoneCompleted(const std::string& name, const LOGeneral& general, const LOProgression& progression,
        const LOMultipliers& multiplier, const LOCurrency& currency, const std::string& eventStep = "");
    void LiveOps_ItemTransaction(const std::string& name, const LOGeneral& general, int currentMilestoneLevel,
        const std::string& itemName, const std::string& transactionTypeInOrOut, int nbUnits,
        std::optional<int> stageNumber = std::nullopt);
    void LiveOps_Impressions(const std::string& name, const LOGeneral& general, const LOProgression& progression,
        const LOMultipliers& multiplier, const LOCurrency& currency, ImpressionTrigger trigger);
    void LiveOps_EventCompleted(const std::string& name, const LOGeneral& general, const LOProgression& progression,
        const LOMultipliers& multiplier, const LOCurrency& currency, int maxMilestone, int maxWinStreakEver,
        std::optional<TrackStatus> finalTrackStatus = std::nullopt, std::optional<int> maxStageCompleted = std::nullopt,
        std::optional<int> tournamentPlacement = std::nullopt, const std::string& eventStep = "");
    void LiveOps_IAPRewarded(const std::string& name, const LOGeneral& general, const LOProgression& progression,
        const LOMultipliers& multiplier, const LOCurrency& currency);
    // Earlier forms, which send their numbers as texts.
    void LiveOps_EventJoined(const std::string& name, int latestCompletedGameLevel, int gameCoinBalanceAtJoin);
    void LiveOps_MilestoneCompleted(const std::string& name, int latestCompletedGameLevel,
        int milestoneLevelJustCompleted, int attemptsToComplete, int gameCoinBalanceAtCompletion,
        int liveOpsCurrencyBalance, int liveOpsCurrencyCollectedSincePrev, int liveOpsCurrencyUsedSincePrev);

    // ---- counters of the installation
    int winCount = 0;                           // wins in a row since the game was started
    int total_iap_purchase = 0;

    int is_payer_user() const;
    int nb_shop_open() const;
    int max_win_streak() const;
    void MarkUserAsPayerOnce();
    void IncrementShopOpen();
    void TrySetMaxWinStreak(int wins);
    static int GetDaysSinceInstall();
    static int64_t GetNowUnixSeconds();         // of the device

    Ref<Object> adBreakCanvas;                  // a child, so that it outlives scenes; set in the scene file

protected:
    friend struct TypeTableOf<PuzzleAnalytics>;
    void OnWake() override;
    void OnStart() override;

private:
    void CountUses(int& counter, int count);
    void CountOutcome(bool isWin);
    void CountPurchase();
    JsonValue FinishContext(bool isWin, std::optional<int> passTokens) const;
    static int CurrentLevel();
    static int Lives();
    static int BoosterBalance(int place);       // in the bar, from 0
    static std::string BoosterNames();
};
