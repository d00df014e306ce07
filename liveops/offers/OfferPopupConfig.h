#pragma once
#include "liveops/offers/OfferPopupKind.h"
#include "liveops/offers/endless/EndlessOfferDefinition.h"

class DateTime;

// The rule of one offer. −1 and 0 leave a value to the common rules.
struct OfferPopupRule {
    int offerCode = 0;                          // an OfferPopupKind
    std::string offerId;
    bool enabled = true;
    int priority = 10;                          // the highest pops up first
    int unlockLevel = 0;
    int skipFrequency = -1;                     // levels between two popups
    int dailyImpressionLimit = -1;              // 0: none
    bool triggerOnWin = true, triggerOnLose = true;
    int timerDurationSec = 0;
};

// When which offer of the shop may pop up, and on which weekdays its campaigns begin (Monday first).
struct OfferPopupConfig {
    bool offersEnabled = false;
    int minPlayerLevel = 20;
    int dailyDisplayCap = 3;                    // of each offer
    int totalDailyAutomaticDisplayCap = 0;      // of all together; 0: none
    EndlessOfferDefinition endlessOffer;        // without steps there is none
    int levelsBetweenPopups = 5;
    std::vector<OfferPopupRule> offerRules;
    bool blockWhenPassCanvasVisible = true;
    bool blockWhenGlimraRacePanelVisible = true;            // not read
    bool blockWhenQuestPanelVisible = true;
    std::vector<int> primaryOfferCodeMondayToSunday{3, 4, 1, 3, 4, 1, 4};
    int buyAllDurationHours = 48, poLowDurationHours = 72, poMidDurationHours = 48, poHighDurationHours = 48;
    std::vector<int> buyAllStartDurationHoursMondayToSunday{0, 0, 24, 0, 0, 48, 0};
    std::vector<int> poLowStartDurationHoursMondayToSunday{72, 0, 0, 0, 0, 0, 0};
    std::vector<int> poMidStartDurationHoursMondayToSunday{24, 0, 0, 24, 0, 0, 0};
    std::vector<int> poHighStartDurationHoursMondayToSunday{0, 24, 0, 0, 24, 0, 24};
    std::string buyAllBadgeFormat = "{0}% MORE";
    int buyAllBadgePercent = 275;
    int poLowBadgePercentFallback = 90, poMidBadgePercentFallback = 90, poHighBadgePercentFallback = 90;

    // All of these answer something usable, whatever the record lacks. The endless offer has its own rules.
    const OfferPopupRule* GetRule(int offerCode) const;
    // That of the running event, else the record's; none when neither can be offered. Don't keep it.
    const EndlessOfferDefinition* GetCurrentEndlessDefinition() const;
    bool IsOfferEnabled(int offerCode) const;
    int GetUnlockLevel(int offerCode) const;
    int GetSkipFrequency(int offerCode) const;
    int GetDailyImpressionLimit(int offerCode) const;  // 0: none
    int GetPriority(int offerCode) const;
    std::string GetOfferId(int offerCode) const;
    bool AcceptsLevelResult(int offerCode, bool won) const;
    int GetTimerDurationSeconds(int offerCode) const;

    // The calendar, in UTC days. A weekly table that hasn't seven entries counts as missing.
    static int MondayToSundayIndex(const DateTime& date);
    int GetOfferCodeForDate(const DateTime& date) const;
    int GetDurationHoursForOfferCode(int offerCode) const;
    const std::vector<int>* GetStartDurationsArrayForOfferCode(int offerCode) const;
    int GetStartDurationHoursForOfferCodeAndDate(int offerCode, const DateTime& date) const;
    bool HasExplicitWeeklyScheduleForOfferCode(int offerCode) const;
    bool HasAnyExplicitWeeklySchedule() const;
    int GetMaxWindowHoursForOfferCode(int offerCode) const;
};
