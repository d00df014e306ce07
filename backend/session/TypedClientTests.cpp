/*
 * These tests drive the typed Nakama clients against a backend double that keeps the calls it
 * received and can be told what to answer or refuse. An OnlineTest has to connect before its
 * clients send anything, and a case waits for a sent call to end before it looks at the result or
 * at the backend. The four cases cover what is sent, what is refused locally, how answers are
 * converted, and what is logged when the server refuses. Expected values are plain text in tables,
 * so covering another operation mostly means adding a row.
 */
#include "tests/backend/OnlineTest.h"

#include "accounts.pb.h"
#include "nakama.pb.h"
#include "ombrel.pb.h"
#include "updatecheck.pb.h"
#include "users.pb.h"
#include <doctest/doctest.h>
#include <functional>

using namespace Nakama;
namespace wire = nakama::api;

// What the server got, as text: {token: "a"}
template <class Request> static std::string Read(const ReceivedCall& call) {
    // Parsing starts from the raw bytes, so the check covers what was sent and not the objects the
    // client built. Bytes that don't parse give "unreadable", which equals no expected text in the
    // table and so fails the row.
    Request request;
    return request.ParseFromString(call.request) ? request.ShortDebugString() : "unreadable";
}

// One table holds a row for each call, and a single loop makes the calls and compares method,
// authorization, body and the three extra headers. The rows share one connection and one backend.
TEST_CASE("each operation sends its request with the headers of its kind") {
    OnlineTest game;
    // Player calls without a token of their own must take this one, which is why their rows expect
    // "Bearer session".
    game.player->token = "session";
    REQUIRE(game.Connect());
    const auto api = game.Client<INakamaApiClient>();
    const auto account = game.Client<IAccountClient>();
    const auto updates = game.Client<IUpdateCheckClient>();
    const auto users = game.Client<IUserClient>();
    const auto ombrel = game.Client<IOmbrelClient>();
    // Six different values make a swapped field visible: the request text names each field next to
    // its value.
    const AccountGameCenter gameCenter{"p", "b", 5, "s", "sig", "url"};
    // The three authorizations a row can expect: the app's own, the signed-in player's, or "none"
    // where the call should carry no such header. GetAccountAsync shows the choice: no token
    // argument gives "Bearer session", "other" gives "Bearer other", and an empty token gives
    // "none".
    const char *app = "Basic dGVzdC1rZXk6", *player = "Bearer session", *none = "none";
    struct Case {
        // A function and not a finished task, so that the call is made only when the loop reaches
        // its row. With all calls made up front, the last received call would not belong to the
        // row being checked.
        std::function<AnyTask()> act;
        const char *method, *authorization;
        // Read for the request type of this row. As a plain function pointer it lets rows with
        // different message types share one array.
        std::string (*read)(const ReceivedCall&);
        // The text shows just the fields that are set. The Android rule is expected without a
        // platform while the iOS check shows "platform: IOS", and an empty display name still
        // appears as "display_name { }" because the field is present though its value is empty.
        const char* request;
    };
    const Case cases[] = {
        {[&] { return api->EchoAsync(); }, "Nakama/Echo", none, &Read<google::protobuf::Empty>, ""},
        {[&] { return api->GetVersionAsync(); }, "Nakama/Version", none, &Read<google::protobuf::Empty>, ""},
        {[&] { return api->GetServerTimeAsync(); }, "Nakama/ServerTime", none, &Read<google::protobuf::Empty>, ""},
        {[&] { return api->SessionRefreshAsync("r"); }, "Nakama/SessionRefresh", app,
            &Read<wire::SessionRefreshRequest>, "token: \"r\""},
        {[&] { return api->AuthenticateAppleAsync("t"); }, "Nakama/AuthenticateApple", app,
            &Read<wire::AuthenticateAppleRequest>, "account { token: \"t\" }"},
        {[&] { return api->AuthenticateGameCenterAsync(gameCenter); }, "Nakama/AuthenticateGameCenter", app,
            &Read<wire::AuthenticateGameCenterRequest>,
            "account { player_id: \"p\" bundle_id: \"b\" timestamp_seconds: 5 salt: \"s\" signature: \"sig\" public_key_url: \"url\" }"},
        {[&] { return api->AuthenticateDeviceAsync("d", ""); }, "Nakama/AuthenticateDevice", app,
            &Read<wire::AuthenticateDeviceRequest>, "account { id: \"d\" }"},
        {[&] { return api->AuthenticateEmailAsync("e", "p"); }, "Nakama/AuthenticateEmail", app,
            &Read<wire::AuthenticateEmailRequest>, "account { email: \"e\" password: \"p\" }"},
        {[&] { return api->AuthenticateFacebookAsync("t"); }, "Nakama/AuthenticateFacebook", app,
            &Read<wire::AuthenticateFacebookRequest>, "account { token: \"t\" }"},
        {[&] { return api->AuthenticateGoogleAsync("t"); }, "Nakama/AuthenticateGoogle", app,
            &Read<wire::AuthenticateGoogleRequest>, "account { token: \"t\" }"},
        {[&] { return api->AuthenticateGoogleWithCodeAsync("c"); }, "Nakama/AuthenticateGoogleWithCode", app,
            &Read<wire::AuthenticateGoogleWithCodeRequest>, "code: \"c\""},
        {[&] { return api->AuthenticateEmailRequestCodeAsync("e"); }, "Nakama/AuthenticateEmailRequestCode", app,
            &Read<wire::AuthenticateEmailRequestCodeRequest>, "email: \"e\""},
        {[&] { return api->AuthenticateEmailVerifyCodeAsync("e", "c"); }, "Nakama/AuthenticateEmailVerifyCode", app,
            &Read<wire::AuthenticateEmailVerifyCodeRequest>, "email: \"e\" code: \"c\""},
        {[&] { return account->GetAccountAsync(); }, "AccountService/GetAccount", player,
            &Read<google::protobuf::Empty>, ""},
        {[&] { return account->GetAccountAsync({}, "other"); }, "AccountService/GetAccount", "Bearer other",
            &Read<google::protobuf::Empty>, ""},
        {[&] { return account->GetAccountAsync({}, ""); }, "AccountService/GetAccount", none,
            &Read<google::protobuf::Empty>, ""},
        {[&] { return account->UpdateAccountAsync("", {}); }, "AccountService/UpdateAccount", player,
            &Read<wire::UpdateAccountReq>, "display_name { }"},
        {[&] { return account->MergeAccountAsync("from", "over"); }, "AccountService/MergeAccount", "Bearer over",
            &Read<wire::MergeAccountReq>, "from_account_session_token: \"from\""},
        {[&] { return account->DeleteAccountAsync(); }, "AccountService/DeleteAccount", player,
            &Read<wire::DeleteAccountReq>, ""},
        {[&] { return account->LinkAppleAsync("t"); }, "AccountService/LinkApple", player, &Read<wire::LinkAppleReq>,
            "token: \"t\""},
        {[&] { return account->LinkDeviceAsync("d"); }, "AccountService/LinkDevice", player, &Read<wire::LinkDeviceReq>,
            "id: \"d\""},
        {[&] { return account->LinkEmailAsync("e", "p"); }, "AccountService/LinkEmail", player,
            &Read<wire::LinkEmailReq>, "email: \"e\" password: \"p\""},
        {[&] { return account->LinkFacebookAsync("t"); }, "AccountService/LinkFacebook", player,
            &Read<wire::LinkFacebookReq>, "account { token: \"t\" }"},
        {[&] { return account->LinkEmailVerifyCodeAsync("e", "c"); }, "AccountService/LinkEmailVerifyCode", player,
            &Read<wire::LinkEmailVerifyCodeReq>, "email: \"e\" code: \"c\""},
        {[&] { return account->UnlinkDeviceAsync("d", true); }, "AccountService/UnlinkDeviceV2", player,
            &Read<wire::UnlinkDeviceV2Req>, "id: \"d\" force: true"},
        {[&] { return account->UnlinkGameCenterAsync(); }, "AccountService/UnlinkGameCenter", player,
            &Read<wire::UnLinkGameCenterReq>, ""},
        {[&] { return updates->UpdateCheck(MobilePlatform::Ios, "1.2"); }, "UpdateCheck/UpdateCheck", app,
            &Read<wire::UpdateCheckRequest>, "platform: IOS current_version: \"1.2\""},
        {[&] { return updates->AddUpdateCheckRule(MobilePlatform::Android, "1", "2", UpdateCheckAction::Recommend); },
            "UpdateCheck/AddUpdateCheckRule", player, &Read<wire::UpdateCheckRuleRequest>,
            "version_start: \"1\" version_end: \"2\" action: RECOMMEND"},
        {[&] { return updates->ClearAllUpdateCheckRules(); }, "UpdateCheck/ClearAllUpdateCheckRules", player,
            &Read<google::protobuf::Empty>, ""},
        {[&] { return updates->UpdateCompetitiveEventsMinVersion("3"); },
            "UpdateCheck/UpdateCompetitiveEventsMinVersion", player, &Read<wire::UpdateCompetitiveEventsMinVersionReq>,
            "min_version_competitive_events: \"3\""},
        {[&] { return users->GetUserClientAttributesAsync("u"); }, "UserService/GetUserClientAttributes", player,
            &Read<wire::GetUserClientAttributesReq>, "user_id: \"u\""},
        {[&] { return users->GetUserLastActiveTimeAsync("u"); }, "UserService/GetUserLastActiveTime", player,
            &Read<wire::GetUserLastActiveTimeReq>, "user_id: \"u\""},
        {[&] { return ombrel->GetOmbrelConfigWithFallback("i", "f"); }, "Ombrel/GetOmbrelConfigWithFallback", player,
            &Read<wire::GetOmbrelConfigReq>, "config_id: \"i\" feature_id: \"f\""},
        {[&] { return ombrel->SetOmbrelConfigDebug("i", "{}"); }, "Ombrel/SetOmbrelConfigDebug", player,
            &Read<wire::SetOmbrelConfigReq>, "config_id: \"i\" config_json: \"{}\""},
    };
    // Order matters little here, since each row compares only the call it made itself.
    for (const Case& expected : cases) {
        const AnyTask task = expected.act();
        // REQUIRE stops the case if the task doesn't end; going on would compare the call of an
        // earlier row.
        REQUIRE(Ends(task));
        // The newest call is the one just made, because the previous row had ended before this one
        // began.
        const ReceivedCall call = game.backend.Calls().back();
        // The table leaves out the package, so "Nakama/Echo" is compared as
        // "/nakama.api.Nakama/Echo".
        CHECK(call.method == std::string("/nakama.api.") + expected.method);
        // The method is passed as the message because a failure inside the loop would not show
        // which row it came from.
        CHECK_MESSAGE(call.Header("authorization") == expected.authorization, expected.method);
        CHECK_MESSAGE(expected.read(call) == expected.request, expected.method);
        // Probes are the calls of the Nakama service with an empty body: Echo, Version and
        // ServerTime. Both conditions are needed: GetAccount has an empty body too but belongs to
        // another service, and SessionRefresh is in the Nakama service but has a body. A new row
        // with an empty body under "Nakama/" would be taken for a probe.
        const bool isProbe =
            std::string_view(expected.request).empty() && std::string_view(expected.method).starts_with("Nakama/");
        CHECK(call.Header("platform") == (isProbe ? "none" : "android"));
        CHECK(call.Header("version") == (isProbe ? "none" : "1.4.0"));
        // The expected time is read after the call, so equality needs the trusted clock to give
        // the same value as when the request was sent.
        CHECK(call.Header("sentat") ==
              (isProbe ? "none" : std::to_string(DravikServices::Get<ITrustedTimeService>()->Timestamp())));
    }
}

// Arguments are checked in order and the first bad one is reported: with email and password both
// empty the error names the email, and with both Ombrel arguments empty it names the id.
TEST_CASE("wrong arguments are refused before anything is sent, the first one first") {
    OnlineTest game;
    REQUIRE(game.Connect());
    const auto api = game.Client<INakamaApiClient>();
    const auto account = game.Client<IAccountClient>();
    // The calls are made while this array is being filled, and nothing waits for them afterwards.
    // A refusal must therefore be in the task as soon as the call returns.
    const std::pair<AnyTask, const char*> cases[] = {
        {api->AuthenticateDeviceAsync("", "x"), "ArgumentException: Device ID cannot be null or empty"},
        {api->AuthenticateEmailAsync("", ""), "ArgumentException: Email cannot be null or empty"},
        {api->AuthenticateEmailVerifyCodeAsync("e", ""), "ArgumentException: Code cannot be null or empty"},
        {api->SessionRefreshAsync(""), "ArgumentException: Refresh token cannot be null or empty"},
        {account->MergeAccountAsync(""), "ArgumentException: Session token cannot be null or empty"},
        {account->LinkEmailAsync("e", ""), "ArgumentException: Password cannot be null or empty"},
        {game.Client<IUserClient>()->GetUserLastActiveTimeAsync(""),
            "ArgumentException: User ID cannot be null or empty"},
        {game.Client<IOmbrelClient>()->GetOmbrelConfig("", ""), "ArgumentException: Id cannot be null or empty"},
        {game.Client<IUpdateCheckClient>()->UpdateCheck(MobilePlatform(2), "1"),
            "ArgumentOutOfRangeException: Value is out of range: 2"},
    };
    // The error's type and its text are compared together, so rewording a message breaks its row.
    for (const auto& [task, error] : cases) CHECK(Describe(task.Error()) == error);
    // Checked after all the rows, this proves that none of them reached the server, although the
    // connection was open.
    CHECK(game.backend.Calls().empty());
    CHECK(game.Problems() == "");
    // A client made outside the connected game has no server to call. It must report this through
    // the task's error, with the full service name, and not by throwing from the call.
    CHECK(Describe(MakeNakamaApiClient()->EchoAsync().Error()) ==
          "InvalidOperationException: nakama.api.Nakama was called before the server was initialized.");
}

// The first half reads an account with few fields set; the second sends enum numbers through two
// operations to see how known and unexpected ones are converted.
TEST_CASE("answers become records, what is absent stays absent") {
    OnlineTest game;
    game.SignIn("u");
    REQUIRE(game.Connect());
    // The answer sets the user's id and update time and one device, and leaves the creation and
    // disable times out on purpose for the checks below.
    game.backend.On<google::protobuf::Empty, wire::Account>(
        "AccountService/GetAccount", [](const auto&, wire::Account& answer, const auto&) {
            answer.mutable_user()->set_id("u");
            answer.mutable_user()->mutable_update_time()->set_seconds(1798272000);
            answer.add_devices()->set_id("phone");
        });
    auto account = game.Client<IAccountClient>()->GetAccountAsync();
    REQUIRE(Ends(account));
    // The user is optional in the record, so this must hold before the lines below dereference it.
    REQUIRE(account.Result().user);
    // A missing time takes two forms: the creation time becomes the default DateTime, while the
    // disable time further down stays empty.
    CHECK(account.Result().user->createTime == DateTime());
    // 1798272000 seconds after the start of 1970 is 359 days and 8 hours into 2026, which is 26
    // December, 08:00 UTC.
    CHECK(account.Result().user->updateTime == DateTime(2026, 12, 26, 8, 0, 0));
    CHECK(account.Result().devices[0].id == "phone");
    CHECK_FALSE(account.Result().disableTime);

    // Both handlers capture these by reference, so assigning a new number changes the next answer
    // without registering the handler again.
    int action = 2, status = 3;
    game.backend.On<wire::UpdateCheckRequest, wire::UpdateCheckResponse>(
        "UpdateCheck/UpdateCheck", [&](const auto&, wire::UpdateCheckResponse& answer, const auto&) {
            answer.set_action(wire::UpdateCheckAction(action));
        });
    game.backend.On<wire::UnlinkDeviceV2Req, wire::UnlinkDeviceV2Resp>(
        "AccountService/UnlinkDeviceV2", [&](const auto&, wire::UnlinkDeviceV2Resp& answer, const auto&) {
            answer.set_status(wire::UnlinkDeviceV2Resp::UnlinkDeviceV2Status(status));
        });
    // A failed call gives -1, so that success and failure can be compared as one number.
    const auto check = [&] {
        auto answer = game.Client<IUpdateCheckClient>()->UpdateCheck(MobilePlatform::Android, "1");
        REQUIRE(Ends(answer));
        return answer.IsSucceeded() ? int(answer.Result().action) : -1;
    };
    // This reads the result without asking for success, because an unexpected status must still
    // produce a normal answer.
    const auto unlink = [&] {
        auto answer = game.Client<IAccountClient>()->UnlinkDeviceAsync("phone", false);
        REQUIRE(Ends(answer));
        return answer.Result().status;
    };
    // With the starting numbers, action 2 is read as None and status 3 as FailureOnlyLoginMethod.
    CHECK(check() == int(UpdateCheckAction::None));
    CHECK(unlink() == UnlinkDeviceStatus::FailureOnlyLoginMethod);
    action = 3;
    status = 9;
    // The two conversions differ for numbers they don't map: action 3 makes the whole call fail,
    // while status 9 becomes the general Failure.
    CHECK(check() == -1);
    CHECK(unlink() == UnlinkDeviceStatus::Failure);
}

// The same status code can be expected in one operation and an error in another: AlreadyExists is
// a normal conflict when linking Google, but a failure when merging accounts. A cancelled call
// logs nothing.
TEST_CASE("a refused link is logged as loud as it is surprising") {
    OnlineTest game;
    REQUIRE(game.Connect());
    const auto account = game.Client<IAccountClient>();
    // Here the method is only the part after "AccountService/", and the log is the entire expected
    // text, with its line break.
    struct {
        const char* method;
        StatusCode code;
        std::function<AnyTask()> act;
        const char* log;
    } const cases[] = {
        {"LinkGoogle", StatusCode::AlreadyExists, [&] { return account->LinkGoogleAsync("t"); },
            "NakamaLogger.Accounts: LinkGoogleAsync returned AlreadyExists (expected for account-link conflicts; handled via the account-merge flow, not an error). Detail: why\n"},
        {"LinkGoogleWithCode", StatusCode::InvalidArgument, [&] { return account->LinkGoogleWithCodeAsync("c"); },
            "NakamaLogger.Accounts: LinkGoogleWithCodeAsync failed (InvalidArgument); caller may fall back to an alternate Google token mode. Detail: why\n"},
        {"LinkApple", StatusCode::Unavailable, [&] { return account->LinkAppleAsync("t"); },
            "NakamaLogger.Accounts: LinkAppleAsync failed: RpcException: Status(StatusCode=\"Unavailable\", Detail=\"why\")\n"},
        {"MergeAccount", StatusCode::AlreadyExists, [&] { return account->MergeAccountAsync("t"); },
            "NakamaLogger.Accounts: MergeAccountAsync failed: RpcException: Status(StatusCode=\"AlreadyExists\", Detail=\"why\")\n"},
        {"LinkDevice", StatusCode::Cancelled, [&] { return account->LinkDeviceAsync("t"); }, ""},
    };
    for (const auto& [method, code, act, log] : cases) {
        // The refusal has to be in place before the call is made, or the backend would answer in
        // its usual way.
        game.backend.Refuse(std::string("AccountService/") + method, code, "why");
        const AnyTask task = act();
        REQUIRE(Ends(task));
        // Logging must not swallow or replace the error: the caller gets the RpcException even in
        // the cancelled row, whose log stays empty.
        CHECK(TypeNameOfError(task.Error()) == "RpcException");
        // Each row expects its own text alone, so what earlier rows logged must no longer be in
        // Problems here.
        CHECK(game.Problems() == log);
    }
}
