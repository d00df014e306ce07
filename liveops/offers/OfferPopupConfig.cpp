#include "liveops/offers/OfferPopupConfig.h"
#include "engine/base/TypeTable.h"

RECORD_TABLE(OfferPopupRule, FIELD(offerCode), FIELD(offerId), FIELD(enabled), FIELD(priority), FIELD(unlockLevel),
    FIELD(skipFrequency), FIELD(dailyImpressionLimit), FIELD(triggerOnWin), FIELD(triggerOnLose),
    FIELD(timerDurationSec));
RECORD_TABLE(OfferPopupConfig, FIELD(offersEnabled), FIELD(minPlayerLevel), FIELD(dailyDisplayCap),
    FIELD(totalDailyAutomaticDisplayCap), FIELD(levelsBetweenPopups), FIELD(offerRules),
    FIELD(blockWhenPassCanvasVisible), FIELD(blockWhenGlimraRacePanelVisible), FIELD(blockWhenQuestPanelVisible),
    FIELD(primaryOfferCodeMondayToSunday), FIELD(buyAllDurationHours), FIELD(poLowDurationHours),
    FIELD(poMidDurationHours), FIELD(poHighDurationHours), FIELD(buyAllStartDurationHoursMondayToSunday),
    FIELD(poLowStartDurationHoursMondayToSunday), FIELD(poMidStartDurationHoursMondayToSunday),
    FIELD(poHighStartDurationHoursMondayToSunday), FIELD(buyAllBadgeFormat), FIELD(buyAllBadgePercent),
    FIELD(poLowBadgePercentFallback), FIELD(poMidBadgePercentFallback), FIELD(poHighBadgePercentFallback));
