// Words for the player's online account.
#include "backend/session/NakamaPackage.h"
#include "tests/play/PlayWords.h"

using namespace Nakama;

// Who is signed in: "user-1", or "none".
PLAY_CONDITION(user, "") {
    const std::string userId = NakamaPackage::ApiService()->UserId();
    return userId.empty() ? "none" : userId;
}

PLAY_WORD(login, "") { NakamaPackage::ApiService()->InitializeAsync().Forget("login"); }

// With "stay" the next start doesn't sign in by itself.
PLAY_WORD(logout, "[stay]") { NakamaPackage::ApiService()->LogoutAsync({}, words.Accept("stay")).Forget("logout"); }
