/*
 * Runs whole starts of the game against a scripted server and checks when an update check lets
 * them go on; the last case tests the cache alone. A case builds an UpdateTest with a resolver,
 * says through ServerSays what the server answers, then calls Initialize and reads the result.
 * Preferences carry a decision from one start to the next, so a second start shows what happens
 * from memory, and AgeCache makes the decision older without waiting. Prompt plays the player: it
 * records the addresses it is given and returns the task the case has chosen.
 */
#include "backend/session/UpdateCheck.h"
#include "backend/session/UpdateCheckCache.h"
#include "engine/platform/Device.h"
#include "engine/platform/Preferences.h"
#include "tests/backend/SessionTest.h"
#include "tests/play/FullDisk.h"
#include "updatecheck.pb.h"
#include <doctest/doctest.h>

using namespace Nakama;
using Cache = UpdateCheckCache;

namespace {
struct Prompt final : IUpdateCheckResolver {
    Task<UpdateCheckResolution> Resolve(UpdateCheckResponse response, CancellationToken) override {
        shown.push_back(response.updateUrl);
        return answer;
    }
    // Nothing completes this source, so by default the prompt stays open and a start that waited
    // for it would hang.
    Task<UpdateCheckResolution> answer = TaskSource<UpdateCheckResolution>().Task();  // the player doesn't decide
    std::vector<std::string> shown;
};

struct UpdateTest : SessionTest {
    explicit UpdateTest(std::shared_ptr<IUpdateCheckResolver> resolver, const char* resolverClass = "")
        : SessionTest([resolver, resolverClass](NakamaSettingsAsset& settings) {
              settings.maxAuthRetries = 0;
              settings.updateCheckResolverClass = resolverClass;
              UpdateCheckResolverRegistry::Register(resolver);
          }) {}
    void ServerSays(UpdateCheckAction action, std::string url = "") {
        // Captured by value, because the answer is built when a call comes in, after this method
        // has returned. The cast needs both enums to number their actions alike.
        backend.OnBytes(method, [action, url](const ReceivedCall&) {
            nakama::api::UpdateCheckResponse answer;
            answer.set_action(nakama::api::UpdateCheckAction(action));
            answer.set_update_url(url);
            return answer.SerializeAsString();
        });
    }
    // Moves only the time of the stored decision; its action, address and lifetime stay. A
    // negative count puts the time in the future: -500 becomes 500 minutes from now.
    static void AgeCache(int minutes) {
        Preferences::SetText(
            Cache::UpdateCheckCachedAtKey, std::to_string(DateTime::UtcNow().AddMinutes(-minutes).Ticks()));
    }
    static constexpr const char* method = "UpdateCheck/UpdateCheck";
};
}

TEST_CASE("a forced update stops the start, also from memory, until the server takes it back") {
    UpdateTest game(nullptr, "OpenUrlUpdateCheckResolver");
    game.ServerSays(UpdateCheckAction::Force, "market://details?id=zubrik");
    const NakamaInitEventArgs end = game.Initialize();
    CHECK(end.result == NakamaInitResult::UpdateRequired);
    CHECK(end.errorMessage == "Forced update required by server. Update URL: market://details?id=zubrik");
    CHECK(::Device::OpenedAddresses() == std::vector{end.updateUrl});

    game.Kill();
    // The count must not grow over the next start: a fresh Force from memory ends it before a
    // single call, the update check included.
    const size_t calls = game.backend.Calls().size();
    CHECK(game.Initialize().updateUrl == end.updateUrl);
    CHECK(game.backend.Calls().size() == calls);

    // At 61 minutes the decision is stale, so the server is asked again. Its refusal makes the
    // start fall back on the old Force instead of letting the player in.
    game.AgeCache(61);
    game.backend.Refuse(game.method, StatusCode::Unavailable);
    CHECK(game.Initialize().result == NakamaInitResult::UpdateRequired);
    CHECK(game.Logged("(age 61.0 min, action=Force) after RPC failure"));

    game.api->Reset();
    const NakamaSettingsAsset settings = *NakamaSettings::Load();
    // With both servers blank there is nobody to ask, so this stop rests on the stored Force.
    NakamaSettings::Load()->devServer = NakamaSettings::Load()->prodServer = {};
    CHECK(game.Initialize().result == NakamaInitResult::UpdateRequired);
    CHECK(game.Count("AuthenticateDevice") == 0);

    *NakamaSettings::Load() = settings;
    // The stored Force is still 61 minutes old, so it doesn't spare the question. None lets the
    // start through and removes the cache's keys, which leaves later starts no old Force to fall
    // back on.
    game.ServerSays(UpdateCheckAction::None);
    CHECK(game.Initialize().IsSuccess());
    for (const char* key : Cache::UpdateCheckCacheKeys) CHECK_FALSE(Preferences::HasKey(key));
}

TEST_CASE("a forced update also stops a start that can't write it down") {
    UpdateTest game(std::make_shared<Prompt>());
    game.ServerSays(UpdateCheckAction::Force);
    const FullDisk disk;
    CHECK(game.Initialize().result == NakamaInitResult::UpdateRequired);
}

TEST_CASE("an update's address that is no address opens nothing") {
    UpdateTest game(std::make_shared<OpenUrlUpdateCheckResolver>());
    game.ServerSays(UpdateCheckAction::Recommend, "--help; rm -rf ~");
    CHECK(game.Initialize().IsSuccess());
    CHECK(::Device::OpenedAddresses().empty());
}

TEST_CASE("the resolver decides about a recommended update, live and from memory") {
    using Answer = Task<UpdateCheckResolution>;
    // A prompt that fails counts like Proceed: a broken screen must not lock the player out of a
    // merely recommended update.
    const std::pair<Answer, NakamaInitResult> cases[] = {
        {Answer::FromResult(UpdateCheckResolution::Proceed), NakamaInitResult::Success},
        {Answer::FromResult(UpdateCheckResolution::Block), NakamaInitResult::UpdateRequired},
        {Answer::FromException(Exception("no screen")), NakamaInitResult::Success},
    };
    for (const auto& [answer, result] : cases) {
        const auto prompt = std::make_shared<Prompt>();
        prompt->answer = answer;
        UpdateTest game(prompt);
        game.ServerSays(UpdateCheckAction::Recommend, "https://example.com");
        CHECK(game.Initialize().result == result);
        game.Restart();
        CHECK(game.Initialize().result == result);
        // Two showings but one call: the second start takes the server's decision from memory and
        // asks the player again, so the player's own answer isn't what is remembered.
        CHECK(prompt->shown.size() == 2);
        CHECK(game.Count(game.method) == 1);
    }
}

TEST_CASE("a prompt that is cancelled ends the start: live as a result, from memory as no result at all") {
    const auto prompt = std::make_shared<Prompt>();
    prompt->answer = Task<UpdateCheckResolution>::FromException(OperationCanceledException());
    UpdateTest game(prompt);
    game.ServerSays(UpdateCheckAction::Recommend);
    CHECK(game.Initialize().result == NakamaInitResult::Cancelled);
    CHECK(game.listener->Heard() == "finished, Cancelled");
    game.Restart();
    CHECK_THROWS_AS(game.Initialize(), OperationCanceledException);
    CHECK(game.listener->Heard() == "");
    CHECK_FALSE(game.api->IsInitializing());
}

TEST_CASE("one wall stands at a time, and nobody waits for it") {
    const auto prompt = std::make_shared<Prompt>();
    UpdateTest game(prompt);
    // With this off nothing is stored, so the repeated address below can't come from the cache.
    NakamaSettings::Load()->updateCheckOncePerVersion = false;
    game.ServerSays(UpdateCheckAction::Force, "https://first");
    CHECK(game.Initialize().updateUrl == "https://first");
    CHECK_FALSE(Preferences::HasKey(Cache::UpdateCheckCachedVersionKey));
    game.ServerSays(UpdateCheckAction::Force, "https://second");
    // The server says second by now, but the first prompt has never ended, so its wall and its
    // address stand until Reset.
    CHECK(game.Initialize().updateUrl == "https://first");
    game.api->Reset();
    CHECK(game.Initialize().updateUrl == "https://second");
    CHECK(prompt->shown == std::vector<std::string>{"https://first", "https://second"});
}

TEST_CASE("without a resolver the server isn't asked about updates") {
    UpdateTest game(nullptr);
    Cache::Persist(PlatformUtils::Version(), {"", UpdateCheckAction::Force}, 60);
    CHECK(game.Initialize().IsSuccess());
    CHECK(game.Count(game.method) == 0);
}

TEST_CASE("a remembered decision is fresh for the shorter of the two lifetimes, and only for its version") {
    UpdateTest game(nullptr);
    struct Case {
        int writtenUnder, now, age;
        bool isFresh;
    };
    // With 60 and 10 the limit is 10, whichever side it comes from, and an age equal to the limit
    // is already stale. A written lifetime of 0 or -5 sets no such limit, while a current 0 beside
    // a written 60 makes even age 0 stale.
    for (const Case& known :
        {Case{60, 60, 59, true}, Case{60, 60, 60, false}, Case{60, 10, 11, false}, Case{10, 60, 11, false},
            Case{0, 60, 59, true}, Case{-5, 0, 9999, true}, Case{60, 0, 0, false}, Case{60, 60, -500, true}}) {
        Cache::Persist("1.0", {"", UpdateCheckAction::Recommend}, known.writtenUnder);
        game.AgeCache(known.age);
        CHECK(Cache::TryRead("1.0")->IsFresh(known.now) == known.isFresh);
    }
    CHECK_FALSE(Cache::TryRead("1.1"));
    // No number, a negative one and one far beyond the present: the entry is still read, but it
    // counts as stale.
    for (const char* damaged : {"soon", "-1", "9223372036854775807"}) {
        Preferences::SetText(Cache::UpdateCheckCachedAtKey, damaged);
        CHECK_FALSE(Cache::TryRead("1.0")->IsFresh(60));
    }
    // Makes the time readable again, so that it can't be the reason for the stale result below.
    // The unknown action 17 reads as Force, the stricter way.
    game.AgeCache(0);
    Preferences::DeleteKey(Cache::UpdateCheckCachedTtlKey);
    Preferences::SetInt(Cache::UpdateCheckCachedActionKey, 17);
    CHECK_FALSE(Cache::TryRead("1.0")->IsFresh(60));
    CHECK(Cache::TryRead("1.0")->response.action == UpdateCheckAction::Force);
}
