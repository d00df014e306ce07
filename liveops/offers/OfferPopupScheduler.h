#pragma once

// Decides when an offer may pop up in the main menu after a level.
class OfferPopupScheduler {
public:
    static void RegisterLevelResult(bool isSuccess);
};
