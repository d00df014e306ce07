// Conditions on what the game has told the analytics since it was started.
#include "engine/base/PerRun.h"
#include "sdk/Dravik.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include "tests/play/PlayWords.h"

namespace {
struct Reports {
    int count = 0;
    AnalyticsEvent last;
};
PerRun<std::map<std::string, Reports>> reports;

// Attribution events go by their readable type, not by their token.
void Remember(const AnalyticsEvent& event) {
    Reports& ofName = (*reports)[event.providers.empty() ? event.name : event.type];
    ofName.count++;
    ofName.last = event;
}

StartupHook listen(
    StartupPhase::BeforeSplash, 0, "plays hear the analytics", [] { Dravik::AnalyticsEvents().Add(&Remember); });
}

PLAY_CONDITION(sent, "EVENT # how many reports of that name: sent game_start 2") {
    return (*reports)[words.Text()].count;
}

// From its data or its context.
PLAY_CONDITION(reported, "EVENT KEY # a value of the last one: reported game_finish status true") {
    const AnalyticsEvent& event = (*reports)[words.Text()].last;
    const std::string key = words.Text();
    const JsonValue* value = event.data.Find(key) ? event.data.Find(key) : event.context.Find(key);
    if (!value) return "none";
    return value->IsText() ? value->AsText() : value->IsNumber() ? NumberText(value->AsDouble()) : value->ToText();
}
