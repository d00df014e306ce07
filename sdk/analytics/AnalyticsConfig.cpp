/*
 * Names the record's fields for the type table, and cuts the enabled events, such as "a|b", into a
 * list of names.
 */
#include "sdk/analytics/AnalyticsConfig.h"

#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"

RECORD_TABLE(AnalyticsConfig, FIELD(waitIntervalSeconds), FIELD(maxNumberOfEventsPerFile), FIELD(enabledEvents),
    FIELD(sessionIdRenewalIntervalInSeconds), FIELD(eventLifeTimeInDays), FIELD(fileIntervalInSeconds));

std::vector<std::string> AnalyticsConfig::EnabledEvents() const { return Split(enabledEvents, "|", true); }
