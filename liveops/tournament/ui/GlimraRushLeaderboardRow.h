#pragma once
#include "engine/scene/Component.h"

class Plate;

namespace GlimraRush {

// A player on the leaderboard, with a gift that tells in a bubble what the rank will bring. From the template Rush/Row.
class GlimraRushLeaderboardRow : public Component {
public:
    void SetData(int rank, const std::string& name, int score, bool isRealPlayer);
    int Rank() const { return shownRank; }

    void OpenMiniPopup();  // one in the whole game: another row's closes
    void CloseMiniPopup(bool animate);
    static void CloseAnyOpenMiniPopup();
    void OnRewardButtonClicked();
    bool IsVisibleInViewport() const;

    // Set in the template.
    Ref<Label> rankText, nameText, scoreText, faceText;
    Ref<Image> rankMedalImage;
    const Sprite *goldMedalSprite = nullptr, *silverMedalSprite = nullptr, *bronzeMedalSprite = nullptr;
    Ref<Object> rewardButton;
    float autoCloseDuration = 5;  // seconds
    float viewportTopThresholdOffset = 100, targetScale = 1.61f;

protected:
    void OnFrame() override;
    void OnDisable() override { CloseMiniPopup(false); }

private:
    void WearLook(const std::string& name, bool isRealPlayer);

    Ref<Object> miniPopupObj;  // made when it first opens
    int shownRank = 0;
    float secondsLeft = 0;
};

}
