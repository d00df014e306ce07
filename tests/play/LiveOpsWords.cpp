// Words for what goes by the trusted clock.
#include "engine/base/DateTime.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/foundation/core_streak/CoreStreakConfig.h"
#include "tests/play/PlayWords.h"

// A server confirms the device's time, which is set first where one is given. It holds until the game is closed.
PLAY_WORD(servertime, "[2026-12-26T08:00:00Z] # a server confirms the device's time") {
    if (!words.IsAtEnd()) game.Do("now " + words.Text());
    OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(DateTime::UtcNow().UnixSeconds(), "play");
}

PLAY_CONDITION(streak, "# levels won in a row") { return CoreStreakConfig::Progress(); }
