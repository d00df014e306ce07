/*
 * Runs the whole account code in a game whose sign-in the test triggers by hand, and keeps a
 * record of what that code reports. The constructor turns automatic sign-in off before the
 * packages start, takes over the log and then starts the game; each start hooks the same listener
 * to the services of the new run. A test signs in, then reads the record, and reading also empties
 * it. The listener and the log outlive a restart, while the api pointer is good for one run and is
 * dropped when that run ends.
 */
#pragma once
#include "backend/core/NakamaApi.h"
#include "backend/session/NakamaPackage.h"
#include "backend/session/NakamaTrackerRegistry.h"
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"
#include "sdk/AppServices.h"
#include "sdk/DravikServices.h"
#include "tests/backend/AccountTest.h"

namespace Nakama {

// Writes down what the account's events and trackers are told: "hook user-1 new", "logout".
struct AccountListener final : INakamaEventTracker {
    // The exchange leaves an empty list behind, so a second call right away gives "" and each
    // check sees just what came since the last one.
    std::string Heard() { return Join(std::exchange(heard, {}), ", "); }
    std::string Tracked() { return Join(std::exchange(tracked, {}), ", "); }

    Task<void> OnHook(std::string userId, bool recovered, CancellationToken token) {
        // Written before the test's own hook runs, so the entry is there even while that hook is
        // still waiting.
        heard.push_back("hook " + userId + (recovered ? " recovered" : " new"));
        scope = token;
        return hook ? hook() : Task<void>::FromResult();
    }
    Task<void> OnLogout() {
        heard.push_back("logout");
        return logout ? logout() : Task<void>::FromResult();
    }
    Task<void> OnPreLogout(CancellationToken token) { return preLogout ? preLogout(token) : Task<void>::FromResult(); }
    void OnInitFinished() { heard.push_back("finished"); }
    void OnResult(const NakamaInitEventArgs& args) { heard.push_back(EnumName(args.result)); }
    void OnCompleted(const std::string& userId, bool) { heard.push_back("completed " + userId); }
    void OnFailed(const std::string&) { heard.push_back("failed"); }
    void OnRecoveryFailed(const std::string& reason) { heard.push_back("not recovered: " + reason); }

    void TrackAuthStarted(NakamaLoginType, bool isFirst) override { tracked.push_back(isFirst ? "first" : "again"); }
    void TrackAuthSuccess(NakamaLoginType, int, const std::string&, bool isNew) override {
        tracked.push_back(isNew ? "new" : "known");
    }
    void TrackNakamaUserIdReceived(const std::string& id, NakamaLoginType, bool) override { tracked.push_back(id); }
    // Code and retries share one entry: a code of "X" after 2 retries is read back as "X 2".
    void TrackAuthFailed(NakamaLoginType, const std::string& code, const std::string&, int retries) override {
        tracked.push_back(code + " " + std::to_string(retries));
    }
    void TrackAccountLinkSuccess(NakamaLoginType) override {}
    void TrackAccountLinkFailed(NakamaLoginType) override {}

    Callback<Task<void>()> hook, logout;
    Callback<Task<void>(CancellationToken)> preLogout;
    CancellationToken scope;  // that the last hook got
    std::vector<std::string> heard, tracked;
};

// For tests of the session layer: the whole account against the stand-in server, started by the test itself,
// with a listener and all of the log.
class SessionTest : public AccountTest {
public:
    using Adjust = Callback<void(NakamaSettingsAsset&)>;  // runs in each start, before the packages
    // The base must not start the game yet: the settings and the log handler have to be in place
    // first, and a virtual call from the base's constructor wouldn't reach OnStarted of this
    // class.
    explicit SessionTest(Adjust adjust = nullptr) : AccountTest({.starts = false}) {
        options.prepare = [adjust] {
            // Set before adjust runs, so a test can still turn it on again for its own case.
            NakamaSettings::Load()->autoAuth = false;
            if (adjust) adjust(*NakamaSettings::Load());
        };
        usual = CurrentLogHandler();
        SetLogHandler([this](const LogEntry& entry) {
            // Called before the lock is taken, so the usual handler never runs while this test's
            // log is locked.
            usual(entry);
            std::lock_guard guard(logLock);
            log += entry.Text() + "\n" + DescribeFully(entry.error);
        });
        Start();
    }
    ~SessionTest() override {
        // The game ends first because its last messages still go through the handler that uses
        // this object; the old handler is back before the members are destroyed.
        End();
        SetLogHandler(usual);
    }

    NakamaInitEventArgs Initialize() { return *ResultOf(api->InitializeAsync()); }
    std::string SignIn() {  // gives the user; what the listener heard is forgotten
        const std::string userId = Initialize().userId;
        listener->Heard();
        listener->Tracked();
        return userId;
    }
    int Count(const std::string& method) const { return int(backend.Calls(method).size()); }
    // The number must match exactly: with calls = 1, two held calls don't count. Nothing waits at
    // the server unless the test has called Hold for that method.
    bool WaitsAtServer(int calls = 1) {
        return RunUntil([&] { return backend.WaitingCalls() == calls; });
    }
    static std::string Stored(const char* key) { return DravikServices::Get<IKeychainService>()->GetString(key); }
    bool Logged(std::string_view text) {
        std::lock_guard guard(logLock);
        return Contains(log, text);
    }

    std::shared_ptr<INakamaApiService> api;  // of this run
    std::shared_ptr<AccountListener> listener = std::make_shared<AccountListener>();

protected:
    // The services are fetched anew on each start, so the listener has to be added again each
    // time.
    void OnStarted() override {
        api = NakamaPackage::ApiService();
        api->onPostAuthentication.Add(listener, &AccountListener::OnHook);
        api->onPreLogout.Add(listener, &AccountListener::OnPreLogout);
        api->onLogout.Add(listener, &AccountListener::OnLogout);
        api->onInitFinished.Add(listener, &AccountListener::OnInitFinished);
        api->onAuthenticationCompleted.Add(listener, &AccountListener::OnCompleted);
        api->onAuthenticationFailed.Add(listener, &AccountListener::OnFailed);
        api->SubscribeOnInitCompleted(listener.get(), &AccountListener::OnResult);
        DravikServices::Get<ISessionRecovery>()->onSessionRecoveryFailed.Add(
            listener, &AccountListener::OnRecoveryFailed);
        DravikServices::Get<NakamaTrackerRegistry>()->Register(listener);
    }
    // Lets go of the service, so that the test doesn't keep it alive past its run.
    void OnEnding() override { api = nullptr; }

private:
    LogHandler usual;
    std::mutex logLock;
    std::string log;
};

}
