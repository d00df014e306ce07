/*
 * Reports on the buckets of the running level, as coloured lines in the world and as log lines.
 * PathfindingDebugger asks whether a bucket can reach row 0, while PathfindingTest counts those
 * that can be tapped, which is a different question: a frozen bucket may have a free way. Both
 * draw on the same helpers for the list of buckets and the reasons that hold one back. Each public
 * entry that does work returns early when no level is loaded.
 */
#include "qa/tools/Pathfinding.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/LevelBase.h"
#include <algorithm>
#include <chrono>
#include <glm/common.hpp>

TYPE_TABLE(PathfindingDebugger, Component, FIELD(enableDebugLogs), FIELD(enableVisualDebug), FIELD(walkableColor),
    FIELD(blockedColor), FIELD(pathColor), FIELD(debugLineDuration), METHOD(DebugVisualizeAllBuckets),
    METHOD(DebugLogAllBucketsStatus), METHOD(DebugPerformanceTest));
TYPE_TABLE(PathfindingTest, Component, FIELD(runTestOnStart), FIELD(showDetailedResults), METHOD(RunPathfindingTest));

namespace {
using Reasons = std::vector<std::string>;
constexpr const char* noPath = "NO_PATH_TO_ROW_0";

// Leaves out the empty entries, so callers needn't test for null. It reads LevelBase::instance
// without a check; callers must have made one.
std::vector<const Bucket*> Buckets() {
    std::vector<const Bucket*> buckets;
    for (const Bucket* bucket : LevelBase::instance->buckets)
        if (bucket) buckets.push_back(bucket);
    return buckets;
}

// Without a pathfinder every bucket counts as blocked.
bool IsReachable(const Bucket* bucket) {
    return BucketPathfinder::instance && BucketPathfinder::instance->CanReachRowZero(bucket);
}
const char* StateOf(const Bucket* bucket) { return IsReachable(bucket) ? "REACHABLE" : "BLOCKED"; }

// Collects what holds the bucket itself and leaves the path out, because the two reports treat the
// path differently.
Reasons OwnReasons(const Bucket* bucket) {
    Reasons reasons;
    if (bucket->ice.isIce) reasons.push_back("ICE");
    if (bucket->crate.isCrate) reasons.push_back("CRATE");
    if (bucket->lockObj.isLock) reasons.push_back("LOCKED");
    if (!bucket->BlockedByFeatures().empty()) reasons.push_back("FEATURE_BLOCKED");
    if (bucket->hidden.isHidden) reasons.push_back("HIDDEN");
    if (bucket->isMoving) reasons.push_back("MOVING");
    return reasons;
}

// The way out only counts where nothing else holds the bucket.
std::string BlockingReasons(const Bucket* bucket) {
    const Reasons reasons = OwnReasons(bucket);
    // A frozen bucket with no way out reads just "ICE". One that is free and reachable has no
    // reason to give and reads "UNKNOWN".
    return !reasons.empty() ? Join(reasons, ", ") : IsReachable(bucket) ? "UNKNOWN" : noPath;
}

// Unlike BlockingReasons, it names the missing path beside the other reasons: "ICE,
// NO_PATH_TO_ROW_0". The word in front comes from isClickabe alone, not from the list, so a bucket
// can be blocked with no known reason.
std::string AnalysisOf(const Bucket* bucket) {
    Reasons reasons = OwnReasons(bucket);
    if (!IsReachable(bucket)) reasons.push_back(noPath);
    const TutorialManager* tutorial = TutorialManager::OfLevel();
    if (tutorial && !tutorial->IsBucketClickableInCurrentStage(bucket)) reasons.push_back("TUTORIAL_BLOCKED");
    if (bucket->toggle.isToggle && bucket->toggle.isToggleActive) reasons.push_back("SWITCH_ACTIVE");
    return Format("Bucket [{0},{1}]: {2} - Sebepler: {3}", bucket->row, bucket->column,
        bucket->isClickabe() ? "TIKLANABILIR" : "BLOKLU", reasons.empty() ? "BILINMIYOR" : Join(reasons, ", "));
}
}

// All of its lines run along an axis, so a thin box will do.
void PathfindingDebugger::DrawLine(Vector3 from, Vector3 to, Color color) const {
    Object* line = Need(LoadAsset<Template>("Developer/Line")).Create();
    line->SetPosition((from + to) / 2.0f);
    // Edges also run in the negative direction, hence the absolute value. The 0.06 gives the box
    // its thickness: an edge 1 long along x becomes 1.06 by 0.06 by 0.06.
    line->SetLocalScale(glm::abs(to - from) + 0.06f);
    Need<MeshRenderer>(line).OwnMaterial().SetColor(color);
    // The call holds a bare pointer, so it is linked to the line and must not run once the line is
    // gone.
    Tweens::DelayedCall(debugLineDuration, [line] { line->Destroy(); }).LinkTo(line);
}

void PathfindingDebugger::DebugVisualizeAllBuckets() {
    if (!LevelBase::instance) return;
    LogInfo("=== BUCKET PATHFINDING DEBUG ===");
    const Vector3 corners[] = {{-0.5f, 0, -0.5f}, {0.5f, 0, -0.5f}, {0.5f, 0, 0.5f}, {-0.5f, 0, 0.5f}};
    for (const Bucket* bucket : Buckets()) {
        const Color color = IsReachable(bucket) ? walkableColor : blockedColor;
        const Vector3 place = bucket->Position();
        // A short upright mark above the bucket, from 2 to 2.5 units up, in the same colour as its
        // outline.
        DrawLine(place + Vector3(0, 2, 0), place + Vector3(0, 2.5f, 0), color);
        // The remainder closes the square: the last edge joins corner 3 to corner 0.
        for (int i = 0; i < 4; i++) DrawLine(place + corners[i], place + corners[(i + 1) % 4], color);
        if (enableDebugLogs) LogInfo("Bucket [{0},{1}]: {2}", bucket->row, bucket->column, StateOf(bucket));
    }
}

void PathfindingDebugger::DebugLogAllBucketsStatus() {
    if (!LevelBase::instance) return;
    LogInfo("=== BUCKET STATUS REPORT ===");
    int reachable = 0, blocked = 0;
    for (const Bucket* bucket : Buckets()) {
        (IsReachable(bucket) ? reachable : blocked)++;
        LogInfo("Bucket [{0},{1}]: {2} - {3}", bucket->row, bucket->column, StateOf(bucket), BlockingReasons(bucket));
    }
    LogInfo("SUMMARY: {0} reachable, {1} blocked", reachable, blocked);
}

void PathfindingDebugger::DebugVisualizeBucketPath(const Bucket* bucket) {
    if (!LevelBase::instance || !bucket || !BucketPathfinder::instance) return;
    const bool isFound = IsReachable(bucket);
    const Vector3 place = bucket->Position();
    // Goes straight to z = 0 at the bucket's own x and height. It shows whether a way exists, not
    // the cells that the way takes.
    DrawLine(place, {place.x, place.y, 0}, isFound ? pathColor : blockedColor);
    LogInfo("Bucket [{0},{1}] path to row 0: {2}", bucket->row, bucket->column, isFound ? "FOUND" : "NOT_FOUND");
}

void PathfindingDebugger::DebugPerformanceTest() {
    if (!LevelBase::instance) return;
    LogInfo("=== PATHFINDING PERFORMANCE TEST ===");
    // The list is built before the clock starts, so only the searches are timed.
    const std::vector<const Bucket*> buckets = Buckets();
    const auto start = std::chrono::steady_clock::now();
    // The answer is dropped on purpose; only the time spent on it counts.
    for (const Bucket* bucket : buckets) IsReachable(bucket);
    const auto elapsed =
        std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count();
    // Whole milliseconds, cut and not rounded: 3.9 ms counts as 3, which over 4 buckets gives an
    // average of 0.75.
    LogInfo("Tested {0} buckets in {1}ms", buckets.size(), elapsed);
    LogInfo("Average time per bucket: {0:F2}ms", float(elapsed) / float(buckets.size()));
}

void PathfindingTest::OnStart() {
    if (runTestOnStart) CallLater(2, [this] { RunPathfindingTest(); });
}

void PathfindingTest::RunPathfindingTest() {
    if (!LevelBase::instance) return LogError("LevelBase veya buckets null!");
    LogInfo("=== PATHFINDING TEST BAŞLADI ===");
    const std::vector<const Bucket*> buckets = Buckets();
    // Everything that isn't clickable counts as blocked, so the two numbers always add up to the
    // total.
    const int total = int(buckets.size()), clickable = int(std::ranges::count_if(buckets, &Bucket::isClickabe));
    LogInfo("=== TEST SONUÇLARI ===");
    LogInfo("Toplam Bucket: {0}", total);
    LogInfo("Tıklanabilir: {0}", clickable);
    LogInfo("Bloklu: {0}", total - clickable);
    LogInfo("Tıklanabilir Oranı: {0:F1}%", float(clickable) / float(total) * 100);
    if (!showDetailedResults) return;
    LogInfo("=== DETAYLI ANALİZ ===");
    // Lists the clickable buckets too, not just the blocked ones.
    for (const Bucket* bucket : buckets) LogInfo("{0}", AnalysisOf(bucket));
}
