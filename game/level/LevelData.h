#pragma once
#include "engine/base/Math.h"
#include "engine/base/Ref.h"
#include "game/level/BallTypes.h"
#include "game/level/Directions.h"
#include <string>
#include <vector>

class Object;
enum class BoosterTypes : int32_t;

// The records of a level file. Row 0 is the front row, through which buckets leave the board;
// a cell in a list is a pair (x = row, y = column). A field's name is its key in the file.

enum class LevelColor : int32_t { Default, Brown, Green, Yellow, Pink, Purple, Lilac, Dark, Grey, Hard, SuperHard };

// The booster button that a tutorial stage points at.
enum class targetButton : int32_t { None, AddSpace, MoveBucket, FillBucket, Picker, Shuffle, Stash, Mania };
class TargetButtonExtension {
public:
    static BoosterTypes ToBooster(targetButton button);         // the one behind it
};

// One cell that holds a bucket or a tunnel. Without a colour, a modifier and a tunnel it is empty.
struct BucketData {
    int row = 0, column = 0;
    BallTypes color = BallTypes::None;
    bool isHidden = false;
    bool isIce = false;
    int iceCount = 0;
    bool isCrate = false;
    int crateCount = 0;
    bool isBomb = false;
    int bombCount = 0;
    bool isLock = false;
    BallTypes lockColor = BallTypes::None;
    bool isKey = false;
    BallTypes keyColor = BallTypes::None;
    bool isElevator = false;                    // this and its colour only tell the analytics
    BallTypes elevatorColor = BallTypes::None;
    bool isToggle = false;
    bool switchState = false;                   // the toggle starts closed
    bool isChain = false;                       // no bucket of its own: the cell belongs to a chain
    int count = 0;                              // not read
    bool isSwitchColor = false;
    int switchColorID = 0;                      // two buckets with the same id swap colours
    bool isHalf = false;
    bool halfValue = false;                     // the other half
    TunnelDirection tunnelDirection = TunnelDirection::None;    // set: the cell is a tunnel that faces this way
    std::vector<BallTypes> nestedBallTypes;     // buckets in the tunnel, first out first
    bool isMultibox = false;
    BallTypes multiboxColor = BallTypes::None;  // of the inner bucket
    bool isPaint = false;
    int paintCount = 0;
    bool isLittle = false;
    bool isAvailableBox = false;
    bool isObstacle = false;                    // an obstacle block waits below
    bool isMultipleLock = false;
    int multipleLockCount = 0;
    BallTypes multipleLockColor = BallTypes::None;
    bool isPinBucket = false;
    PinDirection pinBucketDirection = PinDirection::None;
    bool isSendBox = false;
    PinDirection sendBoxDirection = PinDirection::None;
    int sendBoxId = 0;
    bool isSendBoxTarget = false;
    int sendBoxTargetId = 0;
};

struct PinData {
    int row = 0, column = 0;
    PinDirection direction = PinDirection::None;
    int pinNumber = 0;                          // of parts, one a cell
};

struct CandyBoxData {
    int row = 0, column = 0;
    PinDirection direction = PinDirection::None;
    int candyNumber = 0;                        // of pieces, one a cell
};

struct CurtainData {
    std::vector<Vector2Int> positions;
    bool isActive = true;
    int count = 1;                              // buckets to be cleared before it opens
};

struct ChainData {
    std::vector<Vector2Int> positions;          // the first two are corners of the chained rectangle
    bool isActive = true;
    std::string chainName = "CH1";
    BallTypes groupBallType = BallTypes::None;  // of the key that opens it
    int chainGridCount = 1;                     // not read
    float chainSpacing = 0.5f;                  // the heads stand this much further apart
};

struct BoxingBoxData {
    int row = 0, column = 0;
    std::vector<BallTypes> nestedBallTypes;     // in the order they are thrown
    bool isActive = true;
};

struct ElevatorData {
    std::vector<Vector2Int> positions;
    bool isActive = true;
    int width = 2, height = 1;
    bool is2x2 = false;
    BallTypes newBucketColor = BallTypes::Red;  // of each waiting bucket beyond bucketColors
    std::vector<BallTypes> bucketColors;
};

// A belt tile of a carrier line or of a direction loop.
struct CarrierData {
    int row = 0, column = 0;
    CarrierDirection direction = CarrierDirection::None;
    std::string specialMarker;                  // not read
    bool isActive = true;
};

struct BarrierData {
    int row = 0, column = 0;
    bool isToggled = false;                     // starts raised
};

struct LightData {
    int row = 0, column = 0;
    int groupId = 0;
    int watchMask = 0;                          // 1 front, 2 back, 4 right, 8 left neighbour
    int watchRowDelta = 0, watchColumnDelta = 0;    // what older levels have instead of the mask
};

struct LineData {
    int row = 0, column = 0;
    float eulerY = 0;                           // degrees
};

struct BoxAreaData {
    // Neighbours as bits; 16 would be the box itself.
    enum class Area : int32_t {
        LeftTop = 1,
        Top = 2,
        RightTop = 4,
        LeftMiddle = 8,
        RightMiddle = 32,
        LeftBottom = 64,
        Bottom = 128,
        RightBottom = 256
    };

    int row = 0, column = 0;
    std::vector<BallTypes> nestedBallTypes;     // in the order they are thrown
    Area checkArea = Area(-1);                  // all of them

    bool IsCheckedLocal(int localRow, int localColumn) const;   // within the square of 3 x 3: 0 to 2
    bool IsChecked(int boardRow, int boardColumn) const;
};

struct CompassData {
    enum class Direction : int32_t { Forward, Right, Backward, Left };

    int row = 0, column = 0;
    Direction direction = Direction::Forward;
};

struct ArrowBoxData {
    enum class Direction : int32_t { Up, Down, Left, Right };

    int row = 0, column = 0;
    Direction direction = Direction::Up;

    static Vector2Int GetDelta(Direction direction);            // (row, column); none for an unknown one
};

struct RainbowMoveData {
    int row = 0, column = 0;
};

struct ChainBoxData {
    int ringRow = 0, ringColumn = 0;
    std::vector<Vector2Int> linkedPositions;    // neighbours of the ring, corners too
};

struct CageData {
    int row = 0, column = 0;
    std::vector<Vector2Int> path;               // after the start cell, to which it returns
};

// These three cover the cells from (row, column) to (row + 1, column + 1).
struct BoxCrateData {
    int row = 0, column = 0;
};
struct NumberBoxData {
    int row = 0, column = 0;
    int number = 0;
};
struct ColorBoxData {
    int row = 0, column = 0;
    BallTypes color = BallTypes::None;
    int count = 0;
};

// A rope between two buckets.
struct BucketConnection {
    int fromRow = 0, fromColumn = 0, toRow = 0, toColumn = 0;
};

// Balls of one colour in the whole level, for the analytics only.
struct ColorCount {
    std::string name;
    BallTypes color = BallTypes::None;
    bool isHidden = false;
    int count = 0;
};

// A run of balls on a belt. A ball fills 5 of the 100 units of a bucket.
struct TypeCreator {
    ::BallTypes BallTypes = ::BallTypes::None;
    int ballCount = 0;                          // belt points that the run fills
    bool isHidden = false;
};

// One step of a tutorial as the level file tells it; TutorialManager plays VroskTemplate::TutorialStage.
struct TutorialStage {
    std::string stageName = "New Stage";
    std::string instruction;                    // key in the texts
    Vector3 targetPos{0};                       // of the hand, in the world
    ::targetButton targetButton = ::targetButton::None;
    Vector3 handRotation{0};                    // degrees
    bool completeOnBoosterUse = false;          // else a tap on a bucket completes it
    std::vector<Vector2Int> clickableBuckets;
};

// One level: the board with its elements, the belts with their balls, camera, ground and tutorial.
// Read from content/levels and kept for the process; only the start-up hub's default record changes.
struct LevelData {
    enum class Difficulty : int32_t { Easy, Medium, Hard, VeryHard };

    std::string name;                           // of its file; no part of the level's text

    Difficulty difficulty = Difficulty::Easy;
    std::vector<BucketData> buckets;
    std::vector<PinData> pins;
    std::vector<CandyBoxData> candyBoxes;
    std::vector<CurtainData> curtains;
    std::vector<ChainData> chains;
    std::vector<BoxingBoxData> boxingBoxes;
    std::vector<ElevatorData> elevators;
    std::vector<CarrierData> carriers;
    std::vector<CarrierData> directions;
    std::vector<BarrierData> barriers;
    std::vector<LightData> lights;
    std::vector<LineData> lines;
    std::vector<BoxAreaData> boxAreas;
    std::vector<CompassData> compasses;
    std::vector<ArrowBoxData> arrowBoxes;
    std::vector<RainbowMoveData> rainbowMoves;
    std::vector<ChainBoxData> chainBoxes;
    std::vector<CageData> cages;
    std::vector<BoxCrateData> boxCrates;
    std::vector<NumberBoxData> numberBoxes;
    std::vector<ColorBoxData> colorBoxes;
    std::vector<Ref<Object>> lineList;          // an aid of level authors; the game doesn't read it
    std::vector<BucketConnection> bucketConnections;
    std::vector<ColorCount> colorCounts;
    std::string conveyorName;                   // template of the belt, below "Conveyors/" or "Conveyors_New/"
    int conveyorPointsCount = 3;                // the runs of the main belt must add up to exactly this
    int rightConveyorPointsCount = 3;
    int leftConveyorPointsCount = 3;
    float rightConveyorFollowerStartValue = 0.01f;      // this and the left one aren't read: arms know their own
    float leftConveyorFollowerStartValue = 0.01f;
    std::vector<TypeCreator> typeCreators;      // in belt order
    std::vector<TypeCreator> rightTypeCreators;
    std::vector<TypeCreator> leftTypeCreators;
    Vector3 cameraPosition{0, 11.44f, -7.51f};
    Vector3 cameraRotation{50, 0, 0};           // degrees
    float orthographicSize = 6.2f;
    LevelColor groundColor = LevelColor::Default;
    bool hasTutorial = false;
    bool hasHiddenBallTutorial = false;
    Vector3 tutorialHandWorldPosition{0};
    std::string tutorialText;                   // not read
    std::vector<TutorialStage> tutorialStages;
    std::string lesson;                         // key in the texts: one line on what is new here; no tutorial
    Vector2 lessonCell{0};                      // x = row, y = column, or between cells: where it lies, in a ring
    Vector2Int lessonTap{-1, -1};               // the box that the hand taps meanwhile; none: the one in the ring
    bool IsFixedForceToJson = false;            // the level list carries this level's whole text

    void ResetData();                           // every field as constructed; the name stays
    Vector2Int GetLevelDimensions(bool forCreator = false) const;       // (rows, columns)

    // The level's text: only what differs from the default record, without white space. None: the
    // resource "DefaultLevelData"; empty when that is missing.
    static std::string ExportNonDefaultUsingJsonUtility(
        const LevelData& config, const LevelData* defaultData = nullptr);
    static const LevelData* GetOrCreateDefaultLevelDataAsset();         // none when its file is missing
};
