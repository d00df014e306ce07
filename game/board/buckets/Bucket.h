#pragma once
#include "engine/base/Event.h"
#include "engine/scene/Component.h"
#include "game/board/buckets/AvailableBox.h"
#include "game/board/buckets/Bomb.h"
#include "game/board/buckets/Crate.h"
#include "game/board/buckets/HalfBox.h"
#include "game/board/buckets/Hidden.h"
#include "game/board/buckets/Ice.h"
#include "game/board/buckets/Key.h"
#include "game/board/buckets/LittleBox.h"
#include "game/board/buckets/Lock.h"
#include "game/board/buckets/MultiBox.h"
#include "game/board/buckets/Paint.h"
#include "game/board/buckets/PinBox.h"
#include "game/board/buckets/Rope.h"
#include "game/board/buckets/SendBox.h"
#include "game/board/buckets/SwitchColor.h"
#include "game/board/buckets/Toggle.h"

// The coloured box that the player taps. It waits on its cell until nothing holds it and a way leads to
// the front, jumps into a waiting slot, takes 100 balls of its colour there, and goes.
// Made from a template by the level builder, or by elements that bring new ones.
class Bucket : public Component {
public:
    // ---- where it is
    BallTypes ballType = BallTypes::None;
    int row = 0, column = 0;                    // still those of its cell when it has just left
    Ref<Grid> grid;                             // the cell it stands on, or none
    Ref<Area> area;                             // the slot it stands in or flies to, or none
    bool isMoving = false;                      // flies to a slot
    bool isOnArea = false;                      // stands in its slot
    Vector3 worldPosition{0};                   // as UpdateWorldPosition last saw it
    Vector3 originalPosition{0};                // world pose at its start
    Quaternion originalRotation{1, 0, 0, 0};
    void SetGridPosition(int newRow, int newColumn);
    void UpdateWorldPosition();

    // ---- who may take it; see Bucket.ClickRules.cpp
    bool isClickabe() const { return isClickabeR; }
    void SetClickabe(bool clickable);           // colour switch, paint and available box show it
    bool isBlocedFromAFeature() const;
    bool canMovedByBooster() const;
    bool HasAnyFeature() const;                 // any modifier in force
    bool BlockedFromShuffle() const;
    void BlockByFeature(IBucketBlocker* featureClass);          // twice counts once
    void ReleaseByFeature(IBucketBlocker* featureClass);
    void TellHoldersOfNewCell();                // a mover has brought it there
    bool IsHeldBy(const IBucketBlocker* holder) const;
    const std::vector<Ref<IBucketBlocker>>& BlockedByFeatures() const { return blockedByFeatures; }
    Event<bool> onBlockedByFeature;             // true: the first holder came, false: the last one left
    void SetClicked();                          // a tap that the input let through
    void Leave();                               // into a slot, with its rope partner; or shows that there is no room
    void SetAroundBuckets();                    // decides anew whether it may be tapped
    bool IsClickableOutOfDate() const;          // that would change it; never so on a board at rest
    bool CanMoveToArea() const;                 // it, or its rope pair, could go now
    void DisconnectRopeBuckets();               // the rope comes off
    static void ToggleAllSwitchBuckets();

    // ---- balls. 100 units fill it; a ball of the belt becomes five.
    float percent = 0;                          // units that have landed
    float fakePercent = 0;                      // those on their way too; whoever sends one adds it
    float MaxFillPercent() const;               // 0 for a half box, 50 for a little one
    bool CanCollectBalls() const;
    BallTypes FillBallType() const;             // of the inner bucket while there is one
    void IncreasePercent(float increasePercent = 1);            // one unit has landed, whatever the amount says
    const std::vector<Ref<Object>>& ballPoints();               // 100 places; one without a child is free
    bool TryGetEmptyBallPoint(Object*& point);  // the first free one, lowest layer first
    std::vector<Ball*> GetBalls() const;
    bool isInDestruction() const { return inDestruction; }

    // ---- modifiers, each part of every bucket
    Hidden hidden;
    Ice ice;
    Bomb bomb;
    Lock lockObj;
    Key key;
    Toggle toggle;
    Rope rope;
    Crate crate;
    SwitchColor switchColor;
    HalfBox halfBox;
    MultiBox multiBox;
    Paint paint;
    LittleBox little;
    AvailableBox availableBox;
    PinBox pinBox;
    SendBox sendBox;
    bool isSendBoxTarget = false;
    int sendBoxTargetId = 0;
    bool isMoveBlockedBucketUsed = false;       // a booster took it
    bool isBoosterUsed = false;

    // ---- neighbours
    void RevealHiddenBucket();
    void CheckAndRevealHiddenBuckets();         // those beside it, when it leaves
    static std::vector<Bucket*> GetAdjacentBuckets(const Grid* cell);
    static std::vector<Bucket*> GetAdjacentBuckets(Vector2Int cell);    // x = row, y = column
    void DecreaseCrateCount();                  // of every crate of the level
    void CheckAndTriggerNearbyBoxingBoxes();
    static void CheckAndTriggerNearbyBoxingBoxes(Vector3 position);
    void CheckAndRemoveFromElevator() {}        // elevators watch their cells themselves
    void CountHeldBalls();                      // its ice or crate has broken: balls that landed before count now

    // ---- looks; see Bucket.Look.cpp
    static void Dress(Object* part, const Material* material);          // the first mesh in it
    void SetLidMesh(const char* mesh);
    void ChangeBucketColor(const Material* material, bool updateCover);
    void UpdateBucketColor();                   // after its ballType was changed
    void AnimateBlendShapes() { AnimateBlendShapes(0, 0.3f); }          // opens the lid
    void AnimateBlendShapesClose() { AnimateBlendShapes(100, 0.3f); }
    void AnimateBlendShapes(float finalValue, float duration);
    void AnimatorUp();                          // a booster may take it
    void AnimatorDown(Callback<void()> hide = nullptr);
    void SetText();
    void UpdateTextColor(BallTypes colorType);
    void ResetTextColor();
    void AdjustIceCountTextPosition();
    void PrepareMultibucketForFill();
    void DisableObjectsBeforeMove();
    void SetOutline(bool isOutline, bool skipBlendShapeClose);  // opens and closes the lid too
    void SetShine(bool status);
    void SetShake(bool isShaking);              // while the belt carries balls for it
    Event<Bucket*, bool> OnShakeStateChanged;
    void PlayInvalidClickShakeFeedback();
    void Squeeze(float seconds);                // like rubber, on its flight …
    void Wobble();                              // … and as it lands
    void Poke();                                // a finger touches it where it fills
    void ShowInsufficientAreaWarning();
    bool _hasAnimatedBlendShapes = false;       // the lid is open
    bool isAnimationUp = false;

    // ---- set by the template
    Ref<Bucket> frontBucket;
    Ref<Object> firstBallPoint;                 // the corner of the ball places
    Ref<Object> shadow;
    Ref<Object> boxCover;                       // the lid that drops on a full bucket
    Ref<Object> squash;                         // takes part in no rule, so that it can be squeezed at will
    Ref<Object> mainBox, mainBoxGlass;
    std::vector<Ref<MeshRenderer>> mainBoxRenderers;            // the first one's material is the bucket's colour
    std::vector<Ref<MeshRenderer>> bucketAvailabilityRenderers; // lids: shape 0 opens and closes them
    Ref<Object> smokeTrail, clickableBoosterParticle, fillABucketBoosterParticle, onAreaParticle;
    Ref<Object> bucketAnimator;                 // what boosters lift
    Ref<Object> moveDefaultParent, sandboxAlt, boosterPlatformParent, keyParent, arrow;
    std::vector<Ref<Outline>> outlines;
    Ref<SpriteRenderer> shine;
    Ref<WorldText> percentText;

    static constexpr float RAY_DISTANCE = 1.5f; // free space beside it
    static constexpr float ADJACENT_RAY_DISTANCE = 1.2f;
    static constexpr float ANIMATION_DURATION = 0.3f, DESTROY_DELAY = 0.3f, ANIMATION_HEIGHT = 0.25f,
                           MOVE_BUCKET_OFFSET = 0.11f;

protected:
    friend struct TypeTableOf<Bucket>;
    friend struct LittleBox;
    void OnStart() override;
    void OnDestroy() override;

private:
    struct Pose {
        Vector3 position{0};
        Quaternion rotation{1, 0, 0, 0};
    };

    // Start
    void RememberPoses();
    void InitializeModifiers();
    void InitializeBallPoints();
    void SetGridPositionFromWorldPosition();

    // Tap rules
    bool HandleBoosterPanels();
    bool HandleMoveBlockedBucketPanel();
    bool HandleFillABucketPanel();
    bool KeepsOwnClickable() const;
    bool CheckIfBucketClickable() const;
    bool HasFreeSpaceAround() const;
    bool CanMoveConnectedBucket() const;
    void HandleConnectedBucketMovement();
    void MoveConnectedBucketsToAreas();
    void AnimateOutlineWarning();
    void CompleteTutorialStageOnBucketClick();

    // The full bucket goes
    void StartBucketDestructionSequence();
    Routine Vanish();
    void GiveSlotBack();
    void DestroyBucket(Vector3 scaleBefore);
    void DecreaseCurtainCount();

    std::vector<Bucket*> GetAdjacentBucketsByRays() const;
    Routine UpdateBucketsAfterReveal(std::vector<Ref<Bucket>> revealed);
    void TweenLid(MeshRenderer* lid, float weight, float duration);
    void SetAvailabilityVisual(bool available, float duration);
    void StopSqueeze();
    void KillLiftTweens();
    void ReturnFromLift();

    bool isClickabeR = false;
    bool _isClicked = false;                    // a tap is being handled: the lid stays open
    bool inDestruction = false;
    int heldBalls = 0;                          // units that landed under ice or a crate
    std::vector<Ref<IBucketBlocker>> blockedByFeatures;
    std::vector<Ref<Object>> _ballPoints;       // made when the first one is asked for
    // Rest poses below the bucket.
    Pose hiddenPose, keyPose, multiBoxPose, sandboxPose, platformPose, ropePose, arrowPose;
    Ref<Tween> liftTweens[8];
    Ref<Tween> shakeTween, shineTween, squeeze;
};
