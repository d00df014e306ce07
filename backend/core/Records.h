// What the backend's answers mean to the rest of the program. Each record mirrors the wire message of its
// name; a part that the server left out is none where that matters.
#pragma once
#include "engine/base/Callback.h"
#include "engine/base/DateTime.h"
#include "sdk/PlatformUtils.h"
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace Nakama {

enum class MobilePlatform { Android, Ios };
enum class SubscriptionType { NoSub, Gold, Elite };
enum class PresenceStatus { Offline, Online, InLobby, InGame };
enum class PresenceInstallationMutexStatus { Ok, Conflict };
enum class LobbyState { Open, Closed };
enum class UpdateCheckAction { Force, Recommend, None };
enum class UpdatePlayerProfileResult { Success, InvalidDisplayName, InvalidCountryCode };
enum class UnlinkDeviceStatus { Failure, Success, FailureIdNotFound, FailureOnlyLoginMethod };

struct MobilePlatformExtensions {               // both throw for a platform that has no other side
    static RuntimePlatform ToRuntimePlatform(MobilePlatform mobilePlatform);
    static MobilePlatform FromRuntimePlatform(RuntimePlatform runtimePlatform);
};

// ---- Accounts

struct User {
    std::string id, displayName, countryCode;
    std::string avatarId, avatarUrl, frameId;
    std::vector<std::string> badgeIds;
    std::string facebookId;
    std::string googleId;
    DateTime createTime, updateTime;            // UTC; year 1 when unknown
    std::string appleId, gameCenterId;
    std::vector<std::string> deviceIds, mavrinIds;
};
struct Device {
    std::string id;
};
struct Account {
    std::optional<User> user;
    std::string email;
    std::vector<Device> devices;
    std::optional<DateTime> disableTime;        // set when the account was disabled
};

// What Game Center answers to prove who the player is; it passes through unchanged.
struct AccountGameCenter {
    std::string playerId, bundleId;
    int64_t timestampSeconds = 0;
    std::string salt, signature, publicKeyUrl;
};

struct MergeAccountResult {
    std::optional<Account> account;
};
struct DeleteAccountResult {
    bool success = false;
};
struct UnlinkDeviceResult {
    UnlinkDeviceStatus status = UnlinkDeviceStatus::Failure;
};
struct MavrinId {
    std::string id;
};
struct MavrinAccount {
    std::optional<Account> account;
    std::vector<MavrinId> mavrinIds;
};

// ---- Players as others see them

struct Badge {
    int bestInPosition = 0, counter = 0;
    std::string campaignId;
    int tier = 0;
};
struct NameOverride {
    std::vector<std::string> values;
};
struct FrameOverride {
    std::vector<std::string> values;
};
struct GuildData {
    std::string id, name, logo;
    std::optional<NameOverride> nameOverride;
    std::optional<FrameOverride> frameOverride;
};
struct PlayerPresence {
    PresenceStatus status = PresenceStatus::Offline;
    std::map<std::string, std::string> metadata;
};
struct PlayerData {
    std::string id, displayName, avatarUrl, avatarId;
    int64_t points = 0;
    int positionInRanking = 0;
    std::string countryCode;
    std::optional<Badge> badge;
    SubscriptionType subscriptionType = SubscriptionType::NoSub;
    std::string frameId;
    std::vector<std::string> badgeIds;
    std::optional<GuildData> guild;
    bool online = false;
    int lastActiveUnix = 0;                     // Unix seconds
    std::optional<PlayerPresence> presence;
};
struct UpdatePlayerProfileResponse {
    std::optional<PlayerData> playerProfile;
    UpdatePlayerProfileResult result = UpdatePlayerProfileResult::Success;
};
struct PresencePingResult {
    PresenceInstallationMutexStatus installationMutexStatus = PresenceInstallationMutexStatus::Ok;
    int64_t nextPingInSeconds = 0;              // what the server suggests
};

// ---- Small answers

// Seconds from the start and the end up to the moment of the answer; negative for what is still ahead.
struct TimingData {
    int startDeltaSeconds = 0, endDeltaSeconds = 0;
};
struct EchoResponse {
    std::vector<std::string> ips;
};
struct ServerTime {
    int epochSeconds = 0;
};
struct UpdateCheckResponse {
    std::string updateUrl;
    UpdateCheckAction action = UpdateCheckAction::Force;
};
struct CompetitiveEventsMinVersionResp {
    std::string minVersionCompetitiveEvents;
};
struct ClientPlatform {
    std::string platform;
    int updatedUnix = 0;
};
struct ClientVersion {
    std::string version;
    int updatedUnix = 0;
};
struct ClientAttributes {
    std::optional<ClientPlatform> platform;
    std::optional<ClientVersion> version;
};
struct UserClientAttributes {
    std::string userId;
    std::optional<ClientAttributes> attributes;
};
struct UserLastActiveTime {
    std::string userId;
    int lastActiveTimeUnix = 0;
};
struct ConfigResponse {
    std::string id, json;
};

// ---- Records of live events, for the packages that need them

struct RewardItems {
    std::map<std::string, int> rewardToCount;
};
struct UserId {
    std::string id;
};
struct SleepReq {
    int duration = 0;
};
struct MatchMakingData {
    int secondsUntilAutoFill = 0;
};
struct EventData {
    std::string instanceId;
    std::optional<TimingData> timeData;
};
struct RankedTeam {
    std::string id;
    std::optional<PlayerData> player;
    std::vector<PlayerData> players;
};
struct LobbyData {
    std::string id, instanceId, featureId;
    std::optional<PlayerData> creator;
    std::vector<PlayerData> joinedMembers;
    int createdUnix = 0, expiresUnix = 0;
    bool joined = false;
    LobbyState state = LobbyState::Open;
};
struct LeaderboardNumScores {
    int maxTopScores = 0, maxAheadScores = 0, maxBehindScores = 0;
};
struct LeaderboardData {
    std::vector<PlayerData> topPlayers, aheadPlayers, behindPlayers;
    std::optional<PlayerData> player;
};

// Puts right what the game reports about where and why a live event was shown.
struct ImpressionSanitizer {
    static constexpr const char* DefaultPlacement = "main_menu";
    static constexpr const char* DefaultImpressionTriggerType = "click";
    static constexpr const char* DefaultFeatureInstanceId = "unknown";
    static std::string SanitizePlacement(const std::string& placement);
    static std::string SanitizeImpressionTriggerType(
        const std::string& impressionTriggerType, const Callback<void(const std::string& problem)>& onInvalid);
};

}
