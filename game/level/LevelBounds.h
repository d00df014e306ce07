#pragma once
#include <string>

struct BucketData;
struct LevelData;

bool IsPlaced(const BucketData& data);          // a bucket or a tunnel stands there

// What a level may ask for. Records also come from remote configuration, and the builder trusts them: one number out
// of all measure would take the memory or the time of the whole game.
class LevelBounds {
public:
    static constexpr int MaxSide = 32;  // rows, columns, and cells that one element spans
    static constexpr int MaxPoints = 2000;  // of one belt
    static constexpr int MaxWaiting = 200;  // buckets in one element; cells of one path

    // Fills the record from remote text. Throws where it can't be read or played; the record is spoilt then.
    static void Read(const std::string& text, LevelData& record);
    static std::string LeaveOutFaults(LevelData& level);  // those out of bounds; what remains can be built
    // The list of an element that would never let go of a bucket, so that the level couldn't be won. Empty: none.
    static std::string FindStuckElement(const LevelData& level);
};
