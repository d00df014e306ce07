#pragma once
#include "backend/standin/StandInAccounts.h"
#include "backend/standin/StandInInstances.h"
#include "backend/storage/IStorageService.h"
#include "tests/backend/SessionTest.h"

namespace Nakama {

// The device's files, of which the next reads or writes fail.
struct UnreliableFiles final : ICompressedFileSystem {
    bool Exists(const std::string& path) override { return files->Exists(path); }
    void CreateDirectory(const std::string& path) override { files->CreateDirectory(path); }
    void DeleteDirectoryIfExists(const std::string& path, bool all) override {
        files->DeleteDirectoryIfExists(path, all);
    }
    void DeleteIfExists(const std::string& path) override { files->DeleteIfExists(path); }
    Task<void> WriteTextAsync(
        std::string path, std::string text, CompressionAlgo algo, bool encryption, CancellationToken token) override {
        if (!unwritable.empty() && Contains(text, unwritable))
            return Task<void>::FromException(IOException("The disk is full."));
        return files->WriteTextAsync(path, text, algo, encryption, token);
    }
    Task<std::string> ReadTextAsync(std::string path, CancellationToken token) override {
        auto reading = files->ReadTextAsync(path, token);
        const std::string text = co_await reading;
        if (!unreadable.empty() && Contains(text, unreadable)) throw IOException("The disk is busy.");
        co_return text;
    }

    std::shared_ptr<ICompressedFileSystem> files;
    std::string unreadable, unwritable;         // records that hold this text
};

// For tests of a live-ops service: the whole account, with the module that binds and syncs after each sign-in.
class LiveOpsTest : public SessionTest {
public:
    explicit LiveOpsTest(Callback<void()> switchOn) {
        options.prepare = [this, switchOn, usual = options.prepare] {
            usual();
            switchOn();
            disk->files = DravikServices::Get<ICompressedFileSystem>();
            DravikServices::Add<ICompressedFileSystem>(disk);
        };
        Restart();
    }

    void Enter() {                              // signs in and lets the modules do their work
        SignIn();
        Pass(0.5);
    }
    void KillAndEnter() {
        Kill();
        Enter();
    }
    // The device now belongs to that player. Without a logout the game finds out when its session has run out.
    void BecomePlayer(const std::string& name, bool logsOut = true) {
        StandInAccounts& accounts = backend.Service<StandInAccounts>();
        const std::string before = api->UserId();
        if (logsOut) Ends(api->LogoutAsync());
        const std::string userId = accounts.newDevicesJoin = accounts.FindOrCreate({"email", name});
        std::erase_if(
            accounts.state.accounts[before].logins, [](const auto& login) { return login.provider == "device"; });
        backend.RevokeTokens(StandInBackend::TokenUse::Refresh);
        if (logsOut) ResultOf(api->StartAuthentificationForDevice());
        else ResultOf(DravikServices::Get<ISessionRecovery>()->EnsureFreshSessionAsync());
        if (api->UserId() != userId) throw InvalidOperationException(name + " isn't signed in.");
        Pass(0.5);
    }
    std::string Heard() { return Join(std::exchange(heard, {}), ", "); }

    StandInInstances& instances = backend.Service<StandInInstances>();
    std::shared_ptr<UnreliableFiles> disk = std::make_shared<UnreliableFiles>();
    std::vector<std::string> heard;             // by the test's own subscribers
};

}
