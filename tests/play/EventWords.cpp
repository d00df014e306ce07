// Words for the live events, which care how a level ends and not how it was played.
#include "game/level/LevelManager.h"
#include "tests/play/PlayWords.h"

PLAY_WORD(outcome, "win | loss") {  // the level that is open ends so, at once
    if (!game.RunUntil("playing", 10)) throw PlayFailure("no level is being played");
    if (words.Text() == "win") LevelManager::instance->Success();
    else LevelManager::instance->OnFail(FailType());
}
