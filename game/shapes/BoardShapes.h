// The board's own shapes. Those that never change are found by name: tub, lid, lid plain, ball, slot, slot floor.
// The ones below depend on the level.
#pragma once
#include "engine/render/MeshBuilder.h"

constexpr float CellSize = 1.1f;                // from one bucket to the next
constexpr float BallRadius = .0755f;

// A belt along any closed path (x, z toward the player). The surface carries the running ribs.
constexpr float BeltHalfWidth = .405f;
constexpr float BeltRailWidth = .105f;
constexpr float BeltSurfaceHeight = .03f;
constexpr float BeltRibDistance = .28f;         // a running pattern may lag behind by less than this
MeshBuilder BeltRails(const shapes::Contour& path);
MeshBuilder BeltSurface(const shapes::Contour& path);

// Walls that join with their neighbours. Row 0 is nearest to the slots; the middle of cell (0, 0) stands at the origin.
MeshBuilder Walls(int firstRow, int lastRow, int firstColumn, int lastColumn,
    bool (*isWall)(const void* level, int row, int column), const void* level);

// A lid with blend shape 0: gone at 0, closed at 100. Between them it grows while it sinks into place.
void OpeningLid(MeshBuilder& mesh, const char* closed, float middle = 0);

MeshBuilder ChainLink();  // lies flat, along x
