/*
 * Plays a tester on the accounts page against a test backend: the cases press its buttons and read
 * its rows as text. The steps build on each other, as each leaves the account in the state the
 * next one needs.
 */
#include "app/services/cloud_save/CloudSaveTest.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "sdk/debugger/Debugger.h"
#include "sdk/debugger/Screen.h"
#include <doctest/doctest.h>

TEST_CASE("testers link an address, choose between two accounts and look players up") {
    CloudSaveTest game;
    REQUIRE(game.SignInAndSave());
    const std::string ann = "user-2";
    // The password is kept as the hex of its SHA-256, which is what lets "secret" typed below
    // match this account.
    game.accounts.state.accounts[ann] = {{{"email", "ann@example.com"}}, Crypto::Hex(Crypto::Sha256("secret")), "Ann"};
    REQUIRE(Debugger::Show("Accounts"));
    const auto row = [](const char* label) { return WithoutTags(Debugger::Shown()->Find(label)->text); };
    // Types if there is a text, otherwise presses, then lets half a second of game time pass so
    // that the call can finish before its answer is read.
    const auto press = [&](const char* label, const char* typed = nullptr) {
        typed ? Debugger::Type(label, typed) : Debugger::Press(label);
        game.Pass(0.5);
        return row("Last answer");
    };

    // No account has this address, so it is linked without a question.
    CHECK(press("Link an address", "free@example.com secret") == "Linked");
    CHECK(row("Linked") == "EmailPassword");
    CHECK(press("Unlink the address") == "Done");
    CHECK(row("Linked") == "Nothing");

    press("Link an address", "ann@example.com secret");
    CHECK(row("Link an address") == "");
    CHECK(Contains(row("Conflict"), "It is " + ann + " \"Ann\", since "));
    CHECK(press("Leave both as they are") == "Aborted");
    press("Link an address", "ann@example.com secret");
    press("Link an address", "ann@example.com secret");  // the first question is withdrawn
    CHECK(press("Switch to the other account") == "Merged");
    CHECK(row("Signed in as") == ann);

    // From here on the tester is signed in as ann, so the new name and the lobby show up when
    // user-2 is looked up.
    CHECK(press("Rename me", "Bea") == "Success");
    press("Say that I'm in the lobby");
    CHECK(press("Look a player up", ann.c_str()) == ann + " \"Bea\", InLobby");
    CHECK(press("Look a player up", "nobody") == "No such player");
}
