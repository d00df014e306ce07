// Words for the ids of the device, and for an account's other ways in.
#include "backend/core/NakamaLogger.h"
#include "backend/identity/IdentityPackage.h"
#include "backend/session/NakamaPackage.h"
#include "tests/play/PlayWords.h"
#include <cstdio>

using namespace Nakama;

namespace {
struct FixedChoice final : IAccountConflictResolver {
    Task<AccountConflictChoice> ResolveAsync(AccountConflict, CancellationToken) override {
        return Task<AccountConflictChoice>::FromResult(choice);
    }
    AccountConflictChoice choice = AccountConflictChoice::Abort;
};
}

PLAY_WORD(ids, "# prints the fingerprints of the device's ids") {
    const auto identity = IdentityPackage::IdentityService();
    const std::pair<const char*, std::string> ids[] = {{"analytics", identity->GetMavrinId()},
        {"installation", identity->GetInstallationId()}, {"non-sticky", identity->GetNonStickyId()},
        {"sticky", identity->GetStickyId()}, {"legacy", identity->GetLegacyStickyId()}};
    for (const auto& [name, id] : ids) std::printf("%-13s%s\n", name, SecretLogFormat::Describe(id).c_str());
}

// When the address belongs to another account, the last word says which of the two stays; without it, both do.
PLAY_WORD(link,
    "\"ADDRESS\" \"PASSWORD\" [keep | switch] # links an address to the account; when it has one of its own: which of the two stays") {
    const std::string address = words.Text(), password = words.Text();
    const auto player = std::make_shared<FixedChoice>();
    if (words.Accept("keep")) player->choice = AccountConflictChoice::KeepCurrentAccount;
    else if (words.Accept("switch")) player->choice = AccountConflictChoice::SwitchToIncomingAccount;
    NakamaPackage::ApiService()->LinkOrMergeEmailAccountAsync(address, password, player).Forget("link");
}
