#include "backend/identity/AndroidStickyId.h"
#include "backend/identity/IdentityPackage.h"
#include "engine/base/LogWatch.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/TestFolder.h"
#include "sdk/Blackboard.h"
#include "sdk/DravikServices.h"
#include "sdk/PlatformUtils.h"
#include "sdk/SdkTest.h"
#include "tests/play/FullDisk.h"
#include <doctest/doctest.h>
#include <thread>

using namespace Nakama;

namespace {
// A phone whose store and hardware go wrong on demand.
struct Phone final : FileDeviceBridge {
    Phone() : FileDeviceBridge("") {}
    bool OpenPreferences(const std::string&) override { return hasActivity; }
    bool PutString(const std::string& key, const std::string& value) override {
        writes++;
        return commits && FileDeviceBridge::PutString(key, value);
    }
    bool Remove(const std::string& key) override { return commits && FileDeviceBridge::Remove(key); }
    int ApplicationFlags() override {
        flagReads++;
        return flags ? *flags : throw IOException("no flags");
    }
    std::string DrmProperty(const std::string&, const std::string&) override {
        return drm ? *drm : throw IOException("no DRM");
    }
    std::string ServicesSetting(const std::string&) override { return gsf; }
    std::string SecureSetting(const std::string&) override { return android; }
    std::string DeviceUniqueIdentifier() override { return "unstable"; }

    bool hasActivity = true, commits = true;
    int writes = 0, flagReads = 0;
    std::optional<int> flags = AndroidBackedUpGuidStorage::FlagAllowBackup;
    std::optional<std::string> drm;
    std::string gsf, android;
};

// An identity service of its own on such a phone.
struct PhoneTest : SdkTest {
    PhoneTest() {
        DravikServices::Add<IDeviceBridge>(phone);
        identity = std::make_shared<IdentityService>(DravikServices::Get<IKeychainService>());
    }
    int TimesLogged(const std::string& part) const { return int(Split(log.lines, part).size()) - 1; }

    std::shared_ptr<Phone> phone = std::make_shared<Phone>();
    std::shared_ptr<IIdentityService> identity;
    LogWatch log;
};

struct Ids {
    std::string mavrin, installation, nonSticky, sticky, legacy;
    bool operator==(const Ids&) const = default;
};
Ids ReadIds() {
    const auto identity = IdentityPackage::IdentityService();
    return {identity->GetMavrinId(), identity->GetInstallationId(), identity->GetNonStickyId(), identity->GetStickyId(),
        identity->GetLegacyStickyId()};
}
}

TEST_CASE("the ids outlive a crash, and only the sticky one outlives the app's data") {
    SdkTest game;
    const Ids first = ReadIds();
    CHECK(first.sticky.size() == 36);
    CHECK(first.legacy.size() == 64);
    game.KillAndRestart();
    CHECK(ReadIds() == first);

    IdentityPackage::IdentityService()->ClearInstallationId();
    game.KillAndRestart();
    CHECK(ReadIds().installation != first.installation);
    CHECK(ReadIds().nonSticky == first.nonSticky);

    Preferences::DeleteAll();
    game.Restart();
    const Ids reinstalled = ReadIds();
    CHECK(reinstalled.sticky == first.sticky);
    CHECK(reinstalled.legacy == first.legacy);
    CHECK(reinstalled.mavrin != first.mavrin);
    CHECK(reinstalled.nonSticky != first.nonSticky);
}

TEST_CASE("a reset gives the device new ids for good") {
    SdkTest game;
    const Ids before = ReadIds();
    LogWatch log;
    IdentityPackage::IdentityService()->ResetLocalData();
    game.KillAndRestart();
    const Ids after = ReadIds();
    for (auto id : {&Ids::mavrin, &Ids::installation, &Ids::nonSticky, &Ids::sticky}) CHECK(after.*id != before.*id);
    CHECK(after.legacy == before.legacy);
}

TEST_CASE("reports name the player as their account does") {
    SdkTest game;
    const auto reported = [] { return Blackboard::Get<std::string>("userId", ""); };
    CHECK(reported() == ReadIds().mavrin);
    CHECK(DvkParamsBridge::GetDvkParamsAsync().Result().at("user_id") == reported());
    IdentityPackage::IdentityService()->ResetLocalData();
    CHECK(reported() == ReadIds().mavrin);
}

TEST_CASE("a damaged backup file is set aside, and the device gets an id again") {
    SdkTest game;
    const std::string file = game.folder.path + "/backup/mavrin_identity.json";
    Files::Write(file, "{\"identity.sti");
    LogWatch log;
    game.Restart();
    CHECK(ReadIds().sticky.size() == 36);
    CHECK(Files::Exists(file + ".damaged"));

    Files::Delete(file);
    Files::MakeFolder(file + "/folder");
    game.Restart();
    CHECK(ReadIds().sticky.size() == 36);
    CHECK(Files::Exists(file));
}

TEST_CASE("an id with a damaged byte is replaced, for no server would take it") {
    SdkTest game;
    for (const char* key : {"MAVRIN_ANALYTICS_USER_IDENTIFIER", "identity.installationid", "identity.nonstickyid"})
        Preferences::SetText(key, "1b9d\xE2-4c5e");
    Files::Write(game.folder.path + "/backup/mavrin_identity.json", "{\"identity.stickyid\": \"1b9d\xE2-4c5e\"}");
    game.Restart();
    const Ids ids = ReadIds();
    for (auto id : {&Ids::mavrin, &Ids::installation, &Ids::nonSticky, &Ids::sticky}) CHECK((ids.*id).size() == 36);
    game.KillAndRestart();
    CHECK(ReadIds() == ids);
}

TEST_CASE("an analytics id in upper case is lowered once and never again") {
    SdkTest game;
    Preferences::SetText("MAVRIN_ANALYTICS_USER_IDENTIFIER", "ABC-1");
    Preferences::DeleteKey("MAVRIN_ANALYTICS_USER_IDENTIFIER_NORMALIZED");
    game.Restart();
    CHECK(Preferences::GetText("MAVRIN_ANALYTICS_USER_IDENTIFIER") == "abc-1");
    Preferences::SetText("MAVRIN_ANALYTICS_USER_IDENTIFIER", "DEF-2");
    game.Restart();
    CHECK(ReadIds().mavrin == "DEF-2");
}

TEST_CASE("nothing is minted while the store can't be read, and who waits gets the restored id") {
    PhoneTest game;
    game.phone->PutString("identity.stickyid", "restored");
    game.phone->hasActivity = false;
    NakamaSettingsAsset settings;
    for (int i = 0; i < 3; i++) CHECK(IdentityServiceExtensions::GetDeviceId(*game.identity, settings) == "");
    CHECK(game.TimesLogged("Sticky id unavailable") == 1);
    CHECK(game.TimesLogged("SharedPreferences unavailable") == 1);
    settings.useStickyId = false;
    CHECK(IdentityServiceExtensions::GetDeviceId(*game.identity, settings) == game.identity->GetNonStickyId());

    auto impatient = game.identity->GetStickyIdAsync(1), patient = game.identity->GetStickyIdAsync(10);
    auto counted = std::make_shared<StickyIdWrapper>();
    auto briefly = counted->GetAsync(0.1f);
    game.Pass(2);
    CHECK(impatient.IsCancelled());
    CHECK(Describe(briefly.Error()) == "TimeoutException: StickyId was not ready within 0.1 seconds.");
    game.phone->hasActivity = true;
    game.Pass(0.2);
    CHECK(patient.Result() == "restored");
    CHECK(game.phone->writes == 1);
}

TEST_CASE("an id that can't be saved is offered again until it is, and one that can't be deleted returns") {
    PhoneTest game;
    game.phone->PutString("identity.stickyid", "  ");
    game.phone->commits = false;
    const std::string id = game.identity->GetStickyId();
    CHECK(id.size() == 36);
    CHECK(game.identity->GetStickyId() == id);
    CHECK(game.TimesLogged("could not be persisted") == 1);
    game.phone->commits = true;
    CHECK(game.identity->GetStickyId() == id);
    CHECK(game.phone->GetString("identity.stickyid") == id);

    game.phone->commits = false;
    game.identity->ResetStickyId();
    CHECK(game.log.Has("could NOT be deleted"));
    CHECK(game.identity->GetStickyId() == id);
}

TEST_CASE("off the main thread the stores refuse") {
    PhoneTest game;
    StickyIdWrapper ids;
    std::string answers;
    std::thread([&] { answers = ids.Get() + ids.Get() + ids.GetLegacy() + ids.GetLegacy(); }).join();
    CHECK(answers == "");
    CHECK(game.phone->writes == 0);
    CHECK(game.TimesLogged("off the main thread") == 2);
}

TEST_CASE("a phone without backup is reported, and unreadable flags are asked for three times") {
    PhoneTest game;
    SUBCASE("off") {
        game.phone->flags = 0;
        CHECK(game.identity->GetStickyId().size() == 36);
        CHECK(AndroidBackedUpGuidStorage::BackupAllowedByManifest() == false);
        CHECK(game.TimesLogged("allowBackup is FALSE") == 1);
    }
    SUBCASE("unreadable") {
        game.phone->flags.reset();
        for (int i = 0; i < 6; i++) CHECK(game.identity->IsStickyIdReady());
        CHECK(game.phone->flagReads == 3);
    }
}

TEST_CASE("a machine without an id, such as a container, keeps the one that it got while the disk was full") {
    const TestFolder folder;
    const std::string nowhere = folder.path + "/none";
    FileDeviceBridge device(folder.path, nowhere);
    std::string id;
    {
        const FullDisk disk;
        id = device.DeviceUniqueIdentifier();
    }
    CHECK(device.DeviceUniqueIdentifier() == id);
    CHECK(FileDeviceBridge(folder.path, nowhere).DeviceUniqueIdentifier() == id);
}

TEST_CASE("the legacy id comes from the best source, and the fallback is never settled on") {
    PhoneTest game;
    const auto hash = [](const std::string& rest) {
        return Crypto::Hex(Crypto::Sha256(PlatformUtils::BundleId() + rest));
    };
    const struct {
        std::optional<std::string> drm;
        std::string gsf, android, expected;
    } cases[] = {{"\x01\xAB", "g", "a", ":mediadrm:01ab"}, {"", "g", "a", ":gsf:g"},
        {std::nullopt, "null", "a", ":android:a"}, {"", "", "null", ":engine:unstable"}};
    for (const auto& row : cases) {
        game.identity->ResetStickyId();
        game.phone->drm = row.drm;
        game.phone->gsf = row.gsf;
        game.phone->android = row.android;
        CHECK(game.identity->GetLegacyStickyId() == hash(row.expected));
    }
    game.phone->android = "late";
    CHECK(game.identity->GetLegacyStickyId() == hash(":android:late"));
    game.phone->gsf = "later";
    CHECK(game.identity->GetLegacyStickyId() == hash(":android:late"));
}

TEST_CASE("without a provider every sign-in of the platform is refused, and the sticky id stands in") {
    PhoneTest game;
    CHECK(game.identity->GetAvailableProviderIds().empty());
    CHECK(game.identity->GetUserAuthInfoAsync(AuthProviderType::GoogleSignIn, {}).Result().error ==
          "User authentication is not available on this platform.");
    CHECK(game.log.Has("Requested provider 'GoogleSignIn' is not available. Falling back to primary provider 'None'."));
    CHECK(game.identity->TryRestoreSessionAsync(CancellationToken()).Result().error == "No session to restore.");
    CHECK(game.identity->GetUserIdOrStickyIdAsync().Result() == game.identity->GetStickyId());
}

TEST_CASE("the game's first provider is the primary one; the mock signs in one at a time") {
    LogWatch log;
    SdkTest game("everything_on", [] {
        IdentityPackage::RegisterAuthProvider(std::make_shared<MockUserAuthProvider>());
        IdentityPackage::RegisterAuthProvider(std::make_shared<MockUserAuthProvider>(true));
        IdentityPackage::RegisterAuthProvider(std::make_shared<NullUserAuthProvider>());
    });
    const auto identity = IdentityPackage::IdentityService();
    CHECK(log.Has("'Mock' is already registered"));
    CHECK(identity->GetAvailableProviderIds() == std::vector<std::string>{"Mock", "None"});
    CHECK(identity->GetAvailableProviderTypes() == std::vector{AuthProviderType::Mock});

    const CancellationSource giveUp;
    auto abandoned = identity->GetUserAuthInfoAsync(giveUp.Token());
    CHECK(identity->GetUserAuthInfoAsync(CancellationToken()).Result().error == "Authentication already in progress.");
    giveUp.Cancel();
    game.Pass(0.05);
    CHECK(abandoned.IsCancelled());
    auto userId = identity->GetUserIdOrStickyIdAsync();
    game.Pass(0.2);
    CHECK(userId.Result().starts_with("MOCK-USER-"));
    CHECK(identity->TryRestoreSessionAsync("Mock", {}).Result().userAuthInfo->userId == userId.Result());
    identity->ResetLocalData();
    CHECK(!identity->IsUserAuthenticated());
}
