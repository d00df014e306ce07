// Elements that wait for a cell to empty which never does.
#include "game/level/LevelBounds.h"
#include "game/board/obstacles/ElevatorBase.h"
#include "game/board/obstacles/LightBlocker.h"
#include "game/level/LevelData.h"
#include <algorithm>
#include <set>

namespace {
// Plays nothing through: the constructor sorts the cells into sets by what may happen on them, and
// each test asks whether the cell that an element waits for is in the right ones. A cell in none
// of them is treated as a wall. Holders that open late are left to the other search, so a bucket
// on the board counts as one that may leave.
class StuckSearch {
public:
    explicit StuckSearch(const LevelData& level);
    std::string Find() const;

private:
    using Cells = std::set<std::pair<int, int>>;                // (row, column)
    static bool Has(const Cells& cells, Vector2Int cell) { return cells.contains({cell.x, cell.y}); }
    bool IsOnBoard(Vector2Int cell) const;
    void Add(Cells& cells, Vector2Int cell) const;
    template <class Record> void AddAll(Cells& cells, const std::vector<Record>& records) const;

    // This one also accepts a cell that is free or becomes free without a bucket. MayBeLeft is
    // stricter: a bucket has to go away from there, so an open cell counts only if something can
    // bring one onto it.
    bool MayEmpty(Vector2Int cell) const;       // or is open already
    bool MayBeLeft(Vector2Int cell) const;      // by a bucket
    template <class Holder> bool HoldsForGood(const Holder& holder) const;

    bool PointsAtWall(const ArrowBoxData& arrow) const;
    bool StaysPinned(const BucketData& bucket) const;
    bool StaysRed(const LightData& light) const;
    bool StaysTied(const ChainBoxData& ring) const;
    bool StaysBelow(const ElevatorData& lift) const;

    const LevelData& level;
    // Declared before the sets and set from the level first, because Add checks each cell against
    // it while the constructor fills them.
    const Vector2Int board;                     // rows, columns
    Cells buckets, tunnels;
    Cells lifted, liftedTwice;                  // where a lift brings one, and where another does so, too
    Cells opening;                              // other cells without a bucket that are no wall, or not for good
    Cells moved;                                // whose bucket a mover takes along
    bool hasMovers = false;                     // that bring buckets onto open cells
};
}

// ---- the board

bool StuckSearch::IsOnBoard(Vector2Int cell) const {
    return std::min(cell.x, cell.y) >= 0 && cell.x < board.x && cell.y < board.y;
}

// Cells off the board never get into a set, so a later lookup of one fails and it counts as a wall
// without a test of its own.
void StuckSearch::Add(Cells& cells, Vector2Int cell) const {
    if (IsOnBoard(cell)) cells.emplace(cell.x, cell.y);
}

template <class Record> void StuckSearch::AddAll(Cells& cells, const std::vector<Record>& records) const {
    for (const Record& record : records) {
        // Records with an isActive flag are skipped when it is off; types without the flag are all
        // taken.
        if constexpr (requires { record.isActive; })
            if (!record.isActive) continue;
        Add(cells, {record.row, record.column});
    }
}

StuckSearch::StuckSearch(const LevelData& level) : level(level), board(level.GetLevelDimensions()) {
    for (const BucketData& data : level.buckets) {
        if (!IsPlaced(data)) continue;
        Add(data.tunnelDirection == TunnelDirection::None ? buckets : tunnels, {data.row, data.column});
    }
    // The first active lift over a cell enters it in lifted, the next finds it there and enters it
    // in liftedTwice.
    for (const ElevatorData& lift : level.elevators)
        for (Vector2Int cell : lift.positions)
            if (lift.isActive) Add(Has(lifted, cell) ? liftedTwice : lifted, cell);
    // Belt cells go into both sets: the belt carries off the bucket on them, and the cell itself
    // is no wall.
    AddAll(moved, level.carriers);
    AddAll(moved, level.directions);
    AddAll(opening, level.carriers);
    AddAll(opening, level.directions);
    AddAll(opening, level.boxingBoxes);
    AddAll(opening, level.boxAreas);
    // Must stand between these calls: so far opening holds just belts, gloves and chests, which
    // bring buckets. The elements added below open cells without bringing any, and would make it
    // true by mistake.
    hasMovers = !tunnels.empty() || !moved.empty() || !opening.empty();
    AddAll(opening, level.lights);
    AddAll(opening, level.lines);
    AddAll(opening, level.rainbowMoves);
    AddAll(opening, level.barriers);
    AddAll(opening, level.candyBoxes);
    AddAll(opening, level.cages);
    // Adds the cells that the pin reaches over, without its own. From (2, 0) with a step of (0, 1)
    // and a pinNumber of 3 these are (2, 1), (2, 2) and (2, 3).
    for (const PinData& pin : level.pins)
        for (int part = 1; part <= pin.pinNumber; part++)
            Add(opening, Vector2Int(pin.row, pin.column) + part * StepOf(pin.direction));
}

bool StuckSearch::MayEmpty(Vector2Int cell) const {
    return Has(buckets, cell) || Has(lifted, cell) || Has(opening, cell);
}
bool StuckSearch::MayBeLeft(Vector2Int cell) const {
    return Has(buckets, cell) || Has(lifted, cell) || (hasMovers && Has(opening, cell));
}

// ---- what waits for a cell

// A rope or the spring of a send box gets its bucket out all the same.
template <class Holder> bool StuckSearch::HoldsForGood(const Holder& holder) const {
    const Vector2Int cell(holder.row, holder.column);
    const auto isRoped = [cell](const BucketConnection& rope) {
        return cell == Vector2Int(rope.fromRow, rope.fromColumn) || cell == Vector2Int(rope.toRow, rope.toColumn);
    };
    const auto isTarget = [&](const BucketData& bucket) {
        return bucket.isSendBoxTarget && cell == Vector2Int(bucket.row, bucket.column) &&
               std::ranges::any_of(level.buckets, [&](const BucketData& sender) {
                   return sender.isSendBox && sender.sendBoxId == bucket.sendBoxTargetId;
               });
    };
    return Has(buckets, cell) && std::ranges::none_of(level.bucketConnections, isRoped) &&
           std::ranges::none_of(level.buckets, isTarget);
}

// The neighbouring cell decides. If the arrow's own bucket can get away by rope or spring, the
// wall doesn't matter.
bool StuckSearch::PointsAtWall(const ArrowBoxData& arrow) const {
    return HoldsForGood(arrow) &&
           !MayEmpty(Vector2Int(arrow.row, arrow.column) + ArrowBoxData::GetDelta(arrow.direction));
}

// It watches the cell two steps ahead.
bool StuckSearch::StaysPinned(const BucketData& bucket) const {
    // From (3, 3) with a step of (0, 1) the watched cell is (3, 5). A step of (0, 0) would make it
    // the bucket's own cell, so such a pin is passed over, and so is a bucket that a belt carries
    // off.
    const Vector2Int own(bucket.row, bucket.column), step = StepOf(bucket.pinBucketDirection);
    return bucket.isPinBucket && step != Vector2Int(0, 0) && HoldsForGood(bucket) && !Has(moved, own) &&
           !MayBeLeft(own + 2 * step);
}

// With its whole group.
bool StuckSearch::StaysRed(const LightData& light) const {
    const auto isHeldForGood = [&](const LightData& other) {
        return other.groupId == light.groupId && HoldsForGood(other) && !Has(moved, {other.row, other.column});
    };
    // One watched cell that can't empty keeps the light red. That matters only if some light of
    // the group, not necessarily this one, has a bucket below it with no other way out.
    return IsOnBoard({light.row, light.column}) &&
           !std::ranges::all_of(LightBlocker::WatchedCells(light), [&](Vector2Int cell) { return MayEmpty(cell); }) &&
           std::ranges::any_of(level.lights, isHeldForGood);
}

// A link breaks when the bucket that it is tied to leaves. A ring without links stays, too.
bool StuckSearch::StaysTied(const ChainBoxData& ring) const {
    const Vector2Int middle(ring.ringRow, ring.ringColumn);
    // The temporary BucketData just carries the ring's cell into HoldsForGood. A ring with no
    // linked positions at all is not reported, unlike one whose positions all prove unusable
    // below.
    if (!HoldsForGood(BucketData{.row = middle.x, .column = middle.y}) || Has(moved, middle) ||
        ring.linkedPositions.empty())
        return false;
    int links = 0;
    for (Vector2Int cell : ring.linkedPositions) {
        const Vector2Int away = glm::abs(cell - middle);
        // Keeps the eight neighbours, diagonals included: a distance of (1, 1) passes, while (0,
        // 2) and the ring's own cell (0, 0) are skipped.
        if (!IsOnBoard(cell) || std::max(away.x, away.y) != 1) continue;
        // One link to a neighbour without a bucket is enough to hold the ring, whatever the other
        // links do.
        if (!Has(buckets, cell)) return true;
        links++;
    }
    return links == 0;
}

// It comes up when the last bucket above it has left, and needs a cell for each that it brings. Below a tunnel there is
// none.
bool StuckSearch::StaysBelow(const ElevatorData& lift) const {
    const auto isTunnel = [this](Vector2Int cell) { return Has(tunnels, cell); };
    if (!lift.isActive || lift.positions.empty() || std::ranges::any_of(lift.positions, isTunnel)) return false;
    // The set drops repeated cells and those off the board, so its size is the number of usable
    // cells. A 2 by 2 lift with three of them is stuck.
    Cells cells;
    for (Vector2Int cell : lift.positions) Add(cells, cell);
    const Vector2Int size = ElevatorBase::SizeOf(lift);
    // With enough cells, one where a bucket may leave is sufficient. The lift's own cells are all
    // in lifted, so the test uses liftedTwice; otherwise each lift would seem to free itself.
    return size.x * size.y > int(cells.size()) || std::ranges::none_of(cells, [&](const auto& cell) {
        return buckets.contains(cell) || (hasMovers && opening.contains(cell)) || liftedTwice.contains(cell);
    });
}

std::string StuckSearch::Find() const {
    // Runs one member test over one list. The record type of the list has to match the parameter
    // of the test.
    const auto any = [this](const auto& records, auto test) {
        return std::ranges::any_of(records, [&](const auto& record) { return (this->*test)(record); });
    };
    // The first kind of element that is stuck gives the message, and an empty string means that
    // none is.
    if (any(level.arrowBoxes, &StuckSearch::PointsAtWall)) return "An arrow points where no box ever leaves";
    if (any(level.buckets, &StuckSearch::StaysPinned)) return "A pencil waits for a cell that no box ever leaves";
    if (any(level.lights, &StuckSearch::StaysRed)) return "A light watches a cell that no box ever leaves";
    if (any(level.chainBoxes, &StuckSearch::StaysTied)) return "A chain ring is tied to no box that leaves";
    return any(level.elevators, &StuckSearch::StaysBelow) ? "A lift waits below cells that never empty" : "";
}

std::string LevelBounds::FindStuckElement(const LevelData& level) { return StuckSearch(level).Find(); }
