// Words for the stand-in server of the online account, and for the devices that take turns with it.
#include "backend/standin/StandInAccounts.h"
#include "tests/backend/RudeServer.h"
#include "tests/play/PlayWords.h"

using namespace Nakama;

static StandInBackend& ServerOf(TestGame& game) {
    if (!game.options.server) throw PlayFailure("the play has no server: say \"server\" first");
    return *game.options.server;
}

static void MakeRude(StandInBackend& server, PlayWords& words) {
    const int seed = words.Int(), oneIn = words.Int();
    MakeRude(server, uint64_t(seed), oneIn);
}

static void Disturb(StandInBackend& server, PlayWords& words) {
    if (words.Accept("stop")) server.Stop();
    else if (words.Accept("start")) server.Start();
    else if (words.Accept("heal")) server.Heal();
    else if (words.Accept("revoke")) server.RevokeTokens();
    else if (words.Accept("rude")) MakeRude(server, words);
    else if (words.Accept("hold")) server.Hold(words.Text());
    else if (words.Accept("lose")) server.LoseAnswer(words.Text());
    else if (words.Accept("refuse")) server.Refuse(words.Text(), StatusCode::Unavailable);
    else throw WrongWords("the server can't do that");
}

// Alone it gives the game a server to sign in to, from the next start on.
PLAY_SETTING(server,
    "[ACCOUNTS.json | stop | start | heal | revoke | rude SEED ONE-IN | hold METHOD | lose METHOD | refuse METHOD] # gives the game a server to sign in to, or disturbs it") {
    const bool hasFile = words.NextEndsWith(".json");
    if (!words.IsAtEnd() && !hasFile) return Disturb(ServerOf(game), words);
    game.End();
    game.options.server = std::make_shared<StandInBackend>(hasFile ? words.File() : "");
    ForgetRudeness(*game.options.server);
}

// device 1 as user-1: a new phone of the first player.
PLAY_SETTING(device, "N [as USER] # goes on with another phone, from 0; USER: the player signs in there") {
    game.SwitchTo(words.Int());
    if (game.options.server) ForgetAnswers(*game.options.server);
    if (words.Accept("as")) ServerOf(game).Service<StandInAccounts>().newDevicesJoin = words.Text();
    else if (game.options.server) ServerOf(game).Service<StandInAccounts>().newDevicesJoin.clear();
}

PLAY_CONDITION(calls, "METHOD # how often the server was called so") {
    return ServerOf(game).Calls(words.Text()).size();
}
