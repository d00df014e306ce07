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
    // Why nobody could win the level, however well they play, in words for its author. Empty: somebody could.
    static std::string WhyUnwinnable(const LevelData& level);

private:
    static std::string FindMissingBalls(const LevelData& level);
    static std::string FindStuckElement(const LevelData& level);  // one that waits for a cell
    static std::string FindHeldBox(const LevelData& level);
};
