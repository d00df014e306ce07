/*
 * Compares the stored text of four live events with the JSON of what their managers hold now, and
 * adds a line for each that differs.
 */
#include "tests/play/UnsavedEvents.h"
#include "engine/base/Format.h"
#include "engine/base/Json.h"
#include "engine/platform/Preferences.h"
#include "liveops/collection_bar/CollectionBarManager.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"
#include "liveops/tournament/GlimraRushManager.h"

std::string UnsavedEvents() {
    std::string text;
    // Generic because each manager has a type of its own; it needs a currentData that ToJson
    // takes. Texts are compared, not values, so stored text has to match ToJson to the letter. A
    // null event is skipped.
    const auto compare = [&text](const char* key, const auto* event) {
        const std::string stored = Preferences::GetText(key);
        if (event && stored.ends_with('}') /* else a test has damaged it */ && stored != ToJson(event->currentData))
            text += Format("{0} holds {1}, but has saved {2}\n", key, ToJson(event->currentData), stored);
    };
    compare(GlimraRace::GlimraRaceManager::SaveKey, GlimraRace::GlimraRaceManager::instance.Get().Get());
    compare(GlimraJourney::GlimraJourneyManager::SaveKey, GlimraJourney::GlimraJourneyManager::instance.Get().Get());
    const GlimraRush::GlimraRushManager* rush = GlimraRush::GlimraRushManager::instance.Get().Get();
    // Passing null leaves the event out while it uses Sorvan.
    compare(GlimraRush::GlimraRushManager::SaveKey, rush && !rush->UsesSorvan() ? rush : nullptr);
    compare(CollectionBar::CollectionBarManager::SaveKey, CollectionBar::CollectionBarManager::instance.Get().Get());
    return text;
}
