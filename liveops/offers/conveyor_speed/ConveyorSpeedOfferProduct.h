#pragma once

// What the player has bought and switched on of the faster belt.
class ConveyorSpeedOfferProduct {
public:
    static constexpr const char* PlayerPrefsKey = "ConveyorSpeedOfferPurchased_v1";

    static bool IsPurchased();
    static bool SpeedBoostOn();
};
