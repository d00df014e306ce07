#include "backend/accounts/push/FcmTokenLifecycle.h"

#include "backend/accounts/AccountCalls.h"
#include "engine/base/RaisedFlag.h"
#include "engine/platform/Preferences.h"

namespace Nakama {

static constexpr double MostSecondsOfWaitAtLogout = 2;  // of the five that all who prepare it have

static LogCategory& Log() { return NakamaLogger::Fcm(); }
static void Trace(const std::string& line) { FcmVerboseLoggingPrefs::Enabled() ? Log().Warn(line) : Log().Info(line); }

static std::string VerboseKey() {
    const std::string& bundleId = PlatformUtils::BundleId();
    return "io.mavrin.nakama.debugger.fcmVerboseLogging." + (bundleId.empty() ? "default" : bundleId);
}
bool FcmVerboseLoggingPrefs::Enabled() { return Preferences::GetInt(VerboseKey()) != 0; }
void FcmVerboseLoggingPrefs::SetEnabled(bool isEnabled) {
    isEnabled ? Preferences::SetInt(VerboseKey(), 1) : Preferences::DeleteKey(VerboseKey());
    Preferences::Save();
}

FcmTokenLifecycle::FcmTokenLifecycle(
    std::shared_ptr<IFcmClient> newClient, std::shared_ptr<INakamaApiEvents> events, MobilePlatform platform)
    : client(std::move(newClient)), apiEvents(std::move(events)), platform(platform) {
    if (!client) throw ArgumentNullException("client");
    if (!apiEvents) throw ArgumentNullException("apiEvents");
    client->AddOnIsReady(this, &FcmTokenLifecycle::OnClientReady);
    apiEvents->onAuthenticationCompleted.Add(this, &FcmTokenLifecycle::OnAuthenticationCompleted);
    apiEvents->onPreLogout.Add(this, &FcmTokenLifecycle::OnPreLogout);
    apiEvents->onLogout.Add(this, &FcmTokenLifecycle::OnLogout);
}

void FcmTokenLifecycle::Dispose() {
    if (std::exchange(disposed, true)) return;
    client->RemoveOnIsReady(this, &FcmTokenLifecycle::OnClientReady);
    apiEvents->onAuthenticationCompleted.Remove(this, &FcmTokenLifecycle::OnAuthenticationCompleted);
    apiEvents->onPreLogout.Remove(this, &FcmTokenLifecycle::OnPreLogout);
    apiEvents->onLogout.Remove(this, &FcmTokenLifecycle::OnLogout);
}

std::string FcmTokenLifecycle::Describe() const {
    return Format("hasToken={0} authenticated={1} clientReady={2} pendingSend={3} sending={4} serverFcmUnsupported={5}",
        HasToken(), isAuthenticated, client->IsReady(), !pendingToken.empty(), isSending, serverFcmUnsupported);
}

// ---- Occasions to send

void FcmTokenLifecycle::TokenReceived(const std::string& token) {
    if (disposed || token.empty() || (token == lastToken && pendingToken.empty())) return;
    lastToken = pendingToken = token;
    Trace(Format(
        "FCM registration token received (authenticated={0}, clientReady={1})", isAuthenticated, client->IsReady()));
    stateChanged();
    TrySend();
}

void FcmTokenLifecycle::OnClientReady() {
    stateChanged();
    TrySend();
}

void FcmTokenLifecycle::OnAuthenticationCompleted(const std::string&, bool) {
    isAuthenticated = true;
    pendingToken = lastToken;
    stateChanged();
    TrySend();
}

// ---- Sending, one at a time

bool FcmTokenLifecycle::CanSend() const {
    return !disposed && !serverFcmUnsupported && isAuthenticated && client->IsReady() && !pendingToken.empty();
}

void FcmTokenLifecycle::TrySend() {
    if (!CanSend()) return;
    sendRequested = true;
    if (!isSending) sending = RunSendLoop();
}

Task<void> FcmTokenLifecycle::RunSendLoop() {
    const RaisedFlag running(isSending);
    while (std::exchange(sendRequested, false) && CanSend()) {
        const std::string sent = pendingToken;
        updating = CancellationSource(SendTimeout.TotalSeconds());
        try {
            auto update = client->UpdateToken(sent, platform, updating.Token());
            co_await update;
            if (pendingToken == sent && !sendRequested) pendingToken.clear();
            Trace("FCM token updated on server");
            stateChanged();
        } catch (...) {
            OnSendFailed(std::current_exception());
        }
    }
}

void FcmTokenLifecycle::OnSendFailed(const std::exception_ptr& error) {
    if (ErrorAs<OperationCanceledException>(error) && !isAuthenticated)
        return Log().Info("FCM token update given up at the logout");
    if (ErrorAs<OperationCanceledException>(error))
        return Log().InfoFormat(
            "FCM token update timed out after {0:0.###}s; will retry on next trigger", SendTimeout.TotalSeconds());
    if (disposed) return Log().Info("FCM token update failed during shutdown: " + MessageOf(error));
    if (!HasStatus(error, StatusCode::Unimplemented))
        return Log().Exception(error, "Failed to update FCM token on server: " + MessageOf(error));
    pendingToken.clear();
    serverFcmUnsupported = true;
    Log().Info(
        "FCM token update returned Unimplemented; server has no FCM service. Disabling token sync for this process.");
    stateChanged();
}

// ---- Logout. The token stays known, for the next sign-in.

void FcmTokenLifecycle::NoteSignedOut() {
    sendRequested = isAuthenticated = false;
    stateChanged();
}

Task<void> FcmTokenLifecycle::OnPreLogout(CancellationToken token) {
    const bool wasAuthenticated = isAuthenticated;
    NoteSignedOut();
    if (disposed || !wasAuthenticated || serverFcmUnsupported || !client->IsReady() || !HasToken()) co_return;
    if (isSending) {                            // an update that arrives after the deletion would undo it
        auto arrived = WhenAny(sending, Delay(MostSecondsOfWaitAtLogout, token));
        co_await arrived;
        updating.Cancel();
    }
    try {
        auto deletion = client->DeleteToken(token);
        co_await deletion;
        Trace("FCM token deleted on server");
    } catch (const OperationCanceledException&) {
        Log().Info("FCM token delete cancelled during logout");
    } catch (...) {
        if (HasStatus(std::current_exception(), StatusCode::Unimplemented)) {
            serverFcmUnsupported = true;
            Log().Info(
                "FCM token delete returned Unimplemented; server has no FCM service. Disabling FCM RPCs for this process.");
        } else Log().Exception(std::current_exception(), "Failed to delete FCM token on server: " + CaughtMessage());
    }
}

Task<void> FcmTokenLifecycle::OnLogout() {
    NoteSignedOut();
    return Task<void>::FromResult();
}

}
