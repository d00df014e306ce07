// Words for the season pass.
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/ui/PassCanvasController.h"
#include "tests/play/PlayWords.h"

using namespace GlimraPass;

PLAY_WORD(passoffer, "# opens the season pass's offer") {  // nothing in the game opens it
    PassCanvasController::instance->OpenNewSeasonOffer();
}
PLAY_WORD(wintickets, "COUNT # tickets for the season pass") { PassProgression::instance->AddTokens(words.Count()); }

PLAY_CONDITION(tickets, "# of the season pass") { return PassProgression::instance->TotalTokens(); }
PLAY_CONDITION(season, "# of the season pass, from 0") { return PassTimer::instance->CurrentSeasonIndex(); }
PLAY_CONDITION(passtier, "# of the season pass") { return PassProgression::instance->CurrentTier(); }
PLAY_CONDITION(premium, "# whether the season pass was bought") { return PassPurchaseManager::HasPremium(); }
