#include "game/level/Grid.h"

void Grid::AssignBucket(Bucket*) {}  // unbuilt
void Grid::SetBucket(Bucket*) {}  // unbuilt
bool Grid::IsEmpty() const { return false; }  // unbuilt
void Grid::SetGridPosition(int, int) {}  // unbuilt
void Grid::CheckAndAssignBoxingBox() {}  // unbuilt
