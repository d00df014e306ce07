// Words for the player's online account.
#include "backend/session/NakamaPackage.h"
#include "tests/play/PlayWords.h"

using namespace Nakama;

PLAY_CONDITION(user, "# who is signed in, or none") {
    const std::string userId = NakamaPackage::ApiService()->UserId();
    return userId.empty() ? "none" : userId;
}

PLAY_WORD(login, "# signs in") { NakamaPackage::ApiService()->InitializeAsync().Forget("login"); }

PLAY_WORD(logout, "[stay] # signs out; stay: the next start doesn't sign in by itself") {
    NakamaPackage::ApiService()->LogoutAsync({}, words.Accept("stay")).Forget("logout");
}
