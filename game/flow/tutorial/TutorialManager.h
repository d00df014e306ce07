#pragma once
#include "engine/async/Routine.h"
#include "engine/base/Callback.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

class WaitAreaAddButton;

namespace VroskTemplate {
// A step of the tutorial that is running; made from the level file's TutorialStage.
struct TutorialStage {
    std::string instruction;                    // key in the texts
    Vector3 targetPos{0};                       // of the hand, in the world
    Vector3 handRotation{0};                    // degrees
    bool completeOnBoosterUse = false;          // else a tap on a bucket completes it
    std::vector<Vector2Int> clickableBuckets;   // x = row, y = column; none listed: none may be tapped
    Callback<void()> onStageStart;
    Ref<Object> button;                         // of a booster: the hand follows it instead of targetPos
    Ref<Object> cell;                           // of the board: so it does with this one
    Vector3 ringOffset{0};                      // from the cell to what the ring shows meanwhile
};
}

// Leads the player through the first look at something new. The level builder puts it on the level root
// of a level that has a tutorial, until the player has passed it once.
class TutorialManager : public Component {
public:
    static TutorialManager* OfLevel();          // of the level on the board; or none
    static bool IsShown(int level);             // passed before
    static void SetShown(int level);
    bool IsToBePassed() const;                  // it has steps, and the player sees them for the first time
    bool IsBucketClickableInCurrentStage(const Bucket* bucket) const;
    void CompleteStageOnBucketClick();
    void CompleteStageOnBoosterUse();
    void CompleteStage();                       // only the last one
    void NextStage();
    void ShowCurrentStage();
    void UpdateHandPosition();
    bool PointsAtAddSlotButton() const;         // the one on the board
    Vector2 TapOnDisplay();                     // where the hand asks for a tap; with a stage only
    void DisableAllHiddenBallOutlines();

    Vector3 textPos{0};                         // of the instruction, from the middle of the screen
    bool takesPlaceOfBoosters = false;          // the instruction, so that it covers no board
    std::vector<VroskTemplate::TutorialStage> stages;
    int currentStageIndex = 0;
    int saveCount = 0;                          // "Passed" and this number is the preference that ends it

protected:
    void OnStart() override { Begin(); }
    void OnLateFrame() override;

private:
    const VroskTemplate::TutorialStage* CurrentStage() const;   // none after the last
    Vector2 PlaceOfText() const;
    Routine Begin();
    Routine LookAtBoardAtEndOfFrame();
    Routine LeaveOutWhatNobodyCanFollow();
    bool CanBeFollowed() const;                 // the current stage
    bool TeachesToHold() const;
    void Finish();
    WaitAreaAddButton* AddSlotButton();
    Vector2 TargetOnDisplay(const VroskTemplate::TutorialStage& stage);
    Vector2 HandOffset(const VroskTemplate::TutorialStage& stage) const;

    Ref<WaitAreaAddButton> cachedWaitAreaAddButton;
    Ref<Tween> tween;                           // of the ring
};
