#pragma once

// What the player has bought and switched on of the faster belt.
class ConveyorSpeedOfferProduct {
public:
    static bool IsPurchased();
    static bool SpeedBoostOn();
};
