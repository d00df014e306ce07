#pragma once

// What the player has bought, switched on and learnt of the faster belt; all in the preferences.
class ConveyorSpeedOfferProduct {
public:
    static constexpr const char* ProductId = "conveyor_speed_offer_zubrik";
    static constexpr const char* PlayerPrefsKey = "ConveyorSpeedOfferPurchased_v1";  // the purchase service writes it
    static constexpr const char* SpeedBoostOnKey = "ConveyorSpeedUiBoostOn_v1";
    static constexpr const char* SpeedUpTutorialDoneKey = "ConveyorSpeedUpTutorialDone_v1";  // of older games
    static constexpr const char* SpeedUpTutorialOnPhaseDoneKey = "ConveyorSpeedUpTutorialOnPhaseDone_v1";
    static constexpr const char* SpeedUpTutorialOffPhaseDoneKey = "ConveyorSpeedUpTutorialOffPhaseDone_v1";

    static bool IsPurchased();
    static bool SpeedBoostOn();
    static void SetSpeedBoostOn(bool isOn);

    // The tutorial has the player switch it on, then off.
    static bool SpeedUpTutorialOnPhaseDone();
    static bool SpeedUpTutorialOffPhaseDone();
    static void SetSpeedUpTutorialOnPhaseDone(bool isDone);
    static void SetSpeedUpTutorialOffPhaseDone(bool isDone);
    static bool SpeedUpTutorialFullyComplete() { return SpeedUpTutorialOnPhaseDone() && SpeedUpTutorialOffPhaseDone(); }
    static void EnsureSpeedUpTutorialPrefsMigrated();
};
