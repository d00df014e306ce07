/*
 * Runs the server's side of a call: Answer takes it, applies what a test has set to go wrong, and
 * lets CarryOut check the credentials, run the handler and save the state. One recursive lock
 * guards the maps, the tokens' eras and the services, so a handler may call back into the server
 * while its own call holds the lock. Tokens are signed with a key that lives in the state file,
 * which is why they still hold after a restart with the same file. The startup hook at the end
 * creates such a server for a game whose settings name no host.
 */
#include "backend/standin/StandInBackend.h"

#include "backend/core/NakamaSettings.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Files.h"
#include "engine/scene/Run.h"
#include "sdk/AppServices.h"
#include "sdk/DravikServices.h"
#include "sdk/standin/StandInRemote.h"
#include "sdk/standin/StandIns.h"

namespace Nakama {

// Entries in other source files put themselves on this list from their constructors, in no fixed
// order. constinit sets the null before any of them runs; a later initialization would wipe
// entries already added.
constinit StandInServiceEntry* StandInServiceEntry::first = nullptr;

// "Echo" becomes "/nakama.api.Nakama/Echo" and "UpdateCheck/UpdateCheck" becomes
// "/nakama.api.UpdateCheck/UpdateCheck". A name that starts with a slash comes back unchanged, so
// a full name may be passed through again.
std::string StandInBackend::FullMethod(const std::string& method) {
    if (method.starts_with('/')) return method;
    return (method.find('/') == method.npos ? "/nakama.api.Nakama/" : "/nakama.api.") + method;
}

// A second handler for the same method replaces the first, which lets a test override what a
// service has added.
void StandInBackend::OnBytes(const std::string& method, Callback<std::string(const ReceivedCall&)> handler) {
    std::lock_guard guard(lock);
    handlers[FullMethod(method)] = std::move(handler);
}

// Takes no lock itself: callers hold it while they use the name.
std::string StandInBackend::Served(const std::string& method) const {
    const std::string full = FullMethod(method);
    if (!handlers.contains(full)) throw ArgumentException("The stand-in server has no method " + full);
    return full;
}

std::vector<ReceivedCall> StandInBackend::Calls(const std::string& method) const {
    // The result is a copy, so the caller can read it while further calls come in.
    std::lock_guard guard(lock);
    if (method.empty()) return calls;
    const std::string full = Served(method);
    std::vector<ReceivedCall> found;
    for (const ReceivedCall& call : calls)
        if (call.method == full) found.push_back(call);
    return found;
}

void StandInBackend::TellAccountDeleted(const std::string& userId) {
    std::lock_guard guard(lock);
    // From here on UserOfToken refuses this user's tokens, even those that haven't expired. The
    // set reaches the file with the next Save.
    deletedUsers.insert(userId);
    for (const auto& [name, service] : services) service->OnAccountDeleted(userId);
}

// ---- What goes wrong

void StandInBackend::Refuse(const std::string& method, StatusCode code, std::string detail, int times) {
    std::lock_guard guard(lock);
    // Replaces whatever was set for this method before; mishaps don't queue up.
    mishaps[Served(method)] = {{code, std::move(detail)}, times};
}
void StandInBackend::LoseAnswer(const std::string& method, int times) {
    std::lock_guard guard(lock);
    // The last value, true, makes Answer run the handler before it reports the failure.
    mishaps[Served(method)] = {{StatusCode::Unavailable, "The connection was lost."}, times, true};
}
void StandInBackend::AnswerWithoutMessage(const std::string& method) { Refuse(method, StatusCode::OK); }
void StandInBackend::Hold(const std::string& method) {
    std::lock_guard guard(lock);
    // False means that the call waits before its handler runs. The map has one value per method,
    // so a later HoldAnswer turns this hold into its own kind.
    holds[Served(method)] = false;
}
void StandInBackend::HoldAnswer(const std::string& method) {
    std::lock_guard guard(lock);
    holds[Served(method)] = true;
}
// Takes no lock, since each function it picks does so. Held calls stay held until Release or Heal,
// while refusals and lost answers use themselves up.
void StandInBackend::Disturb(const std::string& method, RandomStream& chance) {
    switch (chance.Range(0, 4)) {
        case 0: return Refuse(method, StatusCode::Unavailable, "", chance.Range(1, 4));
        case 1: return LoseAnswer(method, chance.Range(1, 3));
        case 2: return Hold(method);
        default: return HoldAnswer(method);
    }
}
void StandInBackend::SpoilAnswers(Spoiler newSpoiler) {
    std::lock_guard guard(lock);
    spoiler = std::move(newSpoiler);
}
// Ends the mishaps and the spoiler first, so that calls let go by Release no longer meet them. The
// cookie stays. The inner scope gives the lock back before Release is called.
void StandInBackend::Heal() {
    {
        std::lock_guard guard(lock);
        mishaps.clear();
        spoiler = nullptr;
    }
    Release();
}
void StandInBackend::SetCookie(std::string setCookie) {
    std::lock_guard guard(lock);
    cookie = std::move(setCookie);
}

// ---- Answering

StandInBackend::Outcome StandInBackend::Answer(ReceivedCall call) {
    // Held through the handler and the save, which is what makes handlers run one at a time.
    std::lock_guard guard(lock);
    std::optional<Mishap> mishap;
    if (const auto found = mishaps.find(call.method); found != mishaps.end()) {
        // Copied, because the next line may erase the entry. With times = 2 the first call leaves
        // 1, the second leaves 0 and erases it, and the third goes through untouched.
        if (found->second.times > 0) mishap = found->second;
        if (--found->second.times <= 0) mishaps.erase(found);
    }
    // Returns before the handler and the spoiler, so the state is unchanged and the message stays
    // empty, even where the status is OK.
    if (mishap && !mishap->isCarriedOut) return {mishap->status};
    Outcome outcome;
    try {
        outcome.message = CarryOut(call);
    } catch (const RpcException& refusal) {
        outcome.status = refusal.Status();
    } catch (...) {
        // Whatever else a handler throws becomes a status too, so a broken handler fails its own
        // call and the server goes on.
        outcome.status = {StatusCode::Internal, Describe(std::current_exception())};
    }
    // The client gets the mishap's status without a message, but what the handler changed remains.
    if (mishap) outcome = {mishap->status};
    if (spoiler) spoiler(call, outcome.status, outcome.message);
    return outcome;
}

std::string StandInBackend::CarryOut(ReceivedCall& call) {
    const auto handler = handlers.find(call.method);
    if (handler == handlers.end())
        throw RpcException({StatusCode::Unimplemented, "The stand-in server doesn't know " + call.method});
    // Must come before the handler, which reads the user id from the call. An unknown method has
    // already been refused by then, whatever its credentials.
    call.userId = CheckCredentials(call);
    std::string answer = handler->second(call);
    // Saved before the answer leaves, so a client doesn't hear of a success that the file has yet
    // to be given.
    Save();
    return answer;
}

// Gives the caller's user id, for calls that need one.
std::string StandInBackend::CheckCredentials(const ReceivedCall& call) const {
    for (const char* probe : {"Echo", "Version", "ServerTime", "Readiness", "Liveness", "Health"})
        if (call.method == FullMethod(probe)) return "";
    const std::string authorization = call.Header("authorization");
    // The prefix covers each way to sign in, such as AuthenticateDevice. These calls come before
    // there is a valid access token, so they prove themselves with the server key instead.
    if (call.method.starts_with(FullMethod("Authenticate")) || call.method == FullMethod("SessionRefresh") ||
        call.method == FullMethod("UpdateCheck/UpdateCheck")) {
        // HTTP Basic with the key as the user name and an empty password, hence the colon at the
        // end.
        if (authorization == "Basic " + Crypto::Base64(std::string(serverKey) + ":")) return "";
        throw RpcException({StatusCode::Unauthenticated, "Server key invalid"});
    }
    // A missing header reads as "none", which fails here as well as in the comparison above.
    if (!authorization.starts_with("Bearer ")) throw RpcException({StatusCode::Unauthenticated, "Auth token required"});
    return UserOfToken(authorization.substr(7), TokenUse::Access);
}

// ---- Tokens

static std::string Encode(std::string_view bytes) {
    // JSON Web Tokens use the URL alphabet of Base64 without padding.
    return Replace(Replace(Replace(Crypto::Base64(bytes), "+", "-"), "/", "_"), "=", "");
}

// The use decides which eras go in: Access and Refresh tokens carry their own, Any carries both
// and passes as either. The random "jti" keeps two tokens for one user in the same second apart.
std::string StandInBackend::MakeToken(const std::string& userId, int64_t seconds, TokenUse use) const {
    std::lock_guard guard(lock);
    JsonValue claims =
        JsonValue::Object({{"exp", Now().UnixSeconds() + seconds}, {"uid", userId}, {"jti", Crypto::NewGuid()}});
    if (use != TokenUse::Refresh) claims.Set("access", accessEra);
    if (use != TokenUse::Access) claims.Set("refresh", refreshEra);
    const std::string content = Encode(R"({"alg":"HS256","typ":"JWT"})") + "." + Encode(claims.ToText());
    return content + "." + Encode(Crypto::HmacSha256(signingKey, content));
}

std::string StandInBackend::UserOfToken(const std::string& token, TokenUse use) const {
    std::lock_guard guard(lock);
    const bool isRefresh = use == TokenUse::Refresh;
    const std::vector<std::string> parts = Split(token, ".");
    // The signature is compared first, so a payload is decoded and parsed only if it was signed
    // with this key.
    if (parts.size() == 3 && parts[2] == Encode(Crypto::HmacSha256(signingKey, parts[0] + "." + parts[1]))) {
        const JsonValue claims = JsonValue::Parse(Crypto::FromBase64(parts[1]).value());
        // An access token offered as a refresh token has no "refresh" claim and reads as -1. Eras
        // count up from 0, so it doesn't match.
        if (claims[isRefresh ? "refresh" : "access"].AsInt(-1) == (isRefresh ? refreshEra : accessEra) &&
            claims["exp"].AsInt64() > Now().UnixSeconds() && !deletedUsers.contains(claims["uid"].AsText()))
            return claims["uid"].AsText();
    }
    throw RpcException(
        {StatusCode::Unauthenticated, isRefresh ? "Refresh token invalid or expired." : "Auth token invalid"});
}

void StandInBackend::RevokeTokens(TokenUse use) {
    std::lock_guard guard(lock);
    // The comparison adds 1 or 0: Access raises the first era, Refresh the second, Any both.
    // Tokens with the old number then fail in UserOfToken.
    accessEra += use != TokenUse::Refresh;
    refreshEra += use != TokenUse::Access;
}

// ---- The file

void StandInBackend::Load() {
    // Stands when there is no file to read; otherwise the file's key replaces it below and earlier
    // tokens stay valid.
    signingKey = Crypto::Hex(Crypto::RandomBytes(32));
    if (file.empty() || !Files::Read(file, saved)) return;
    try {
        const JsonValue state = JsonValue::Parse(saved);
        // Readable JSON without a key is taken for somebody else's file and goes the same way as a
        // damaged one.
        if (!state["signingKey"].IsText()) throw FormatException("it holds no accounts");
        signingKey = state["signingKey"].AsText(signingKey);
        accessEra = state["accessEra"].AsInt();
        refreshEra = state["refreshEra"].AsInt();
        for (const JsonValue& userId : state["deletedUsers"].Items()) deletedUsers.insert(userId.AsText());
        for (const auto& [name, service] : services)
            if (!state["services"][name].IsNull()) service->Load(state["services"][name]);
    } catch (const FormatException& error) {
        LogWarning("[StandInBackend] {0} is damaged and kept beside as {0}.damaged: {1}", file, error.Message());
        try {
            Files::Move(file, file + ".damaged");
        } catch (const Exception&) {
            file.clear();                       // on in memory; the file may be somebody else's
        }
    }
}

void StandInBackend::Save() {
    if (file.empty()) return;
    JsonValue state =
        JsonValue::Object({{"signingKey", signingKey}, {"accessEra", accessEra}, {"refreshEra", refreshEra}});
    JsonValue& deleted = state.Set("deletedUsers", JsonValue::List());
    for (const std::string& userId : deletedUsers) deleted.Add(userId);
    JsonValue& ofServices = state.Set("services", JsonValue::Object());
    for (const auto& [name, service] : services) ofServices.Set(name, service->Save());
    std::string text = state.ToText(true);
    // Calls that changed nothing don't touch the disk.
    if (text == saved) return;
    try {
        Files::Write(file, text);
        // Set only after the write succeeded, so after a failure the next call finds a difference
        // and tries again.
        saved = std::move(text);
        isBehind = false;
    } catch (const Exception& error) {  // no server stops for a player's full disk
        // Warns once for a row of failures; a successful write resets the flag.
        if (!std::exchange(isBehind, true)) LogWarning("[StandInBackend] {0}", error.Message());
    }
}

// ---- In a run of the game

namespace {
struct NetworkWatch {
    void OnChanged(NetworkState state) { *isReachable = state == NetworkState::Connected; }
    // Shared with the server, so a network change that comes after the server is gone still has a
    // valid flag to write to.
    std::shared_ptr<std::atomic<bool>> isReachable;
};
}

void StandInBackend::FollowNetworkOfThisRun() {
    static PerRun<NetworkWatch> watch;
    const auto network = DravikServices::Get<IConnectivityService>();
    watch->isReachable = isReachable;
    // The event reports changes, so the present state is taken by hand. The flag must be in place
    // first, since OnChanged writes through it.
    watch->OnChanged(network->CurrentState());
    network->onConnectivityChanged.Add(&*watch, &NetworkWatch::OnChanged);
}

void StandInBackend::ServeThisRun() {
    FollowNetworkOfThisRun();
    if (const std::shared_ptr<NakamaSettingsAsset> settings = NakamaSettings::Load())
        for (NakamaEnvironmentDefinition* environment : {&settings->devServer, &settings->prodServer})
            if (environment->host.empty()) *environment = {Address(), serverKey};
}

// A development build that has no server of its own plays against this one.
static StartupHook serveDevelopers(StartupPhase::Earliest, -840, "stand-in server", [] {
    static PerRun<std::unique_ptr<StandInBackend>> backend;
    if (Run::Current()->Options().isHeadless || Files::SaveFolder().empty()) return;
    const std::shared_ptr<NakamaSettingsAsset> settings = NakamaSettings::Load();
    // A host in the chosen environment means that the developer has a server, and no local one is
    // made.
    if (!settings || !settings->EnvironmentDefinition().host.empty()) return;
    *backend = std::make_unique<StandInBackend>(Files::SaveFolder() + "/stand-in-server.json");
    (*backend)->ServeThisRun();
    if (StandIns::AreComplete()) StandIns::Remote().tellsTime = true;      // some events wait for a server's
});

}
