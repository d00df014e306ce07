#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

struct TypeCreator;

// The root of the level being played. It holds the cells and every object of the board, runs the
// checks that follow each change, and owns the speeds of the belts. The level builder creates it
// from a template and fills its lists; it goes with the scene.
// Lists keep the order in which the builder created things; "the first" always means that order.
class LevelBase : public Component {
public:
    static PerRun<Ref<LevelBase>> instance;     // none outside a level
    // None also while the level is being taken down: what goes with it changes nothing any more.
    static LevelBase* InPlay();

    // ---- the board
    Ref<Object> bucketParent;  // holds cells, buckets, tunnels and elements; set by the template
    std::vector<Ref<Bucket>> buckets;  // on the board, waiting in elements, and in slots
    std::vector<Ref<Tunnel>> tunnels;
    std::vector<Ref<Carrier>> carriers;
    std::vector<Ref<Direction>> directions;
    std::vector<Ref<Barrier>> barriers;
    std::vector<Ref<LightBlocker>> lightBlockers;
    std::vector<Ref<BoxArea>> boxAreas;
    std::vector<Ref<Cage>> cages;
    std::vector<Ref<Compass>> compasses;
    std::vector<Ref<ArrowBox>> arrowBoxes;
    std::vector<Ref<RainbowMove>> rainbowMoves;
    std::vector<Ref<ObstacleBlocker>> obstacles;
    std::vector<Ref<ChainRing>> chainBoxRings;
    std::vector<Ref<ChainLink>> chainBoxLinks;
    std::vector<Ref<BoxingBox>> boxingBoxes;
    std::vector<Ref<BoosterBlock>> boosterBlocks;
    std::vector<Ref<Object>> pins;  // each with a PinBase
    std::vector<Ref<Object>> curtains;  // each with a Curtain, named "CurtainParent…"
    std::vector<Ref<Object>> chains;  // each with a ChainBase
    std::vector<Ref<Object>> elevators;  // each with an ElevatorBase
    std::vector<Ref<Object>> placeholderBuckets;  // one hidden stand-in before each tunnel's exit

    Event<> onMoveDone;  // after each launch by a tap, an available box or a booster

    void CreateGrids(int rows, int columns, float newFrontRowZ);  // empty places for the cells
    void PlaceGrid(Grid* grid, int row, int column);
    int RowCount() const { return rowCount; }
    int ColumnCount() const { return columnCount; }
    float FrontRowZ() const { return frontRowZ; }  // below bucketParent
    Grid* GridAt(int row, int column) const;  // none off the board
    bool TryGetGrid(int row, int column, Grid*& grid) const;
    bool TryGetGrid(Vector2Int position, Grid*& grid) const;  // x = row, y = column
    bool TryGetGrid(Vector3 worldPosition, Grid*& grid) const;  // the nearest cell, if it is on the board
    Object* GetPlaceholderBucket(Vector3 worldPosition) const;  // the nearest within 0.5, or none
    int GetAvailableDirectionGroupID();  // 0, 1, 2 …

    // ---- checks, each over its whole list
    void UpdateAllBucketsAroundCheck();  // who may be tapped now; after any change of the board
    void DisableAllChainBuckets();
    void CheckAllCarriersForMovement();
    void CheckAllCarriersAndRemoveBucket(Bucket* bucket);  // the belt below a leaving bucket runs
    void CheckAllDirectionsAndRemoveBucket(Bucket* bucket);  // nothing to do for loops
    void CheckAllDirectionsForMovement();  // each loop once
    void ReevaluateAllBoxingBoxTriggers();
    void DecreaseBombBuckets(Bucket* excluded = nullptr);
    void DecreaseIceBuckets();  // once for every ball that lands anywhere
    void BucketMoved();  // raises onMoveDone
    void CheckAllBuckets();  // with none left on the board, the belts run their last lap faster
    void CheckAndDisableToggleBuckets();  // opens the last toggles for good when nothing else can move

    // ---- the end of the level
    void CheckWin();  // after each cleared bucket; decides 0.2 s later
    void CheckFail();  // after each landing, clearing and hand-over
    bool CheckSecondAreaFail();  // true: a pending fail stands
    FailType WhatIsMissing() const;  // where no bucket can go: a slot, or one that may be tapped
    static bool HasBlockingBucketMovementInProgress();
    bool IsChanging() const;  // without the player: buckets move, or something opens that may free one
    void GetConveyorBallSlotState(bool& anyBallAvailable, bool& hasEmptySpace) const;

    // ---- the belts
    Ref<Conveyor> conveyor;  // the main one
    Ref<ConveyorArms> conveyorarmsLeft, conveyorarmsRight;  // either may be missing
    Ref<CustomSplineFollower> firstCustomSpline;  // leads the main belt's points
    std::vector<Ref<Conveyor>> conveyors;  // of the scene, arms included
    std::vector<Ref<ConveyorArms>> conveyorArms;
    std::vector<Ref<ArmsFollower>> armsFollowers;
    std::vector<Ref<Ball>> ballsOnScene;  // in the order they were switched on; balls keep it themselves
    float conveyorSpeed = 0;  // of the belts' pattern; LevelBase.BeltSpeed.cpp decides on both
    float followerSpeed = 0;  // of the points, units a second
    bool x2SpeedActive = false;  // a bucket can take what is on the belt
    bool isUiSpeedBoostActive = false;  // the bought boost

    void SetupConveyorPoints();
    // "Main", "Right" or "Left".
    void SpawnConveyorFollowers(Conveyor* belt, int count, const std::string& conveyorType, float startValue);
    void SetupArmsFollowerData(ArmsFollower* follower, const std::string& conveyorType, int followerIndex);
    void SpawnArmsBalls(Conveyor* belt, const std::vector<TypeCreator>& typeCreators, const std::string& conveyorType);
    void ApplySpeedsToConveyor(Conveyor* belt);
    void ApplySpeedsToKnownConveyors();
    void KillConveyorSpeedTweens();
    void SetDoubleConveyorSpeed(bool isDouble);
    void ApplyConveyorSpeedBoostFromUi(bool boosted);
    void ApplySavedConveyorUiBoostIfNeeded();
    void ApplyFinishSpeedBoost();
    void StopAllPoints();
    void StartRightArmsFollowers();  // these four are for listeners in the scene file
    void StartLeftArmsFollowers();
    void StopRightArmsFollowers();
    void StopLeftArmsFollowers();
    bool IsEndConveyorSpeedLocked() const { return one; }

    // ---- the rest of the scene
    Ref<Camera> levelCamera;
    void ForceApplyCameraSettings();
    void OnEmptyAreaClicked(bool pressed);

    bool isCountingDown = false;  // the player has made a move
    bool missesMoves = false;  // rockets took buckets with which the player would have made some
    bool isPlayerNext = false;  // a place was paid for: none goes there by itself before the player's next move
    bool isSettingsOpen = false;  // taps are ignored meanwhile; the settings panel keeps it
    bool isExplosionActive = false;  // a bomb goes off: no balls are handed over

protected:
    friend struct TypeTableOf<LevelBase>;
    void OnWake() override;
    void OnEnable() override;
    void OnStart() override;
    void OnLateFrame() override;
    void OnDisable() override;
    void OnDestroy() override;

private:
    Routine StartLevel();
    Routine SetUpBuckets();
    Routine ReleaseLastTogglesLater();
    void ReleaseLastToggles();
    Routine SpawnArmsBallsNextFrame(Ref<Conveyor> belt, bool isRight);
    Routine FrameCameraAgain();
    void Explode();  // every bomb that is due
    Routine Explode(Ref<Bucket> bucket);
    Routine ShakeCameraThenFail();
    Routine Hop(Ref<Bucket> bucket);
    Task<void> CheckWinLater();
    void FrameCamera();
    void FitBoard(float aspect, float framedSize);
    void ApplyCameraSettings();
    void CreatePlaceholderBuckets();
    struct BeltSpeed {
        float ofPattern = 0, ofPoints = 0;
    };
    BeltSpeed SpeedOfBelts(bool isAtItsEnd) const;
    void TweenSpeeds(BeltSpeed speed);

    std::vector<Ref<Grid>> grids;  // row by row
    int rowCount = 0, columnCount = 0;
    float frontRowZ = 0;  // of row 0 below bucketParent
    int directionGroupID = 0;  // next free number of a direction loop
    bool one = false;  // the last lap's speed is set and stays
    bool cameraSetupCompleted = false, isShakingCamera = false;
    Vector2 framedDisplay{0};  // its size when the camera was framed
    float _finishConveyorSpeed = 0, _finishFollowerSpeed = 0;
    Ref<Tween> conveyorSpeedTween, followerSpeedTween;
};
