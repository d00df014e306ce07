// Boxes that nothing would ever let go: their lock has no key, or the curtain over them counts more boxes than can
// leave before it opens. What may help counts as if it did, so that no level which can be won is refused.
#include "game/level/LevelBounds.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "game/board/obstacles/BoxCrate.h"
#include "game/level/LevelData.h"
#include <algorithm>
#include <climits>
#include <map>
#include <set>

namespace {
using Cell = std::pair<int, int>;               // (row, column)
using Counts = std::map<BallTypes, int>;

// What keeps boxes until enough of something has come.
struct Holder {
    // Picks the tally that Available compares with count. A holder that keeps Nothing stays closed
    // through the whole search.
    enum class Wants { Nothing, Boxes, BoxesOfColor, BoxesBeside, Keys };  // nothing opens the first

    const char* name;
    Wants wants = Wants::Nothing;
    int count = 0;
    BallTypes color = BallTypes::None;
    bool isLock = false;                        // the only one that a rope doesn't get a box out of
    std::vector<Cell> held = {}, beside = {};
    bool isOpen = false;
};

// The search state of one cell. It points into the level's own bucket list, so the level must stay
// alive and unchanged meanwhile.
struct Box {
    const BucketData* data = nullptr;
    bool isSprung = false;                      // by a send box, whatever holds it
    std::vector<Cell> tied = {};                // by ropes
    // Counters, not flags, because several holders can lie on one box, such as ice below a
    // curtain. It is free of them only when the last has opened.
    int locks = 0, covers = 0;                  // that are still closed
    bool hasLeft = false;
};

// Plays the level in its most favourable form: the constructor gathers boxes and holders, then
// Find lets boxes leave and holders open in turn until nothing changes. Whether a box has a way
// out or a slot to go to is not looked at. A holder still closed over a box then could not open in
// any real game either.
class HeldSearch {
public:
    explicit HeldSearch(const LevelData& level);
    std::string Find();

private:
    void AddBoxes();
    void AddInnerBoxes(const std::vector<BallTypes>& colors);
    void AddModifiers(const BucketData& data);
    void AddHangers();
    void AddCoveringBoxes();
    void Add(Holder holder);

    int Available(const Holder& holder) const;
    bool OpenSome();
    bool MayLeave(const Box& box) const;
    bool SomeLeave();
    bool IsNeeded(const Holder& holder) const;
    std::string Describe(const Holder& holder) const;
    std::string FindMissingKeys() const;

    const LevelData& level;
    std::map<Cell, Box> boxes;
    std::vector<Holder> holders;
    std::set<Cell> belts;                       // may take a box out from under a chain or a cage
    bool areCellsFilledAgain = false;           // by tunnels, belts and the like

    // Of those that have left, and of all that waits in tunnels, chests, gloves and lifts.
    int gone = 0, goneOfAnyColor = 0;
    Counts goneOfColor, keys;
};

// Looks a colour up without inserting it, which operator[] would do and a const map doesn't allow.
int CountOf(const Counts& counts, BallTypes color) {
    const auto found = counts.find(color);
    return found == counts.end() ? 0 : found->second;
}
}

// ---- what stands on the board, and what holds it

HeldSearch::HeldSearch(const LevelData& level) : level(level) {
    // Has to come first: Add drops every cell that has no entry in boxes, so holders added earlier
    // would be lost.
    AddBoxes();
    for (const BucketData& data : level.buckets) AddInnerBoxes(data.nestedBallTypes);
    for (const BoxingBoxData& glove : level.boxingBoxes) AddInnerBoxes(glove.nestedBallTypes);
    for (const BoxAreaData& chest : level.boxAreas) AddInnerBoxes(chest.nestedBallTypes);
    for (const ElevatorData& lift : level.elevators) {
        AddInnerBoxes(lift.bucketColors);
        // One more box per cell is counted on top of the listed colours, so the total is an upper
        // bound. A lift with four cells and four colours adds 8.
        AddInnerBoxes(std::vector(lift.positions.size(), lift.newBucketColor));
    }
    for (const auto* tiles : {&level.carriers, &level.directions})
        for (const CarrierData& tile : *tiles) belts.emplace(tile.row, tile.column);
    // At this point gone holds just the inner boxes, since no box of the board has left yet. Taken
    // after the search began, it would be true for nearly any level.
    areCellsFilledAgain = gone > 0 || !belts.empty();
    for (const auto& [cell, box] : boxes) AddModifiers(*box.data);
    AddHangers();
    AddCoveringBoxes();
}

void HeldSearch::AddBoxes() {
    const auto hasSender = [this](int id) {
        return std::ranges::any_of(
            level.buckets, [id](const BucketData& other) { return other.isSendBox && other.sendBoxId == id; });
    };
    // Ropes are read in a second loop because both ends must already be in boxes. A rope with an
    // end on a cell without a box is ignored.
    for (const BucketData& data : level.buckets)
        if (IsPlaced(data) && data.tunnelDirection == TunnelDirection::None)
            boxes[{data.row, data.column}] = {
                .data = &data, .isSprung = data.isSendBoxTarget && hasSender(data.sendBoxTargetId)};
    for (const BucketConnection& rope : level.bucketConnections) {
        const auto from = boxes.find({rope.fromRow, rope.fromColumn}), to = boxes.find({rope.toRow, rope.toColumn});
        if (from == boxes.end() || to == boxes.end()) continue;
        from->second.tied.push_back(to->first);
        to->second.tied.push_back(from->first);
    }
}

// Inner boxes count as gone from the start, though in play they come later. A tunnel with five of
// them already satisfies a crate that counts 5.
void HeldSearch::AddInnerBoxes(const std::vector<BallTypes>& colors) {
    gone += int(colors.size());
    for (BallTypes color : colors) goneOfColor[color]++;
}

// Drops the cells without a box, then raises one counter for each cell that remains; OpenSome
// lowers the same ones. A holder left with no cell is not stored, so held is never empty in
// holders.
void HeldSearch::Add(Holder holder) {
    std::erase_if(holder.held, [this](Cell cell) { return !boxes.contains(cell); });
    for (Cell cell : holder.held) (holder.isLock ? boxes[cell].locks : boxes[cell].covers)++;
    if (!holder.held.empty()) holders.push_back(std::move(holder));
}

void HeldSearch::AddModifiers(const BucketData& data) {
    // Rounds up to whole boxes, at least one: an iceCount of 100 gives 99 / 100 + 1 = 1, 101 gives
    // 2 and 250 gives 3.
    constexpr int unitsOfBox = 100;             // each that lands melts the ice a little
    const std::vector<Cell> held{{data.row, data.column}};
    if (data.isLock || data.isMultipleLock)
        Add({.name = "lock",
            .wants = Holder::Wants::Keys,
            .count = data.isMultipleLock ? std::max(data.multipleLockCount, 1) : 1,
            .color = data.isMultipleLock ? data.multipleLockColor : data.lockColor,
            .isLock = true,
            .held = held});
    if (data.isCrate)
        Add({.name = "crate", .wants = Holder::Wants::Boxes, .count = std::max(data.crateCount, 1), .held = held});
    if (data.isIce)
        Add({.name = "ice",
            .wants = Holder::Wants::Boxes,
            .count = std::max(data.iceCount - 1, 0) / unitsOfBox + 1,
            .held = held});
}

void HeldSearch::AddHangers() {
    for (const CurtainData& curtain : level.curtains) {
        if (!curtain.isActive) continue;
        Holder holder{.name = "curtain", .count = curtain.count};
        // A curtain with a count of 0 or less keeps Nothing and is reported as one that never
        // opens, if a box under it can't get out otherwise.
        if (curtain.count > 0) holder.wants = Holder::Wants::Boxes;
        for (Vector2Int cell : curtain.positions) holder.held.emplace_back(cell.x, cell.y);
        Add(holder);
    }
    for (const ChainData& chain : level.chains) {
        if (!chain.isActive || chain.positions.size() < 2) continue;
        // The two positions are opposite corners in either order. (2, 0) and (0, 1) become (0, 0)
        // and (2, 1), and the chain holds the boxes on those three rows and two columns.
        const Vector2Int first = glm::min(chain.positions[0], chain.positions[1]),
                         last = glm::max(chain.positions[0], chain.positions[1]);
        Holder holder{.name = "chain", .wants = Holder::Wants::Keys, .count = 1, .color = chain.groupBallType};
        for (const auto& [cell, box] : boxes)
            if (cell.first >= first.x && cell.first <= last.x && cell.second >= first.y && cell.second <= last.y &&
                !belts.contains(cell))
                holder.held.push_back(cell);
        Add(holder);
    }
    const Vector2Int size = level.GetLevelDimensions();
    const auto isOnBoard = [size](Vector2Int cell) {
        return std::min(cell.x, cell.y) >= 0 && cell.x < size.x && cell.y < size.y;
    };
    // A cage is a holder only if no cell of its path lies on the board; an empty path counts as
    // such. Other cages are taken to open.
    for (const CageData& cage : level.cages)
        if (std::ranges::none_of(cage.path, isOnBoard) && !belts.contains({cage.row, cage.column}))
            Add({.name = "cage without a path", .held = {{cage.row, cage.column}}});
}

void HeldSearch::AddCoveringBoxes() {
    const Vector2Int size = level.GetLevelDimensions();
    const auto add = [&](int row, int column, Holder holder) {
        // These boxes cover two by two cells from their top left one, so they need a further row
        // and column. On a board with 5 rows, row 3 is the last that fits.
        if (row < 0 || column < 0 || row + 1 >= size.x || column + 1 >= size.y) return;  // it isn't built
        holder.held = {{row, column}, {row, column + 1}, {row + 1, column}, {row + 1, column + 1}};
        // Collects the eight cells along the four sides, without the corners. For a box at (1, 1)
        // these are columns 1 and 2 of rows 0 and 3, and rows 1 and 2 of columns 0 and 3. Cells
        // off the board do no harm, as no box is found there.
        for (int i = 0; i < 2; i++)
            for (Cell cell : {Cell(row - 1, column + i), Cell(row + 2, column + i), Cell(row + i, column - 1),
                     Cell(row + i, column + 2)})
                holder.beside.push_back(cell);
        Add(holder);
    };
    for (const BoxCrateData& crate : level.boxCrates)
        add(crate.row, crate.column,
            {.name = "box crate", .wants = Holder::Wants::BoxesBeside, .count = BoxCrate::START_COUNT});
    for (const NumberBoxData& box : level.numberBoxes)
        add(box.row, box.column,
            {.name = "number box",
                .wants = box.number > 0 ? Holder::Wants::Boxes : Holder::Wants::Nothing,
                .count = box.number});
    for (const ColorBoxData& box : level.colorBoxes)
        add(box.row, box.column,
            {.name = "colour box",
                .wants = Holder::Wants::BoxesOfColor,
                .count = std::max(box.count, 1),
                .color = box.color});
}

// ---- the boxes leave, one after the other

int HeldSearch::Available(const Holder& holder) const {
    using enum Holder::Wants;
    switch (holder.wants) {
        case Boxes: return gone;
        // A box that may switch its colour counts for every colour, and once more for the one it
        // has now. This can only open a holder too early, never too late.
        case BoxesOfColor: return CountOf(goneOfColor, holder.color) + goneOfAnyColor;
        case Keys: return CountOf(keys, holder.color);
        case BoxesBeside:
            // Where cells are filled again, any number of boxes may leave beside the crate, so it
            // counts as satisfied. Otherwise each neighbouring cell gives one box at most.
            return areCellsFilledAgain ? INT_MAX : int(std::ranges::count_if(holder.beside, [this](Cell cell) {
                const auto found = boxes.find(cell);
                return found != boxes.end() && found->second.hasLeft;
            }));
        case Nothing: break;
    }
    return -1;
}

// Opens every holder whose count is reached. Keys are not used up here: one red key opens all red
// locks that count 1, and FindMissingKeys does the sum afterwards.
bool HeldSearch::OpenSome() {
    bool hasOpened = false;
    for (Holder& holder : holders) {
        if (holder.isOpen || holder.wants == Holder::Wants::Nothing || Available(holder) < holder.count) continue;
        hasOpened = holder.isOpen = true;
        for (Cell cell : holder.held) (holder.isLock ? boxes[cell].locks : boxes[cell].covers)--;
    }
    return hasOpened;
}

// A spring beats everything. Otherwise no lock may be left, and either nothing covers the box or a
// box roped to it is uncovered.
bool HeldSearch::MayLeave(const Box& box) const {
    const auto isFree = [this](Cell cell) { return boxes.at(cell).covers == 0; };
    return box.isSprung || (box.locks == 0 && (box.covers == 0 || std::ranges::any_of(box.tied, isFree)));
}

// One pass over the board. A box is marked and tallied once, and a multibox adds 2 to gone.
bool HeldSearch::SomeLeave() {
    bool hasAnyLeft = false;
    for (auto& [cell, box] : boxes) {
        if (box.hasLeft || !MayLeave(box)) continue;
        hasAnyLeft = box.hasLeft = true;
        gone += box.data->isMultibox ? 2 : 1;
        goneOfColor[box.data->color]++;
        goneOfAnyColor += box.data->isSwitchColor;
        if (box.data->isKey) keys[box.data->keyColor]++;
    }
    return hasAnyLeft;
}

std::string HeldSearch::Find() {
    // Ends because a box leaves once and a holder opens once, and neither is undone. With three
    // free boxes and a crate that counts 2, the three leave, the crate opens, its box leaves, and
    // the next round finds nothing.
    while (SomeLeave() || OpenSome()) {
    }
    // A closed holder is no problem if ropes or springs got all its boxes out. The first other one
    // is reported, and the sum of the keys matters only when there is none.
    for (const Holder& holder : holders)
        if (!holder.isOpen && std::ranges::any_of(holder.held, [this](Cell cell) { return !boxes[cell].hasLeft; }))
            return Describe(holder);
    return FindMissingKeys();
}

// ---- what is wrong

std::string HeldSearch::Describe(const Holder& holder) const {
    using enum Holder::Wants;
    const auto [row, column] = holder.held.front();
    const std::string which = Format("The {0} on cell {1} {2}", holder.name, row, column);
    if (holder.wants == Nothing) return which + " never opens";
    std::string wanted = holder.wants == Keys ? "keys" : "boxes";
    if (holder.wants == Keys || holder.wants == BoxesOfColor) wanted = EnumName(holder.color) + " " + wanted;
    return Format("{0} waits for {1}. It counts {2}, but only {3} can leave first", which, wanted, holder.count,
        Available(holder));
}

// A chain also falls once ropes and springs have got all its boxes out.
bool HeldSearch::IsNeeded(const Holder& holder) const {
    // True if some held box depends on this holder: it has no spring, and no rope, which helps
    // against a chain but not against a lock.
    return std::ranges::any_of(holder.held, [&](Cell cell) {
        const Box& box = boxes.at(cell);
        return !box.isSprung && (holder.isLock || box.tied.empty());
    });
}

// Each key opens one lock.
std::string HeldSearch::FindMissingKeys() const {
    Counts wanted;
    // Runs after the search, when keys holds each key that can be reached. Two red locks and one
    // red key pass the search, since both opened, but fail here with 2 wanted and 1 there.
    for (const Holder& holder : holders)
        if (holder.wants == Holder::Wants::Keys && IsNeeded(holder)) wanted[holder.color] += holder.count;
    for (const auto& [color, count] : wanted)
        if (CountOf(keys, color) < count)
            return Format("Locks and chains wait for {0} keys. They count {1}, but there are only {2}", EnumName(color),
                count, CountOf(keys, color));
    return "";
}

std::string LevelBounds::FindHeldBox(const LevelData& level) { return HeldSearch(level).Find(); }
