#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"
#include "game/level/LevelData.h"

// A belt: a path with points that ride along it, each with at most one ball. The level's template brings
// it; the level root creates its points. Side arms are belts of the class ConveyorArms.
class Conveyor : public Component {
public:
    static PerRun<Ref<Conveyor>> instance;      // the first that woke: the main belt wakes first

    std::vector<Ref<Object>> conveyorPoints;    // in belt order; a ball is the first child of a point's first child
    std::vector<Ref<Ball>> conveyorBalls;
    bool IsReady = false;                       // all balls of the level lie on it
    float _conveyorSpeed = 0;                   // of its pattern; the level root sets it

    void SetConveyorPointsCount(int count);     // goes on when so many points exist
    void SetFollowerStartPositions();
    void PrepareConveyorPointsForSpeedApply() { RefreshConveyorPoints(); }
    void ApplyFollowerSpeedToSplinePoints(float speed);         // times the hold multiplier
    void SetFollowerSpeed();
    void SetSpeedBoostActive(bool isActive);    // while the player holds the screen
    static void ResetAllSpeedBoosts();
    static std::vector<Ref<Conveyor>> OfLevel();                // arms included
    void DebuggerSetFollowerSpeed(float speed);
    void ResetSpeedMultiplier() { SetSpeedBoostActive(false); }
    float SpeedMultiplier() const { return speedMultiplier; }
    float GetEffectiveConveyorSpeed() const { return _conveyorSpeed * speedMultiplier; }
    float GetEffectiveFollowerSpeed(float baseSpeed) const { return baseSpeed * speedMultiplier; }

    static constexpr int HolderCount = 5;       // of a point; further children are marks
    static Ball* BallAt(const Object* point);   // on its first holder, or none
    bool HasAnyBall() const;
    static bool HasMatchingBalls(const Bucket* bucket);         // on the main belt, for a bucket that still collects
    std::vector<Ball*> GetMatchingBalls(BallTypes type) const;
    std::vector<int> GetBallCounts(int& emptyPoints, int maxRow) const;     // units by colour; 0 or less rows: all
    void RevealHiddenBalls(BallTypes ballType);
    void CheckAndRevealHiddenBalls();           // these two keep the belt's own runs, not the level's
    void DecreaseBallCountFromTypeCreators(BallTypes ballType, int decreaseAmount);
    void SetShake(bool) {}                      // belts don't shake
    void ChangeWallMaterials(const Material* wallMaterial);
    void ChangeShadowMaterials(const Material* shadowMaterial);

    // Set by the template.
    Ref<Spline> conveyorComputer;
    float minFollowerPosition = 0, maxFollowerPosition = 1;     // the part of the path that points are spread over
    std::vector<TypeCreator> typeCreators;      // for a level without runs
    Ref<Object> conveyorPointsParent;
    std::vector<Ref<MeshRenderer>> conveyorWalls, conveyorShadows;
    Ref<MeshRenderer> conveyorMaterial;         // wears the running pattern

protected:
    friend struct TypeTableOf<Conveyor>;
    friend class ConveyorValidator;
    void OnWake() override;
    void OnStart() override;
    void OnFrame() override;
    virtual void RefreshConveyorPoints();
    virtual void SetupCustomSplineFollowers();
    virtual std::vector<TypeCreator> GetLevelTypeCreators() const;
    virtual void SpawnBallsFromTypeCreators(const std::vector<TypeCreator>& runs);

private:
    Routine SetSpeedOnceLevelExists();
    Routine SetUpOncePointsExist();
    Routine PlacePointsOnceCreated(int count);
    bool HasPointsOfLevel() const;
    void PlaceHiddenMark(size_t pointIndex);
    void PlaceBall(const Template* prefab, Object* holder, const TypeCreator& run);
    void RevealFirstRun();
    void AuditFollowerSpeeds(const char* context) const;

    float speedMultiplier = 1;                  // 2 while the player holds the screen
    float lastLoggedSpeedMultiplier = 1;
    double nextHoldSpeedAuditLogTime = 0;       // unscaled
};
