// The booster that brings blocked buckets of the colours on the belt to the front. Chance plays no part in it.
#include "game/conveyor/boosters/BoosterManager.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/conveyor/ConveyorArms.h"
#include "game/conveyor/boosters/InputHold.h"
#include "game/flow/SoundManager.h"
#include "game/flow/hud/TosoPanel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

using Buckets = std::vector<Ref<Bucket>>;

// Trades buckets that can be tapped now for blocked ones whose colour the coming balls need.
// ApplyShuffleBuckets reads belt and arms through UnitsComing, lets WantedColours turn the units
// into a list of colours, and picks both sides with FirstOf. The length of that list caps the
// number of pairs. Swap runs only when both sides are equally long and not empty; it exchanges the
// cells first, and Hop then shows the move. Otherwise nothing moves and the call returns false.
static constexpr float SwapSeconds = 0.3f, HopHeight = 2;

// ---- which colours are wanted

// By colour: all of the main belt, and of the arms what comes next.
static std::vector<int> UnitsComing(const LevelBase& level) {
    int emptyPoints;
    std::vector<int> units = level.conveyor->GetBallCounts(emptyPoints, 0);
    // The arms share one budget, fixed before the loop because the calls there write emptyPoints
    // again. With 5 free points the right arm is asked with 15; if it gives 12, the left one is
    // asked with 3.
    int budget = emptyPoints + 10;
    for (const ConveyorArms* arm : {level.conveyorarmsRight.Get(), level.conveyorarmsLeft.Get()}) {
        if (!arm || budget < 1) continue;
        const std::vector<int> waiting = arm->GetBallCounts(emptyPoints, budget);
        for (size_t colour = 0; colour < units.size(); colour++) {
            units[colour] += waiting[colour];
            budget -= waiting[colour];
        }
    }
    return units;
}

std::vector<BallTypes> BoosterManager::WantedColours(std::vector<int> units, const std::vector<BallTypes>& buckets) {
    constexpr size_t Most = 4, Least = 3;
    std::vector<BallTypes> wanted;
    // Each full 100 units earn a colour one entry, and lower colour numbers are served first. The
    // loop uses up units, which is why it comes in as a copy.
    for (size_t colour = 0; colour < units.size(); colour++)
        for (; units[colour] >= 100 && wanted.size() < Most; units[colour] -= 100) wanted.push_back(BallTypes(colour));
    for (BallTypes colour : buckets) units[size_t(colour)]++;
    // What is left, plus one per bucket, picks a single colour that fills the list up to three.
    // Units of 150 and 90 with one bucket each give the first colour once, then compare 51 with
    // 91, so the second comes twice.
    const auto most = std::max_element(units.begin(), units.end());
    while (*most > 0 && wanted.size() < Least) wanted.push_back(BallTypes(most - units.begin()));
    return wanted;
}

// ---- who trades places

static bool StandsOnBoard(const Bucket* bucket) {
    return bucket && !bucket->area && bucket->grid && bucket->grid->bucket() == bucket && bucket->object->IsActive() &&
           !IsHeldInPlace(bucket);
}

template <class Test> static Buckets FirstOf(const LevelBase& level, size_t count, Test test) {
    Buckets found;
    for (Bucket* bucket : level.buckets)
        if (found.size() < count && StandsOnBoard(bucket) && test(bucket)) found.push_back(bucket);
    return found;
}

// ---- the swap

// Over to its new cell, with a bulge to one side. A belt may take it further meanwhile.
static void Hop(Bucket* bucket, float delay) {
    const Vector3 from = bucket->Position();
    // The two of a pair travel in opposite directions, so the cross product sends them to opposite
    // sides. A move with no horizontal length has no side and must not be normalized.
    Vector3 side = glm::cross(StandingPlace(bucket->grid) - from, Vector3(0, 1, 0));
    side = glm::length(side) > 0.00001f ? glm::normalize(side) : Vector3(0);
    Tweens::Kill(bucket->object, true);
    Tweens::Value(0, 1, SwapSeconds,
        [bucket = Ref<Bucket>(bucket), from, side](float part) {
            if (bucket->area || !bucket->grid) return;
            const Vector3 straight = Lerp(from, StandingPlace(bucket->grid), Evaluate(Ease::OutQuad, part));
            // The factor is 0 at both ends and 1 half way, where the bucket is 1 to the side and 2
            // up, so it lands exactly on its place.
            bucket->object->SetPosition(straight + (side + Vector3(0, HopHeight, 0)) * (4 * part * (1 - part)));
        })
        .SetEase(Ease::Linear)
        .SetDelay(delay)
        .SetTarget(bucket->object);
}

// The lists come by value, since the coroutine needs them after its caller has returned.
static Routine Swap(LevelBase* level, Buckets sources, Buckets targets) {
    const InputHold hold;
    for (size_t i = 0; i < sources.size(); i++) {
        // Both cells are noted before either gets its new bucket. Hop must follow SetBucket,
        // because it aims at the grid the bucket has by then.
        Grid *front = sources[i]->grid, *back = targets[i]->grid;
        sources[i]->SetClickabe(false);
        sources[i]->SetOutline(false, false);
        front->SetBucket(targets[i]);
        back->SetBucket(sources[i]);
        Hop(sources[i], SwapSeconds * float(i));
        Hop(targets[i], SwapSeconds * float(i));
    }
    for (size_t i = 0; i < sources.size(); i++) {
        co_await Seconds(SwapSeconds);
        SoundManager::Play("ShuffleSound");
    }
    co_await Seconds(0.2f);
    // With four pairs this comes after 4 * 0.3 + 0.2 = 1.4 seconds, when the last hop has ended.
    level->UpdateAllBucketsAroundCheck();
}

bool BoosterManager::ApplyShuffleBuckets() {
    LevelBase* level = LevelBase::instance;
    if (!level || !level->conveyor) return false;
    std::vector<BallTypes> colours;
    for (const Bucket* bucket : level->buckets)
        if (bucket) colours.push_back(bucket->ballType);
    const std::vector<BallTypes> wanted = WantedColours(UnitsComing(*level), colours);
    if (wanted.empty()) return false;

    Buckets sources = FirstOf(*level, wanted.size(),
        [](const Bucket* bucket) { return bucket->isClickabe() && !bucket->BlockedFromShuffle(); });
    if (sources.empty() && IsBoosterTutorial())                 // the tutorial keeps all buckets shut
        sources = FirstOf(*level, wanted.size(), [](const Bucket* bucket) { return bucket->row == 0; });

    const auto isBlocked = [&](const Bucket* bucket) {
        return !bucket->isClickabe() && !bucket->HasAnyFeature() && !bucket->isBlocedFromAFeature() &&
               !Contains(sources, bucket);
    };
    const Buckets targets =
        FirstOf(*level, sources.empty() ? wanted.size() : sources.size(), [&](const Bucket* bucket) {
            // Any wanted colour will do; repeats in the list count only towards its length.
            return isBlocked(bucket) && std::find(wanted.begin(), wanted.end(), bucket->FillBallType()) != wanted.end();
        });
    if (!targets.empty() && targets.size() == sources.size()) {
        Swap(level, sources, targets);
        return true;
    }
    if (FirstOf(*level, 1, isBlocked).empty()) TosoPanel::Tell("There aren't any blocked box!");
    else if (!targets.empty() || !sources.empty()) TosoPanel::Tell("Already in perfect state!");
    return false;
}
