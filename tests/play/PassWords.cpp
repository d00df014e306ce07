// Words for the season pass.
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/ui/PassCanvasController.h"
#include "tests/play/PlayWords.h"

using namespace GlimraPass;

PLAY_WORD(passoffer, "") { PassCanvasController::instance->OpenNewSeasonOffer(); }  // nothing in the game opens it
PLAY_WORD(wintickets, "COUNT") { PassProgression::instance->AddTokens(words.Count()); }

PLAY_CONDITION(tickets, "") { return PassProgression::instance->TotalTokens(); }
PLAY_CONDITION(season, "") { return PassTimer::instance->CurrentSeasonIndex(); }
PLAY_CONDITION(passtier, "") { return PassProgression::instance->CurrentTier(); }
PLAY_CONDITION(premium, "") { return PassPurchaseManager::HasPremium(); }
