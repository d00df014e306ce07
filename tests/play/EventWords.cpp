// Words for the live events, which care how a level ends and not how it was played.
#include "game/end_of_level/EGPController.h"
#include "game/end_of_level/EndPanel.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/level/LevelManager.h"
#include "tests/play/PlayWords.h"

PLAY_WORD(outcome, "win | loss # ends the level at once") {
    const bool isWin = words.Accept("win");
    if (!isWin && !words.Accept("loss")) throw WrongWords("a level is won or lost");
    if (!game.RunUntil("playing", 10)) throw PlayFailure("no level is being played");
    if (isWin) {
        LevelManager::instance->Success();
        return game.Wait(0.3f);                 // the player looks first
    }
    LevelManager::instance->OnFail(FailType());
    if (GameManager::IsQaReplay()) return;      // it costs nothing, and only notes how it ended
    if (!EGPController::IsAnyPopupOpen()) return UIManager::instance->endPanel->OnPressGiveUp();
    EGPController::Instance->NotifyNoMoreReviveAndSendGameFinishIfNeeded();  // past all offers to go on
    EGPController::Instance->OpenLevelFailedOutcomePopup();
    game.Wait(0.4f);
}
