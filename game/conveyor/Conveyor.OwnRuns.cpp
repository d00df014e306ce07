// What a belt does with the runs that its template gives it, for levels without any.
#include "game/conveyor/Conveyor.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/render/MeshMoves.h"
#include "engine/render/MeshRenderer.h"
#include "game/conveyor/Ball.h"
#include "game/level/QuestionMark.h"
#include <algorithm>

void Conveyor::CheckAndRevealHiddenBalls() {
    const Ball* ball = conveyorPoints.empty() ? nullptr : BallAt(conveyorPoints[0]);
    const auto* look = ball ? ball->object->GetInChildren<MeshRenderer>() : nullptr;
    if (!look || look->SharedMaterial() != Ball::MaterialOf(BallTypes::Hidden)) return;
    for (TypeCreator& run : typeCreators) {
        if (!run.isHidden || run.BallTypes != ball->ballType) continue;
        run.isHidden = false;
        return RevealHiddenBalls(run.BallTypes);
    }
}

// From the last run to the first, and hidden ones last.
void Conveyor::DecreaseBallCountFromTypeCreators(BallTypes ballType, int decreaseAmount) {
    for (const bool isHidden : {false, true})
        for (int i = int(typeCreators.size()) - 1; i >= 0 && decreaseAmount > 0; i--) {
            TypeCreator& run = typeCreators[size_t(i)];
            if (run.BallTypes != ballType || run.isHidden != isHidden) continue;
            const int taken = std::min(run.ballCount, decreaseAmount);
            run.ballCount -= taken;
            decreaseAmount -= taken;
            LogInfo("Conveyor {0}: Decreased {1} {2} balls from TypeCreator[{3}]. Remaining: {4}", object->name, taken,
                (isHidden ? "hidden " : "") + std::string(EnumName(ballType)), i, run.ballCount);
            if (run.ballCount > 0) continue;
            typeCreators.erase(typeCreators.begin() + i);
            LogInfo("Conveyor {0}: Removed TypeCreator[{1}] because ballCount reached 0", object->name, i);
        }
    if (decreaseAmount > 0)
        LogWarning("Conveyor {0}: Could not decrease {1} {2} balls. Not enough balls available.", object->name,
            decreaseAmount, EnumName(ballType));
    if (!typeCreators.empty() && typeCreators.front().isHidden) RevealFirstRun();
}

void Conveyor::RevealFirstRun() {
    TypeCreator& run = typeCreators.front();
    LogInfo("Conveyor {0}: First TypeCreator is hidden, revealing all hidden balls of type {1}", object->name,
        EnumName(run.BallTypes));
    run.isHidden = false;
    const Material* shown = Ball::MaterialOf(run.BallTypes);
    for (const Object* point : conveyorPoints) {
        if (auto* mark = point ? point->GetInChildren<QuestionMark>() : nullptr) mark->object->SetActive(false);
        Ball* ball = BallAt(point);
        if (!ball || ball->ballType != run.BallTypes) continue;
        ball->isHidden = false;
        if (auto* look = ball->object->GetInChildren<MeshRenderer>(); look && shown)
            MeshMoves::Recolor(look, shown->color, 0.5f);
    }
}
