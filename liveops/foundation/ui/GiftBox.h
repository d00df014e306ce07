#pragma once
#include "engine/base/Event.h"
#include "engine/scene/Component.h"
#include "liveops/foundation/ui/RewardFlight.h"

class Particles;

// The screen on which an event hands over a reward: a box wobbles and opens, the rewards pop out of it onto plates, and
// once claimed they fly home while their plates rise and fade. A tap hurries the box. From the template Events/GiftBox,
// or Events/GiftBoxTap where a tap anywhere claims. It only shows: the event's own popup, on the same object, hears
// onClaim, calls FloatAway, and pays before or after it.
class GiftBox : public Component {
public:
    void Open(const EventReward& reward, const AmountStyle& style, bool showsBox = true);  // switches its object on
    void SetReward(const EventReward& reward, const AmountStyle& style);  // other amounts, or another language
    void SetTexts(std::string_view title, std::string_view subtitle);
    void AllowClaim();  // the rewards stand again and can be claimed, as after a failure
    // Takes 0.6 s; what flies lands in the menu afterwards. Nobody is called when the screen is switched off meanwhile:
    // what waits for it must stay claimable.
    void FloatAway(Callback<void()> onGone);
    bool CanBeClaimed() const;

    Event<> onClaim;  // once, until the next Open or AllowClaim

    // Set in the template; an event may have another order.
    std::vector<EventRewardKind> order{EventRewardKind::Coins, EventRewardKind::EndlessLives, EventRewardKind::Booster1,
        EventRewardKind::Booster2, EventRewardKind::Booster3};
    Ref<Label> titleText, subtitleText;
    Ref<Button> claimButton;
    Ref<Object> claimHint;  // seen only while it can be claimed
    Ref<Object> giftBoxObj, lid, light, rewardGroupsObj;
    std::vector<Ref<Object>> openScale;  // they pop in with the screen
    Ref<Particles> openParticles, claimParticles;
    bool playOpenParticlesOnShow = true, playClaimParticlesOnClaim = false;

protected:
    void OnWake() override;
    void OnFrame() override;
    void OnDisable() override {
        StopMoving();
        isShown = false;
    }

private:
    void PopIn();
    void OpenBox();
    void ShowItems();
    void PlaceItems();
    void SetClaimable(bool isClaimable);
    void StopMoving();
    void OnClaimClicked();

    struct Item {
        EventRewardKind kind;
        int amount;
        Ref<Object> plate;
    };
    std::vector<Item> items;
    Ref<Tween> opening;
    bool isShown = false;
    PaidCoins paid;  // some events pay at the press, some once the plates have gone
};
