#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "liveops/foundation/ui/EventReward.h"

// Claimed rewards fly home, above all that lies over the menu: coins to their counter, endless lives to the hearts,
// boosters to Play, or where the menu has Play on another page, to that page's tab. A counter that is dimmed or covered
// is seen above that meanwhile, but not above a card that the player can close. It only shows: whoever claims pays,
// before or while they fly. One in the menu's scene; none in a level.
class RewardFlight : public Component {
public:
    static PerRun<Ref<RewardFlight>> Instance;

    // On a page with a head of its own the counter is seen so many pixels lower.
    static void Fly(EventRewardKind kind, int amount, const Object* from, float lower = 0);
    static bool IsUnderWay() { return Instance && Instance->flying > 0; }

    // Set in the scene file.
    Ref<Object> coinTarget, lifeTarget, boosterTarget, homeTab;
    Ref<Object> popups;  // the cards are in there

protected:
    void OnWake() override { Instance = this; }
    void OnLateFrame() override;
    void OnDisable() override;

private:
    friend class PaidCoins;
    struct Shown {
        Ref<Object> counter, likeness;
        float lower = 0;
        bool isLeaving = false;
    };
    Object* ShowAbove(Object* counter, float lower);
    void Follow(const Shown& shown) const;
    void ForgetGone();
    static Tween& FadeCounter(Shown& shown, float alpha);
    Object* TargetOf(EventRewardKind kind) const;
    void OnLanded(EventRewardKind kind, bool isFirst);

    std::vector<Shown> above;
    int flying = 0, flyingCoins = 0;  // icons
    int uncounted = 0;  // coins that they bring
};

// What the player has got since it was made, or just before. Once the coins fly, the counters show it as they land:
//     PaidCoins paid; Claim(); RewardFlight::Fly(Coins, 50, tile); paid.CountAsTheyLand();
class PaidCoins {
public:
    explicit PaidCoins(int justBefore = 0);
    void CountAsTheyLand();  // what came since the last call

private:
    int known;
};
