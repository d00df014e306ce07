/*
 * Gives every method that the header leaves without a body an empty one, so callers get no bucket,
 * no carrier, false or a value-initialised position.
 */
#include "game/level/Tunnel.h"

void Tunnel::Initialize(const std::vector<BallTypes>&, TunnelDirection) {}  // unbuilt
Bucket* Tunnel::PeekBucket() const { return nullptr; }  // unbuilt
bool Tunnel::CanSpawnBucket() const { return false; }  // unbuilt
Bucket* Tunnel::GetNextBucket() { return nullptr; }  // unbuilt
Carrier* Tunnel::FindCarrierInDirection() const { return nullptr; }  // unbuilt
Vector2Int Tunnel::GetTunnelGridPosition() const { return {}; }  // unbuilt
void Tunnel::UpdateBucketCountText() {}  // unbuilt
void Tunnel::OnStart() {}  // unbuilt
