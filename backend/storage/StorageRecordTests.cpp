/*
 * Checks the stored form of records, their hashes, the classification of conflicts and the
 * client's calls to a test server. The first three cases work on values in memory alone. The last
 * two build a ClientTest, which registers the client, signs in as ada and connects. In the long
 * client case the calls build on the server state that earlier ones left, so its steps can't be
 * reordered freely.
 */
#include "backend/standin/StandInStorage.h"
#include "backend/storage/StorageAncestorHash.h"
#include "backend/storage/StorageKeyValueStore.h"
#include "backend/storage/SyncedStorageClient.h"
#include "backend/storage/SyncedStorageSerializer.h"
#include "engine/base/TypeTable.h"
#include "tests/backend/OnlineTest.h"
#include <doctest/doctest.h>

using namespace Nakama;
using Serializer = SyncedStorageSerializer;

namespace {
struct Album : StorageObject {
    std::optional<std::string> title;
    std::vector<int> pages;
    std::map<std::string, std::set<int>> stickers;
    int64_t ticks = 0;
};
}
TYPE_TABLE(Album, StorageObject, FIELD(title), FIELD(pages), FIELD(stickers), FIELD(ticks));

static std::string HashOf(const char* json) {
    return StorageAncestorHash::Compute(JsonValue::Parse(json), StorageTypeOf<Album>());
}

TEST_CASE("sequence, installation and ancestor stand in the file only, and no server changes them") {
    StorageKeyValueStore values;
    values.SetString("a", "x");
    values.SetDouble("a", 2);
    values.sequence = 4;
    values.ancestorHash = "AB";
    // The string and the double under "a" stand in separate groups, s and d; GetInt finds nothing
    // in i and gives its default, 7.
    CHECK(values.GetInt("a", 7) == 7);
    const std::string local = Serializer::SerializeForLocal(values);
    CHECK(local ==
          R"({"sequence":4,"_installationId":null,"_ancestorHash":"AB","s":{"a":"x"},"i":{},"d":{"a":2.0},"b":{}})");
    CHECK(Serializer::SerializeForRemote(values).ToText() == R"({"s":{"a":"x"},"i":{},"d":{"a":2.0},"b":{}})");

    const char* remote = R"({"Sequence":99,"_ANCESTORHASH":"no","_installationId":"no","s":{"b":"y"}})";
    const auto merge = [&](std::string_view text) {
        return Serializer::SerializeForLocal(*Serializer::DeserializeAndMergeText(StorageTypeOf(values), text, remote));
    };
    // A group that the server sends replaces the local one whole, so s loses "a"; d, which it
    // doesn't send, keeps "a" at 2.0.
    CHECK(merge(local) ==
          R"({"sequence":4,"_installationId":null,"_ancestorHash":"AB","s":{"b":"y"},"i":{},"d":{"a":2.0},"b":{}})");
    CHECK(merge("") ==
          R"({"sequence":0,"_installationId":null,"_ancestorHash":null,"s":{"b":"y"},"i":{},"d":{},"b":{}})");
    CHECK_THROWS_AS(merge("[1]"), FormatException);
    // A null from the server leaves the local record as it was.
    CHECK(Serializer::DeserializeAndMerge<StorageKeyValueStore>(local, JsonValue())->GetString("a") == "x");
    CHECK(Serializer::DeserializeText<StorageKeyValueStore>(local)->sequence == 4);

    StorageKeyValueStore held;
    held.SetString("old", "gone");
    // Refreshing works in place: "old" disappears, and sequence and ancestor come along. One
    // Remove then takes "a" out of both s and d.
    Serializer::RefreshCachedInstance(held, values);
    CHECK(Serializer::SerializeForLocal(held) == local);
    held.Remove("a");
    CHECK_FALSE(held.HasKey("a"));
}

TEST_CASE("a hash sees the order of a list, not that of members or sets") {
    // A fixed value, because hashes are kept in files as ancestorHash: with another canonical
    // form, those written earlier would no longer match.
    CHECK(HashOf("{}") == "BF21A9E8FBC5A3846FB05B4FA0859E0917B2202F");
    CHECK(HashOf(R"({"pages":[1,2],"stickers":{"a":[9,10],"B":[]}})") ==
          HashOf(R"({"stickers":{"B":[],"a":[10,9]},"pages":[1,2]})"));
    CHECK(HashOf(R"({"pages":[1,2]})") != HashOf(R"({"pages":[2,1]})"));
    CHECK(HashOf(R"({"title":null})") != HashOf(R"({"title":""})"));
    // Sorting goes by text: B comes before a, and 10 before 9 because 1 precedes 9. STICKERS is
    // taken for the set member in spite of its case and keeps its spelling.
    CHECK(StorageAncestorHash::CanonicalizeJson(
              JsonValue::Parse(R"({"STICKERS":{"a":[9,10],"B":[]}})"), StorageTypeOf<Album>())
              .ToText() == R"({"STICKERS":{"B":[],"a":[10,9]}})");
}

TEST_CASE("the ancestor tells who has changed a record") {
    using enum StorageConflictClassification;
    const auto album = [](const char* title) {
        Album made;
        made.title = title;
        return made;
    };
    // Each row gives ancestor, local, server and result. Equal contents win whatever the ancestor
    // is, as with x, a, a. For a, a, b only the server has moved on; for b, a, b only the device
    // has; x, a, b means that both did. Without an ancestor, a difference counts as a conflict.
    const std::tuple<const char*, const char*, const char*, StorageConflictClassification> cases[] = {
        {nullptr, "a", "a", ContentIdentical}, {"x", "a", "a", ContentIdentical}, {nullptr, "a", "b", RealConflict},
        {"a", "a", "b", AncestorFastForward}, {"b", "a", "b", RemoteUnchangedSinceAncestor},
        {"x", "a", "b", RealConflict}};
    for (const auto& [ancestor, mine, theirs, expected] : cases) {
        Album local = album(mine);
        local.sequence = 5;
        if (ancestor) local.ancestorHash = StorageAncestorHash::Compute(album(ancestor));
        CHECK(StorageConflictClassifier::Classify(local, album(theirs)) == expected);
    }
}

namespace {
struct ClientTest : OnlineTest {
    ClientTest() {
        server->RegisterClient(client);
        SignIn("ada");
        REQUIRE(Connect());
    }
    std::shared_ptr<ISyncedStorageClient> client = MakeSyncedStorageClient();
    StandInStorage& storage = backend.Service<StandInStorage>();
};
}

TEST_CASE("only the master writes, in the order of the sequences, and a record comes back as it went") {
    ClientTest game;
    ISyncedStorageClient& client = *game.client;
    Album album;
    album.pages = {3, 1};
    // Past 2^53, where a double can't hold every integer: this one would lose its final 1, and the
    // record wouldn't come back as it went.
    album.ticks = 639'028'224'000'000'001;
    const JsonValue data = Serializer::SerializeForRemote(album);

    // No device is master yet, so even a first put is refused.
    CHECK(ResultOf(client.PutObjectAsync("phone", {"album", 1, data})).status == PutObjectStatus::SyncRequired);
    game.storage.AddOverride("ada", "album", JsonValue::Object({{"title", "gift"}}));
    const SynchronizeResult begun = ResultOf(client.SynchronizeAsync("phone"));
    CHECK(begun.status == SynchronizeStatus::DeviceBecomingMaster);
    CHECK(ResultOf(client.SynchronizeAsync("tablet")).activeSyncData->syncingInstallationId == "phone");
    CHECK(ResultOf(client.CompleteSyncAsync("tablet", {}, {})).status == CompleteSyncStatus::FailureNotSyncing);
    // The phone is the one syncing, but it must also hand back the token of the override added
    // above.
    CHECK(
        ResultOf(client.CompleteSyncAsync("phone", {}, {})).status == CompleteSyncStatus::FailureOverrideTokenMismatch);
    const CompleteSyncResult done =
        ResultOf(client.CompleteSyncAsync("phone", {{"album", begun.serverOverrides.at("album").token}},
            {{"album", 1, data}, {"null", 1}, {"empty", 1, JsonValue::Object()}}));
    CHECK(done.syncStatus->masterInstallationId == "phone");

    // The server already has album at 1, so the whole batch is refused; "new" isn't stored either,
    // as the count of 3 below shows.
    const PutObjectsAtomicResult refused =
        ResultOf(client.PutObjectsAtomicAsync("phone", {{"new", 1, data}, {"album", 1, data}}));
    CHECK(refused.sequenceMismatches == std::map<std::string, int64_t>{{"album", 1}});
    CHECK(ResultOf(client.PutObjectAsync("phone", {"album", 3, data})).status == PutObjectStatus::Success);
    // Up to here a gap was fine, 3 after 1; now only the next number, 4, would do, and 5 is
    // refused.
    game.storage.wantsNextSequence = true;
    CHECK(ResultOf(client.PutObjectAsync("phone", {"album", 5, data})).status == PutObjectStatus::SequenceOutOfOrder);

    const RemoteObjects objects = ResultOf(client.GetObjectsAsync({"album", "null", "empty", "new"})).objects;
    CHECK(objects.size() == 3);
    CHECK(objects.at("null").data.IsNull());
    CHECK(objects.at("empty").data.IsObject());
    CHECK(StorageAncestorHash::Compute(*Serializer::Deserialize<Album>(objects.at("album").data)) ==
          StorageAncestorHash::Compute(album));
    // The token passed decides whose storage is read: bob has no album.
    CHECK_FALSE(ResultOf(client.GetObjectAsync("album", {}, game.backend.MakeToken("bob", 60))));

    CHECK_FALSE(ResultOf(client.GetUserObjectAsync("ada", "album")));
    game.storage.publicReadKeys = {"album", "null"};
    CHECK(ResultOf(client.GetUserObjectsAsync({{"ada", "album"}, {"", "album"}, {"ada", "null"}}))
            .at("ada")
            .at(1)
            .data.IsObject());
    CHECK(ResultOf(client.DeleteObjectsAsync("phone", {"album"})).success);
    CHECK_FALSE(ResultOf(client.GetObjectAsync("album")));
}

TEST_CASE("a status that the client doesn't know fails the call") {
    ClientTest game;
    // Answers the method with the given raw bytes, waits for the task to end and gives its error
    // as text.
    const auto errorFor = [&](const char* method, std::string bytes, auto ask) {
        game.backend.OnBytes(method, [bytes](const ReceivedCall&) { return bytes; });
        const AnyTask task = ask();
        REQUIRE(Ends(task));
        return Describe(task.Error());
    };
    const auto put = [&] { return game.client->PutObjectsAtomicAsync("phone", {{"a", 1}}); };
    CHECK(errorFor(StandInStorage::put, "\x08\x03", put) == "ArgumentOutOfRangeException: Unknown put object status");
    // A put's answer carries two statuses, one for the put and one for the lock, and an unknown
    // value in either fails the call.
    CHECK(errorFor(StandInStorage::put, "\x12\x02\x08\x03", put) == "ArgumentOutOfRangeException: Unknown lock status");
    CHECK(errorFor(StandInStorage::synchronize, "\x08\x04", [&] { return game.client->SynchronizeAsync("phone"); }) ==
          "ArgumentOutOfRangeException: Unknown synchronize status");
    CHECK(errorFor(StandInStorage::completeSync, "\x08\x03", [&] {
        return game.client->CompleteSyncAsync("phone", {}, {});
    }) == "ArgumentOutOfRangeException: Unknown complete sync status");
}
