// Names of the game that many headers mention; include this instead of their headers.
// Frozen: a line here recompiles the whole game. Declare a new class in the header that uses it.
#pragma once
#include "engine/base/Ref.h"
#include "engine/fwd.h"
#include "game/level/BallTypes.h"

// Of the engine, beside those in engine/fwd.h.
class Sequence;
class Animator;                                 // plays named clips; has triggers and switches
class Outline;                                  // a coloured rim round a mesh
class Particles;
class SpriteRenderer;
class TrailRenderer;
class WorldText;                                // a label that stands on the board

// game/level
struct LevelData;
struct LevelConfig;
class LevelManager;
class LevelBase;
class Grid;
class Tunnel;
class MovingBucket;
class MetaLevel;
class WallPartManager;

// game/board/buckets
class Bucket;
class Area;
class SendBoxVisual;

// game/board/obstacles
class IBucketBlocker;
class ArrowBox;
class Barrier;
class BoosterBlock;
class BoxArea;
class BoxingBox;
class Cage;
class Carrier;
class ChainBase;
class ChainLink;
class ChainRing;
class Compass;
class Direction;
class ElevatorBase;
class LightBlocker;
class ObstacleBlocker;
class PinBase;
class RainbowMove;

// game/conveyor
enum class BoosterTypes : int32_t;
class ArmsFollower;
class Ball;
class BoosterManager;
class Conveyor;
class ConveyorArms;
class ConveyorArmsChecker;
class CustomSplineFollower;
class FillABucketManager;
class RaycastController;

// game/flow and game/end_of_level
enum class FailType : int32_t;
class BoosterPanel;
class CoinPurchasePopup;
class EndPanel;
class GamePanel;
class ShopPanelInGame;
class TutorialManager;
class TutorialPanel;
