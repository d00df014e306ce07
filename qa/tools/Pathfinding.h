// Two looks at the board of the running level, for developers. They change nothing, and write to the log.
#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// Draws which buckets can reach the front row, and tells why the others can't.
class PathfindingDebugger : public Component {
public:
    void DebugVisualizeAllBuckets();
    void DebugLogAllBucketsStatus();
    void DebugVisualizeGrid() {}
    void DebugVisualizeBucketPath(const Bucket* bucket);
    void DebugPerformanceTest();

    bool enableDebugLogs = false;               // a line for each bucket that is drawn
    bool enableVisualDebug = false;             // not read
    Color walkableColor{0, 1, 0, 1}, blockedColor{1, 0, 0, 1}, pathColor{0, 0, 1, 1};
    float debugLineDuration = 2;                // seconds

private:
    void DrawLine(Vector3 from, Vector3 to, Color color) const;
};

// Counts the buckets that can be tapped, and lists all that holds back each of the others.
class PathfindingTest : public Component {
public:
    void RunPathfindingTest();

    bool runTestOnStart = false, showDetailedResults = false;

protected:
    void OnStart() override;
};
