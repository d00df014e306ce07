#include "backend/accounts/push/FcmService.h"
#include "backend/core/NakamaServer.h"
#include "tests/backend/SessionTest.h"
#include <doctest/doctest.h>

using namespace Nakama;

namespace {
const char *const updateCall = "Fcm/FcmTokenUpdate", *const deleteCall = "Fcm/FcmTokenDelete";

// The game as a build with push would put it together.
struct PushTest : SessionTest {
    PushTest() { DravikServices::Get<INakamaServer>()->RegisterClient<IFcmClient>(client); }
    std::string OnServer() {
        Pass(0.1);
        const std::optional<FcmTokenData> data = ResultOf(client->GetToken());
        return data && data->token ? data->token->token : "none";
    }
    std::shared_ptr<IFcmClient> client = MakeFcmClient();
    std::shared_ptr<FcmTokenLifecycle> push = std::make_shared<FcmTokenLifecycle>(client, api, MobilePlatform::Ios);
};

struct Reach {
    void Note(const FcmStatus& status) { heard += status.CanReceivePush() ? "yes " : "no "; }
    std::string heard;
};
}

TEST_CASE("the push token goes to the server at each sign-in and change, and is deleted before the logout") {
    PushTest game;
    game.push->TokenReceived("secret-1");
    CHECK(!game.push->IsTokenRegistered());
    const std::string userId = game.SignIn();
    CHECK(game.OnServer() == "secret-1");
    CHECK(game.backend.Calls(updateCall).back().request == "\x0a\x08secret-1\x10\x01");
    game.push->TokenReceived("secret-1");
    CHECK(game.push->IsTokenRegistered());

    game.backend.Hold(updateCall);
    for (const char* token : {"secret-2", "secret-3", "secret-4"}) game.push->TokenReceived(token);
    REQUIRE(game.WaitsAtServer());
    game.backend.Release();
    CHECK(game.OnServer() == "secret-4");
    CHECK(game.Count(updateCall) == 3);

    ResultOf(game.api->LogoutAsync({}, true));
    CHECK(!game.push->IsTokenRegistered());
    ResultOf(game.api->StartAuthentificationForDevice());
    CHECK(game.OnServer() == "secret-4");
    CHECK(ResultOf(game.client->SendPushDebug(userId, "", ""))->status == FcmSendStatus::NoToken);
    CHECK(!game.Logged("secret-"));
}

TEST_CASE("an update of the push token that is on its way at the logout can't undo the deletion") {
    PushTest game;
    game.SignIn();
    game.backend.Hold(updateCall);
    game.push->TokenReceived("secret");
    REQUIRE(game.WaitsAtServer());
    const auto logout = game.api->LogoutAsync();
    game.Pass(0.5);
    CHECK(game.Count(deleteCall) == 0);
    SUBCASE("and arrives") { game.backend.Release(); }
    SUBCASE("and hangs") {}
    ResultOf(logout);
    CHECK(game.Count(deleteCall) == 1);
}

TEST_CASE("a push token that isn't taken waits for the next occasion; a server without push is left alone") {
    PushTest game;
    game.SignIn();
    SUBCASE("no answer") {
        game.backend.Hold(updateCall);
        game.push->TokenReceived("t");
        game.Pass(31);
        CHECK(game.Logged("FCM token update timed out after 30s"));
    }
    SUBCASE("refused") {
        game.backend.Refuse(updateCall, StatusCode::Internal);
        game.push->TokenReceived("t");
        game.Pass(1);
    }
    SUBCASE("unimplemented") {
        game.backend.Refuse(updateCall, StatusCode::Unimplemented);
        game.push->TokenReceived("t");
        game.Pass(0.1);
        game.push->TokenReceived("u");
        ResultOf(game.api->LogoutAsync());
        CHECK(game.Count(updateCall) + game.Count(deleteCall) == 1);
        return;
    }
    CHECK(
        game.push->Describe() ==
        "hasToken=True authenticated=True clientReady=True pendingSend=True sending=False serverFcmUnsupported=False");
    CHECK(game.Count(updateCall) == 1);
    game.backend.Heal();
    FcmVerboseLoggingPrefs::SetEnabled(true);
    game.push->TokenReceived("t");
    CHECK(game.OnServer() == "t");
    CHECK(Contains(game.Problems(), "FCM token updated on server"));
    game.backend.Refuse(deleteCall, StatusCode::Internal);
    CHECK_NOTHROW(ResultOf(game.api->LogoutAsync()));
}

TEST_CASE("a push can be sent, looked up and reported as opened") {
    PushTest game;
    const std::string userId = game.SignIn();
    ResultOf(game.client->UpdateToken("t", MobilePlatform::Android));
    const FcmSendEvent sent =
        *ResultOf(game.client->SendPushDebug(userId, "Lives", "They are full", {{"screen", "menu"}}));
    CHECK(sent.status == FcmSendStatus::Success);
    CHECK(ResultOf(game.client->NotificationsConsumed({{"unknown"}, {sent.messageId}})) == std::vector{sent.messageId});
    ResultOf(game.client->NotificationConsumed(sent.messageId, 77, FcmConsumptionType::AppAlreadyOpen));
    const FcmPushEvent event = ResultOf(game.client->GetUserEventsDebug(userId)).at(0);
    CHECK(event.consumedEvent->clientUnix == 77);
    CHECK(event.consumedEvent->consumptionType == FcmConsumptionType::AppAlreadyOpen);
    const FcmPush push = *ResultOf(game.client->GetPushDebug(event.pushId));
    CHECK(push.titles.at("en") + push.data.at("screen") == "Livesmenu");
    CHECK(!ResultOf(game.client->GetPushDebug("unknown")));
}

TEST_CASE("the push service says when a player can be reached, and answers testers with results") {
    PushTest game;
    const auto service = std::make_shared<FcmService>(game.client, game.api, MobilePlatform::Android);
    Reach reach;
    service->onStatusChanged.Add(&reach, &Reach::Note);
    CHECK(ResultOf(service->SendPushDebug("ann", "", "")).Error().Code() == FcmError::NotReady);
    const std::string userId = game.SignIn();
    service->TokenReceived("t");
    service->TokenReceived("t");
    game.Pass(0.1);
    CHECK(ResultOf(service->SendPushDebug(userId, "Lives", "")).Value()->status == FcmSendStatus::Success);
    const std::string pushId = ResultOf(service->GetUserEventsDebug(userId)).Value().at(0).pushId;
    CHECK(ResultOf(service->GetPushDebug(pushId)).Value()->titles.at("en") == "Lives");
    CHECK(ResultOf(service->GetPushDebug("")).Error().Code() == FcmError::InvalidArgument);
    ResultOf(game.api->LogoutAsync({}, true));
    CHECK(reach.heard == "no no yes no ");
}

TEST_CASE("wrong arguments of push calls aren't sent, and an unknown platform in an answer fails only the read") {
    PushTest game;
    game.SignIn();
    const size_t calls = game.backend.Calls().size();
    CHECK_THROWS_WITH(ResultOf(game.client->UpdateToken("", MobilePlatform::Ios)), "token cannot be null or empty");
    CHECK_THROWS_WITH(ResultOf(game.client->UpdateToken("t", MobilePlatform(2))), "Unsupported platform value: 2");
    CHECK_THROWS_WITH(ResultOf(game.client->NotificationConsumed("m", 0, FcmConsumptionType(2))),
        "Unsupported consumptionType value: 2");
    CHECK(game.backend.Calls().size() == calls);
    for (const char* method : {"Fcm/FcmTokenGet", deleteCall})
        game.backend.OnBytes(method, [](const ReceivedCall&) { return std::string("\x0a\x04\x12\x02\x10\x02"); });
    CHECK_THROWS_WITH(ResultOf(game.client->GetToken()), "Unsupported platform value: 2");
    CHECK(!ResultOf(game.client->DeleteToken()));
}
