// How the camera sees a level.
#include "game/level/LevelBase.h"
#include "engine/async/Routine.h"
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/boosters/StashBooster.h"
#include "game/level/Grid.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include <algorithm>
#include <cmath>

static constexpr float UsualAspect = 9.0f / 16;
// From the middle of a cell to the edge of the wall beside it, and to that below it, as the camera sees them.
static constexpr float CellAndWall = 0.7f, CellBelow = 0.4f;
static constexpr float SlotRim = 0.05f;  // beyond the row of slots, each of which is one unit wide
static constexpr float TopBar = 0.139f, BoosterBar = 0.243f;  // how high they are, as parts of the width of the display
static constexpr float RoomForArms = 0.32f;  // they lie behind the belt, and would touch the top bar

void LevelBase::FrameCamera() {
    if (cameraSetupCompleted) return;
    if (!levelCamera) levelCamera = Camera::Main();
    if (!levelCamera) levelCamera = FindFirst<Camera>();
    if (!levelCamera || !LevelManager::instance || !LevelManager::instance->selectedLevel) return;
    ApplyCameraSettings();
    FrameCameraAgain();
    cameraSetupCompleted = true;
}

Routine LevelBase::FrameCameraAgain() {
    co_await EndOfFrame();
    ApplyCameraSettings();
}

void LevelBase::ForceApplyCameraSettings() { ApplyCameraSettings(); }

void LevelBase::ApplyCameraSettings() {
    const LevelData* level = LevelManager::instance ? LevelManager::instance->selectedLevel : nullptr;
    if (!levelCamera || !level) return;
    levelCamera->object->SetPose(level->cameraPosition, Euler(level->cameraRotation));
    framedDisplay = Display::Size();
    if (!levelCamera->isOrthographic) return;
    const float aspect = framedDisplay.x / framedDisplay.y;
    // Taller displays show as much across.
    levelCamera->orthographicSize = level->orthographicSize * std::max(1.0f, UsualAspect / aspect);
    FitBoard(aspect, level->orthographicSize);
}

// The level says how it is framed. Where that would cut its board off, or hide it below the boosters, the camera draws
// back; the belt stays below the coins.
void LevelBase::FitBoard(float aspect, float framedSize) {
    const Grid *first = GridAt(0, 0), *last = GridAt(rowCount - 1, columnCount - 1);
    if (!first || !last) return;
    Object* camera = levelCamera->object;
    const Vector3 left = camera->PointToLocal(first->Position()), right = camera->PointToLocal(last->Position());
    const size_t places = BucketAreas::instance ? BucketAreas::instance->waitingAreas.size() : 0;
    const float slots = float(places + StashBooster::IsActive()) / 2 + SlotRim;
    const float widest = std::max(std::max(std::abs(left.x), std::abs(right.x)) + CellAndWall, slots);
    const float bottom = right.y - CellBelow;
    const float bars = 2 * std::min(aspect, UsualAspect);
    const bool hasArms = conveyorarmsLeft || conveyorarmsRight;
    const float top = framedSize * (1 - TopBar * 2 * UsualAspect) + (hasArms ? RoomForArms : 0);

    float& size = levelCamera->orthographicSize;
    size = std::max(size, widest / aspect);
    size = std::max(size, (top - bottom) / (2 - (TopBar + BoosterBar) * bars));
    const float lowest = top - size * (1 - TopBar * bars), highest = bottom + size * (1 - BoosterBar * bars);
    const float shift = Clamp(0.0f, lowest, std::max(lowest, highest));
    camera->SetPosition(camera->Position() + camera->Rotation() * Vector3(0, shift, 0));
}

void LevelBase::OnLateFrame() {
    if (framedDisplay != Display::Size()) ApplyCameraSettings();
}
