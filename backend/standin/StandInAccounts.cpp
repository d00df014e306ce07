/*
 * Plays the account part of the server on a table of accounts in memory, which Save and Load carry
 * to JSON and back. The constructor registers a handler for each method with the backend, and
 * these handlers share the one state. A sign-in turns its request into a Login, finds or creates
 * the account that holds it and answers with two tokens for that user id. Later calls come with
 * the id in call.userId and read or change that account. Handlers refuse a request by throwing
 * RpcException.
 */
#include "backend/standin/StandInAccounts.h"

#include "engine/base/StoredJson.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "nakama.pb.h"
#include "updatecheck.pb.h"

RECORD_TABLE(Nakama::StandInAccounts::Login, FIELD(provider), FIELD(id));
RECORD_TABLE(Nakama::StandInAccounts::Account, FIELD(logins), FIELD(passwordHash), FIELD(displayName), FIELD(avatarUrl),
    FIELD(createdUnixSeconds));
RECORD_TABLE(Nakama::StandInAccounts::State, FIELD(accounts), FIELD(created));

namespace wire = nakama::api;
using google::protobuf::Empty;

namespace Nakama {

// The backend's constructor walks the list of such entries and creates one service for each, kept
// under its name.
static StandInServiceOf<StandInAccounts> entry("accounts");

using TokenUse = StandInBackend::TokenUse;

StandInAccounts::StandInAccounts(StandInBackend& backend) : backend(backend) {
    AddProbes();
    AddSignIn();
    AddAccount();
    AddLinks();
    AddUnlinks();
}

// Stores the accounts and the counter only. newDevicesJoin and emailCode lie outside the state, so
// Load leaves them as they are.
JsonValue StandInAccounts::Save() const { return ToStoredJson(state); }
void StandInAccounts::Load(const JsonValue& json) { state = FromStoredJson<State>(json); }

// Searches account by account. Link refuses a login that another account holds, so the first match
// is also the only one.
std::string StandInAccounts::UserOf(const Login& login) const {
    for (const auto& [userId, account] : state.accounts)
        if (account.logins.contains(login)) return userId;
    return "";
}

std::string StandInAccounts::FindOrCreate(const Login& login) {
    std::string userId = UserOf(login);
    // Applies to unknown devices only: a known one keeps its account, and an unknown login of
    // another provider gets a new one.
    if (userId.empty() && login.provider == "device") userId = newDevicesJoin;
    if (userId.empty()) {
        // The counter is stored and never goes down, so ids aren't reused: when user-1 is deleted,
        // the next account is user-2, not user-1 again.
        userId = "user-" + std::to_string(++state.created);
        state.accounts[userId].createdUnixSeconds = backend.Now().UnixSeconds();
    }
    // For a login that was found this changes nothing, as the set already holds it. For a new
    // account or a joining device it is the step that makes the login known.
    Link(userId, login);
    return userId;
}

void StandInAccounts::Link(const std::string& userId, const Login& login) {
    // Thrown before anything changes, so a refused link leaves both accounts as they were. Linking
    // one's own login again is no error.
    if (const std::string owner = UserOf(login); !owner.empty() && owner != userId)
        throw RpcException({StatusCode::AlreadyExists, "This " + login.provider + " id is already in use."});
    state.accounts[userId].logins.insert(login);
}

void StandInAccounts::CheckCode(const std::string& code) const {
    if (code != emailCode) throw RpcException({StatusCode::InvalidArgument, "The code is wrong."});
}

void StandInAccounts::AddProbes() {
    backend.On<Empty, wire::EchoResponse>("Echo", [](auto&, auto& answer, auto&) { answer.add_ips("127.0.0.1"); });
    backend.On<Empty, google::protobuf::StringValue>(
        "Version", [](auto&, auto& answer, auto&) { answer.set_value("3.22.0"); });
    backend.On<Empty, wire::ServerTime>("ServerTime",
        [this](auto&, auto& answer, auto&) { answer.set_epoch_seconds(int(backend.Now().UnixSeconds())); });
    backend.On<wire::UpdateCheckRequest, wire::UpdateCheckResponse>(
        "UpdateCheck/UpdateCheck", [](auto&, auto& answer, auto&) { answer.set_action(wire::NONE); });
    // Zero bytes are a valid protobuf message with every field at its default, so one handler
    // serves three methods whatever their answer types are. No letter is sent; the code to type in
    // is emailCode.
    for (const char* method : {"OnSessionInit", "AuthenticateEmailRequestCode", "AccountService/LinkEmailRequestCode"})
        backend.OnBytes(method, [](const ReceivedCall&) { return std::string(); });
}

// ---- Signing in

template <class Request, class FindUser>
static void OnSignIn(StandInBackend& backend, const char* method, FindUser findUser) {
    backend.On<Request, wire::Session>(
        method, [&backend, findUser](const Request& request, wire::Session& session, auto&) {
            // Runs first, so a refusal thrown in it leaves before any token is made. The lifetimes
            // are read at each call, so a change in the backend counts from the next sign-in on.
            const std::string userId = findUser(request);
            session.set_token(backend.MakeToken(userId, backend.tokenSeconds, TokenUse::Access));
            session.set_refresh_token(backend.MakeToken(userId, backend.refreshTokenSeconds, TokenUse::Refresh));
            session.set_user_id(userId);
        });
}

void StandInAccounts::AddSignIn() {
    // The user comes out of the refresh token, not from a login, and both tokens are renewed.
    OnSignIn<wire::SessionRefreshRequest>(backend, "SessionRefresh",
        [this](auto& request) { return backend.UserOfToken(request.token(), TokenUse::Refresh); });
    OnSignIn<wire::AuthenticateDeviceRequest>(backend, "AuthenticateDevice",
        [this](auto& request) { return FindOrCreate({"device", request.account().id()}); });
    OnSignIn<wire::AuthenticateAppleRequest>(backend, "AuthenticateApple",
        [this](auto& request) { return FindOrCreate({"apple", request.account().token()}); });
    OnSignIn<wire::AuthenticateFacebookRequest>(backend, "AuthenticateFacebook",
        [this](auto& request) { return FindOrCreate({"facebook", request.account().token()}); });
    OnSignIn<wire::AuthenticateGoogleRequest>(backend, "AuthenticateGoogle",
        [this](auto& request) { return FindOrCreate({"google", request.account().token()}); });
    // The code itself is the id, so a player who comes once with a token and once with a code has
    // two accounts, unless the two texts are equal.
    OnSignIn<wire::AuthenticateGoogleWithCodeRequest>(backend, "AuthenticateGoogleWithCode",
        [this](auto& request) { return FindOrCreate({"google", request.code()}); });
    OnSignIn<wire::AuthenticateGameCenterRequest>(backend, "AuthenticateGameCenter",
        [this](auto& request) { return FindOrCreate({"gamecenter", request.account().player_id()}); });
    OnSignIn<wire::AuthenticateEmailVerifyCodeRequest>(backend, "AuthenticateEmailVerifyCode", [this](auto& request) {
        // Comes before the search, so a wrong code creates no account.
        CheckCode(request.code());
        return FindOrCreate({"email", request.email()});
    });
    OnSignIn<wire::AuthenticateEmailRequest>(backend, "AuthenticateEmail", [this](auto& request) {
        const Login login{"email", request.account().email()};
        const std::string password = Crypto::Hex(Crypto::Sha256(request.account().password()));
        // An unknown email creates the account with this password, which then passes the check
        // below. An account made through an emailed code has an empty hash, which no SHA-256 in
        // hex equals, so a password is refused there until LinkEmail sets one.
        if (UserOf(login).empty()) state.accounts[FindOrCreate(login)].passwordHash = password;
        if (state.accounts[UserOf(login)].passwordHash != password)
            throw RpcException({StatusCode::Unauthenticated, "Invalid credentials."});
        return UserOf(login);
    });
}

// ---- The account

static void Describe(const std::string& userId, const StandInAccounts::Account& account, wire::Account& answer) {
    wire::User& user = *answer.mutable_user();
    user.set_id(userId);
    user.set_display_name(account.displayName);
    user.set_avatar_url(account.avatarUrl);
    user.mutable_create_time()->set_seconds(account.createdUnixSeconds);
    // The set is ordered by provider and then id, and each provider but the device has a single
    // field. Of two google ids "a" and "b" the answer therefore shows "b", while devices are added
    // one by one to both lists.
    for (const auto& [provider, id] : account.logins) {
        if (provider == "email") answer.set_email(id);
        else if (provider == "google") user.set_google_id(id);
        else if (provider == "apple") user.set_apple_id(id);
        else if (provider == "facebook") user.set_facebook_id(id);
        else if (provider == "gamecenter") user.set_gamecenter_id(id);
        else {
            answer.add_devices()->set_id(id);
            user.add_device_ids(id);
        }
    }
}

void StandInAccounts::AddAccount() {
    backend.On<Empty, wire::Account>("AccountService/GetAccount",
        [this](auto&, auto& answer, auto& call) { Describe(call.userId, state.accounts[call.userId], answer); });
    backend.On<wire::UpdateAccountReq, Empty>("AccountService/UpdateAccount", [this](auto& request, auto&, auto& call) {
        Account& account = state.accounts[call.userId];
        // A missing wrapper leaves the old value; one that is present but empty clears it.
        if (request.has_display_name()) account.displayName = request.display_name().value();
        if (request.has_avatar_url()) account.avatarUrl = request.avatar_url().value();
    });
    backend.On<Empty, Empty>(
        "AccountService/DeleteAccount", [this](auto&, auto&, auto& call) { backend.TellAccountDeleted(call.userId); });
    // The caller's account stays, with its records; of the other one only the ways in are left.
    backend.On<wire::MergeAccountReq, wire::MergeAccountResp>(
        "AccountService/MergeAccount", [this](auto& request, auto& answer, auto& call) {
            const std::string from = backend.UserOfToken(request.from_account_session_token(), TokenUse::Access);
            // Without this check the account would be merged into itself and then deleted.
            if (from == call.userId) throw RpcException({StatusCode::InvalidArgument, "It is the same account."});
            Account& kept = state.accounts[call.userId];
            // Moves the logins over before the other account is deleted. The reference to the kept
            // account stays valid throughout, because adding or erasing other entries of a
            // std::map doesn't move it.
            kept.logins.merge(state.accounts[from].logins);
            if (kept.passwordHash.empty()) kept.passwordHash = state.accounts[from].passwordHash;
            backend.TellAccountDeleted(from);
            Describe(call.userId, kept, *answer.mutable_account());
        });
}

template <class Request, class LoginOf>
static void OnLink(StandInBackend& backend, StandInAccounts& accounts, const std::string& method, LoginOf loginOf) {
    backend.On<Request, Empty>("AccountService/" + method,
        [&accounts, loginOf](auto& request, auto&, auto& call) { accounts.Link(call.userId, loginOf(request)); });
}

void StandInAccounts::AddLinks() {
    OnLink<wire::LinkDeviceReq>(
        backend, *this, "LinkDevice", [](auto& request) { return Login{"device", request.id()}; });
    OnLink<wire::LinkAppleReq>(
        backend, *this, "LinkApple", [](auto& request) { return Login{"apple", request.token()}; });
    OnLink<wire::LinkGoogleReq>(
        backend, *this, "LinkGoogle", [](auto& request) { return Login{"google", request.token()}; });
    OnLink<wire::LinkGoogleWithCodeReq>(
        backend, *this, "LinkGoogleWithCode", [](auto& request) { return Login{"google", request.code()}; });
    OnLink<wire::LinkFacebookReq>(
        backend, *this, "LinkFacebook", [](auto& request) { return Login{"facebook", request.account().token()}; });
    OnLink<wire::LinkGameCenterReq>(backend, *this, "LinkGameCenter",
        [](auto& request) { return Login{"gamecenter", request.account().player_id()}; });
    OnLink<wire::LinkEmailVerifyCodeReq>(backend, *this, "LinkEmailVerifyCode", [this](auto& request) {
        CheckCode(request.code());
        return Login{"email", request.email()};
    });
    backend.On<wire::LinkEmailReq, Empty>("AccountService/LinkEmail", [this](auto& request, auto&, auto& call) {
        // Comes first: when the email is another's, it throws and the caller's old password stays.
        Link(call.userId, {"email", request.email()});
        state.accounts[call.userId].passwordHash = Crypto::Hex(Crypto::Sha256(request.password()));
    });
}

void StandInAccounts::AddUnlinks() {
    for (const std::string provider : {"Apple", "Email", "Facebook", "Google", "GameCenter"})
        backend.On<Empty, Empty>("AccountService/Unlink" + provider, [this, provider](auto&, auto&, auto& call) {
            // Removes every login of the provider, the last way in included. The method name keeps
            // its capitals while the login is stored in small letters: UnlinkGameCenter removes
            // "gamecenter".
            std::erase_if(state.accounts[call.userId].logins,
                [&](const Login& login) { return login.provider == ToLower(provider); });
        });
    using Answer = wire::UnlinkDeviceV2Resp;
    backend.On<wire::UnlinkDeviceV2Req, Answer>(
        "AccountService/UnlinkDeviceV2", [this](auto& request, auto& answer, auto& call) {
            std::set<Login>& logins = state.accounts[call.userId].logins;
            const Login login{"device", request.id()};
            // An unknown id is reported as such even with force. With one device as the only
            // login, the call is refused without force and succeeds with it. The refusal travels
            // in the status of a normal answer, not as an error.
            answer.set_status(!logins.contains(login)                  ? Answer::FAILURE_ID_NOT_FOUND
                              : logins.size() == 1 && !request.force() ? Answer::FAILURE_ONLY_LOGIN_METHOD
                                                                       : Answer::SUCCESS);
            if (answer.status() == Answer::SUCCESS) logins.erase(login);
        });
}

}
