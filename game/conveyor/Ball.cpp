#include "game/conveyor/Ball.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "game/conveyor/Conveyor.h"
#include "game/level/LevelBase.h"
#include "game/level/MetaLevel.h"
#include <algorithm>

TYPE_TABLE(Ball, Component, FIELD(ballType), FIELD(isHidden), FIELD(IsSingle), FIELD(isFake));

static constexpr int UnitsOfBall = 5;

Ball* Ball::On(const Object* holder) {
    return holder && holder->ChildCount() > 0 ? holder->Child(0)->Get<Ball>() : nullptr;
}

const Material* Ball::MaterialOf(BallTypes colour) {
    const MetaLevel* theme = MetaLevel::InUse();
    return theme ? theme->BallMaterial(colour) : nullptr;
}

void Ball::Wear(const Material* material) {
    if (!material) return;
    for (auto* renderer : object->GetAllInChildren<MeshRenderer>(true)) renderer->SetSharedMaterial(material);
}

void Ball::AddConveyor(Conveyor* conveyor) {
    if (!conveyor) return;
    std::vector<Ref<Ball>>& balls = conveyor->conveyorBalls;
    if (std::find(balls.begin(), balls.end(), this) != balls.end()) return;
    const LevelBase* level = LevelBase::instance.Get();
    if (level && conveyor == level->conveyor && conveyor->IsReady && isHidden && ballType != BallTypes::None)
        conveyor->RevealHiddenBalls(ballType);
    if (IsSingle) return;
    RemoveConveyor(myConveyor);
    myConveyor = conveyor;
    balls.push_back(this);
}

void Ball::RemoveConveyor(Conveyor* conveyor) {
    if (!conveyor) return;
    auto& balls = conveyor->conveyorBalls;      // holds each once
    if (const auto known = std::find(balls.begin(), balls.end(), this); known != balls.end()) balls.erase(known);
}

void Ball::OnEnable() {
    LevelBase* level = LevelBase::instance.Get();
    if (isFake || !level) return;
    std::vector<Ref<Ball>>& balls = level->ballsOnScene;
    if (std::find(balls.begin(), balls.end(), this) != balls.end()) return;
    balls.push_back(this);
    if (!IsSingle && PuzzleAnalytics::Instance) PuzzleAnalytics::Instance->AddObjectivesLeft(UnitsOfBall);
}

void Ball::OnDisable() {
    LevelBase* level = LevelBase::instance.Get();
    if (isFake || !level) return;
    std::vector<Ref<Ball>>& others = level->ballsOnScene;   // when a scene ends, each is the first one
    const auto known = std::find(others.begin(), others.end(), this);
    if (known == others.end()) return;
    others.erase(known);
    if (IsSingle) return;
    RemoveConveyor(myConveyor);
    if (PuzzleAnalytics::Instance) PuzzleAnalytics::Instance->AddObjectivesLeft(-UnitsOfBall);
}
