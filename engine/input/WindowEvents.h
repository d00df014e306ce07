#pragma once

class Run;

// What happened to the player's window since the last call: touches and keys for the next frame, minimising
// (a pause; lost focus alone is none), closing. While the game is paused it waits for news instead of spinning.
void HandleWindowEvents(Run& run);
