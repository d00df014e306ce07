#include "game/level/MetaLevel.h"

const Material* MetaLevel::KeyLockMaterial(BallTypes) const { return nullptr; }  // unbuilt
const Material* MetaLevel::BallMaterial(BallTypes) const { return nullptr; }  // unbuilt
const Material* MetaLevel::BucketMaterial(BallTypes) const { return nullptr; }  // unbuilt
const Material* MetaLevel::ElevatorMaterial(BallTypes) const { return nullptr; }  // unbuilt
const Material* MetaLevel::HiddenMaterial() const { return nullptr; }  // unbuilt
const Color* MetaLevel::TextColor(BallTypes) const { return nullptr; }  // unbuilt
const MetaLevelColor* MetaLevel::Theme(LevelColor) const { return nullptr; }  // unbuilt
