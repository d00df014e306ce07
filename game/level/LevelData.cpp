#include "game/level/LevelData.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "game/conveyor/boosters/BoosterTypes.h"
#include "game/level/LevelBounds.h"

RECORD_TABLE(BucketData, FIELD(row), FIELD(column), FIELD(color), FIELD(isHidden), FIELD(isIce), FIELD(iceCount),
    FIELD(isCrate), FIELD(crateCount), FIELD(isBomb), FIELD(bombCount), FIELD(isLock), FIELD(lockColor), FIELD(isKey),
    FIELD(keyColor), FIELD(isElevator), FIELD(elevatorColor), FIELD(isToggle), FIELD(switchState), FIELD(isChain),
    FIELD(count), FIELD(isSwitchColor), FIELD(switchColorID), FIELD(isHalf), FIELD(halfValue), FIELD(tunnelDirection),
    FIELD(nestedBallTypes), FIELD(isMultibox), FIELD(multiboxColor), FIELD(isPaint), FIELD(paintCount), FIELD(isLittle),
    FIELD(isAvailableBox), FIELD(isObstacle), FIELD(isMultipleLock), FIELD(multipleLockCount), FIELD(multipleLockColor),
    FIELD(isPinBucket), FIELD(pinBucketDirection), FIELD(isSendBox), FIELD(sendBoxDirection), FIELD(sendBoxId),
    FIELD(isSendBoxTarget), FIELD(sendBoxTargetId));
RECORD_TABLE(PinData, FIELD(row), FIELD(column), FIELD(direction), FIELD(pinNumber));
RECORD_TABLE(CandyBoxData, FIELD(row), FIELD(column), FIELD(direction), FIELD(candyNumber));
RECORD_TABLE(CurtainData, FIELD(positions), FIELD(isActive), FIELD(count));
RECORD_TABLE(ChainData, FIELD(positions), FIELD(isActive), FIELD(chainName), FIELD(groupBallType),
    FIELD(chainGridCount), FIELD(chainSpacing));
RECORD_TABLE(BoxingBoxData, FIELD(row), FIELD(column), FIELD(nestedBallTypes), FIELD(isActive));
RECORD_TABLE(ElevatorData, FIELD(positions), FIELD(isActive), FIELD(width), FIELD(height), FIELD(is2x2),
    FIELD(newBucketColor), FIELD(bucketColors));
RECORD_TABLE(CarrierData, FIELD(row), FIELD(column), FIELD(direction), FIELD(specialMarker), FIELD(isActive));
RECORD_TABLE(BarrierData, FIELD(row), FIELD(column), FIELD(isToggled));
RECORD_TABLE(LightData, FIELD(row), FIELD(column), FIELD(groupId), FIELD(watchMask), FIELD(watchRowDelta),
    FIELD(watchColumnDelta));
RECORD_TABLE(LineData, FIELD(row), FIELD(column), FIELD(eulerY));
RECORD_TABLE(BoxAreaData, FIELD(row), FIELD(column), FIELD(nestedBallTypes), FIELD(checkArea));
RECORD_TABLE(CompassData, FIELD(row), FIELD(column), FIELD(direction));
RECORD_TABLE(ArrowBoxData, FIELD(row), FIELD(column), FIELD(direction));
RECORD_TABLE(RainbowMoveData, FIELD(row), FIELD(column));
RECORD_TABLE(ChainBoxData, FIELD(ringRow), FIELD(ringColumn), FIELD(linkedPositions));
RECORD_TABLE(CageData, FIELD(row), FIELD(column), FIELD(path));
RECORD_TABLE(BoxCrateData, FIELD(row), FIELD(column));
RECORD_TABLE(NumberBoxData, FIELD(row), FIELD(column), FIELD(number));
RECORD_TABLE(ColorBoxData, FIELD(row), FIELD(column), FIELD(color), FIELD(count));
RECORD_TABLE(BucketConnection, FIELD(fromRow), FIELD(fromColumn), FIELD(toRow), FIELD(toColumn));
RECORD_TABLE(ColorCount, FIELD(name), FIELD(color), FIELD(isHidden), FIELD(count));
RECORD_TABLE(TypeCreator, FIELD(BallTypes), FIELD(ballCount), FIELD(isHidden));
RECORD_TABLE(TutorialStage, FIELD(stageName), FIELD(instruction), FIELD(targetPos), FIELD(targetButton),
    FIELD(handRotation), FIELD(completeOnBoosterUse), FIELD(clickableBuckets));
RECORD_TABLE(LevelData, FIELD(difficulty), FIELD(buckets), FIELD(pins), FIELD(candyBoxes), FIELD(curtains),
    FIELD(chains), FIELD(boxingBoxes), FIELD(elevators), FIELD(carriers), FIELD(directions), FIELD(barriers),
    FIELD(lights), FIELD(lines), FIELD(boxAreas), FIELD(compasses), FIELD(arrowBoxes), FIELD(rainbowMoves),
    FIELD(chainBoxes), FIELD(cages), FIELD(boxCrates), FIELD(numberBoxes), FIELD(colorBoxes), FIELD(lineList),
    FIELD(bucketConnections), FIELD(colorCounts), FIELD(conveyorName), FIELD(conveyorPointsCount),
    FIELD(rightConveyorPointsCount), FIELD(leftConveyorPointsCount), FIELD(rightConveyorFollowerStartValue),
    FIELD(leftConveyorFollowerStartValue), FIELD(typeCreators), FIELD(rightTypeCreators), FIELD(leftTypeCreators),
    FIELD(cameraPosition), FIELD(cameraRotation), FIELD(orthographicSize), FIELD(groundColor), FIELD(hasTutorial),
    FIELD(hasHiddenBallTutorial), FIELD(tutorialHandWorldPosition), FIELD(tutorialText), FIELD(tutorialStages),
    FIELD(lesson), FIELD(lessonCell), FIELD(lessonTap), FIELD(IsFixedForceToJson));

bool BoxAreaData::IsCheckedLocal(int localRow, int localColumn) const {
    const bool isInside = localRow >= 0 && localRow < 3 && localColumn >= 0 && localColumn < 3;
    return isInside && (int(checkArea) >> (localRow * 3 + localColumn) & 1);
}
bool BoxAreaData::IsChecked(int boardRow, int boardColumn) const {
    return IsCheckedLocal(boardRow - row + 1, boardColumn - column + 1);
}

BoosterTypes TargetButtonExtension::ToBooster(targetButton button) {
    switch (button) {
        case targetButton::MoveBucket:
        case targetButton::Picker: return BoosterTypes::MoveBlockedBucket;
        case targetButton::FillBucket: return BoosterTypes::FillABucket;
        case targetButton::Shuffle: return BoosterTypes::Shuffle;
        case targetButton::Stash: return BoosterTypes::Stash;
        case targetButton::Mania: return BoosterTypes::Mania;
        default: return BoosterTypes::ExtraSlot;
    }
}

Vector2Int ArrowBoxData::GetDelta(Direction direction) {
    switch (direction) {
        case Direction::Up: return {-1, 0};
        case Direction::Down: return {1, 0};
        case Direction::Left: return {0, -1};
        case Direction::Right: return {0, 1};
    }
    return {0, 0};
}

void LevelData::ResetData() {
    std::string keptName = std::move(name);
    *this = {};
    name = std::move(keptName);
}

bool IsPlaced(const BucketData& data) {
    if (data.isChain) return false;
    return data.tunnelDirection != TunnelDirection::None || data.color != BallTypes::None || data.isHidden ||
           data.isIce || data.isBomb || data.isLock || data.isKey || data.isToggle || data.isSwitchColor ||
           data.isObstacle;
}

// Elements that buckets or other elements always surround (elevators, carriers, loops, curtains, chain rings)
// don't widen the board.
Vector2Int LevelData::GetLevelDimensions(bool forCreator) const {
    Vector2Int last{0, 0};
    const auto include = [&](int row, int column) { last = glm::max(last, Vector2Int(row, column)); };
    const auto includeAll = [&](const auto& elements, int reach = 0) {
        for (const auto& element : elements) include(element.row + reach, element.column + reach);
    };
    for (const BucketData& bucket : buckets)
        if (IsPlaced(bucket)) include(bucket.row, bucket.column);
    includeAll(pins);
    includeAll(candyBoxes);
    includeAll(boxingBoxes);
    includeAll(barriers);
    includeAll(lights);
    includeAll(lines);
    includeAll(boxAreas);
    includeAll(cages);
    includeAll(compasses);
    includeAll(arrowBoxes);
    includeAll(rainbowMoves);
    includeAll(colorBoxes, 1);
    if (forCreator) {
        includeAll(boxCrates, 1);
        includeAll(numberBoxes, 1);
        for (const ChainData& chain : chains)
            for (Vector2Int cell : chain.positions) include(cell.x, cell.y);
    }
    return last + 1;
}

std::string LevelData::ExportNonDefaultUsingJsonUtility(const LevelData& config, const LevelData* defaultData) {
    if (!defaultData) defaultData = GetOrCreateDefaultLevelDataAsset();
    if (defaultData) return ToJsonChanges(config, *defaultData);
    LogWarning("Warning: Could not find DefaultLevelData");
    return "";
}

const LevelData* LevelData::GetOrCreateDefaultLevelDataAsset() {
    return static_cast<const LevelData*>(FindAsset(typeid(LevelData), "DefaultLevelData"));
}
