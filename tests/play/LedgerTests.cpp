#include "tests/play/Ledger.h"

#include "engine/platform/Preferences.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "tests/play/EventTest.h"

TEST_CASE("the ledger knows coins, boosters and endless lives that nobody reported, and what a kill has lost") {
    EventTest game("everything_on", 30);
    CHECK(game.Is("ledger balanced"));
    game.Do("purchase smallbundle_zubrik");     // coins, boosters and three hours of endless lives
    CHECK(game.RunUntil("coins > 8000", 5));
    CHECK_MESSAGE(game.Is("ledger balanced"), Ledger::Problems());
    GameManager::instance->AddMoney(7, true);
    BoosterManager::instance->AddBooster(BoosterTypes::ExtraSlot, 1);
    CHECK(Ledger::Problems().starts_with("8507 coins instead of 8500\n7 booster 1 instead of 6\n"));
    CHECK_THROWS_AS(Ledger::Expect(), WrongBalance);

    Ledger::StartAnew();
    game.Reopen();
    CHECK(game.Is("ledger balanced"));
    game.options.prepare = [] { Preferences::SetInt("money", 100); };       // a gift of the test
    game.Reopen();
    CHECK(game.Is("ledger balanced"));
    Preferences::SetInt("money", 50);
    game.Reopen(false);
    CHECK(Ledger::Problems().starts_with("after a restart:\n50 coins instead of 100\n"));
}
