/*
 * Answers calls about players' profiles, presence and client attributes from maps by user id.
 * Pings write the status and the last active time into the stored profile, and the profile calls
 * work out from these whether someone is online. Name and picture are read from and written to the
 * accounts service, so they have one home. Pings and attribute requests also note the caller's
 * platform and version from the headers of the call.
 */
#include "backend/standin/StandInAccounts.h"
#include "backend/standin/StoredMessages.h"
#include "engine/base/Text.h"
#include "playerprofile.pb.h"
#include "presence.pb.h"
#include "users.pb.h"

namespace wire = nakama::api;

namespace Nakama {

namespace {
// Players as others see them: profiles, presence, and the app that they were last seen with. Name and
// picture are the account's; whoever has no account has no profile.
class StandInPlayers final : public StandInService {
public:
    explicit StandInPlayers(StandInBackend& backend) : backend(backend) {
        AddProfiles();
        AddPresence();
        AddUsers();
    }
    // The installations aren't saved. With no holder on record, the first ping after a restart
    // takes the account.
    JsonValue Save() const override {
        return JsonValue::Object({{"profiles", SaveMessages(profiles)}, {"apps", SaveMessages(apps)}});
    }
    void Load(const JsonValue& json) override {
        LoadMessages(json["profiles"], profiles);
        LoadMessages(json["apps"], apps);
    }
    // The holder in installations may stay behind: without a profile the user counts as offline,
    // and the next ping replaces it.
    void OnAccountDeleted(const std::string& userId) override {
        profiles.erase(userId);
        apps.erase(userId);
    }

private:
    static constexpr int pingSeconds = 30, longestName = 30;
    using Update = wire::UpdatePlayerProfileResp;

    int Now() const { return int(backend.Now().UnixSeconds()); }
    auto& Accounts() { return backend.Service<StandInAccounts>().state.accounts; }
    // Allows for one missed ping: after a ping at 1000 a player is online up to 1060 and offline
    // from 1061. A profile that never had a ping has 0 as its last time and so counts as offline.
    bool IsOnline(const wire::PlayerData& profile) const {
        return profile.presence().status() != wire::PRESENCE_STATUS_OFFLINE &&
               Now() - profile.last_active_unix() <= 2 * pingSeconds;
    }

    // Fills in a copy, so the name, picture and online flag told here aren't stored with the
    // profile. Looking up the account with [] would create a missing one, so callers asking about
    // other users must check for it first.
    wire::PlayerData ProfileOf(const std::string& userId) {
        wire::PlayerData profile = profiles[userId];
        profile.set_user_id(userId);
        profile.set_display_name(Accounts()[userId].displayName);
        profile.set_avatar_url(Accounts()[userId].avatarUrl);
        profile.set_online(IsOnline(profile));
        return profile;
    }

    // Both checks come before the first write, so a refused change leaves profile and account as
    // they were. Fields that are absent from the request keep their values.
    Update::UpdatePlayerProfileResult Change(const std::string& userId, const wire::UpdatePlayerProfileReq& change) {
        const std::string& name = change.display_name().value();
        // A name of 30 letters passes and one of 31 doesn't. The check looks at the name only if
        // one was sent.
        if (change.has_display_name() && (IsBlank(name) || CountLetters(name) > longestName))
            return Update::INVALID_DISPLAY_NAME;
        // Counts bytes and nothing more, so an empty code that is sent explicitly is refused.
        if (change.has_country_code() && change.country_code().value().size() != 2) return Update::INVALID_COUNTRY_CODE;
        wire::PlayerData& profile = profiles[userId];
        if (change.has_display_name()) Accounts()[userId].displayName = name;
        if (change.has_avatar_url()) Accounts()[userId].avatarUrl = change.avatar_url().value();
        if (change.has_avatar_id()) profile.set_avatar_id(change.avatar_id().value());
        if (change.has_country_code()) profile.set_country_code(change.country_code().value());
        if (change.has_frame_id()) profile.set_frame_id(change.frame_id().value());
        // A repeated field can't tell "absent" from "empty", so an empty list leaves the badges
        // alone.
        if (change.badge_ids_size() > 0) *profile.mutable_badge_ids() = change.badge_ids();
        return Update::SUCCESS;
    }

    void AddProfiles() {
        backend.On<wire::GetPlayerProfileReq, wire::GetPlayerProfileResp>("PlayerProfile/GetPlayerProfile",
            [this](auto&, auto& answer, auto& call) { *answer.mutable_player_profile() = ProfileOf(call.userId); });
        // Both methods get the same handler. Users without an account are left out of the answer,
        // and the check also keeps ProfileOf from creating accounts for them.
        for (const char* method : {"PlayerProfile/GetPlayerProfiles", "PlayerProfile/GetPlayerProfilesWithFallback"})
            backend.On<wire::GetPlayerProfilesReq, wire::GetPlayerProfilesResp>(
                method, [this](auto& request, auto& answer, auto&) {
                    for (const std::string& userId : request.user_ids())
                        if (Accounts().contains(userId))
                            (*answer.mutable_player_profiles())[userId] = ProfileOf(userId);
                });
        backend.On<wire::UpdatePlayerProfileReq, Update>(
            "PlayerProfile/UpdatePlayerProfile", [this](auto& request, auto& answer, auto& call) {
                // The change must come before ProfileOf for the answer to show it. After a refusal
                // the caller gets the unchanged profile.
                answer.set_result(Change(call.userId, request));
                *answer.mutable_player_profile() = ProfileOf(call.userId);
            });
        backend.On<wire::UpdatePlayerProfileBadgeReq, wire::UpdatePlayerProfileBadgeResp>(
            "PlayerProfile/DebugUpdateBadge", [this](auto& request, auto&, auto&) {
                // Acts on the user named in the request, not on the caller.
                wire::Badge& badge = *profiles[request.user_id()].mutable_badge();
                badge.set_best_position(request.best_position());
                badge.set_campaign_id(request.campaign_id());
                badge.set_tier(request.tier());
                badge.set_counter(request.counter());
            });
    }

    // The installation that came online first holds the account until it leaves or falls silent.
    void AddPresence() {
        backend.On<wire::PresencePingReq, wire::PresencePingResp>(
            "Presence/PresencePing", [this](auto& ping, auto& answer, auto& call) {
                // Set before the conflict check, so a refused installation is also told when to
                // ping again.
                answer.set_next_ping_in_secs(pingSeconds);
                wire::PlayerData& profile = profiles[call.userId];
                std::string& holder = installations[call.userId];
                // Returns before the last active time is touched, so a refused installation can't
                // keep the holder's claim alive. If A last pinged at 1000, B is refused at 1050
                // and gets the account at 1061, or as soon as A has pinged with the offline
                // status.
                if (IsOnline(profile) && !holder.empty() && holder != ping.installation_id_mutex())
                    return answer.set_installation_mutex_status(wire::INSTALLATION_MUTEX_STATUS_CONFLICT);
                holder = ping.installation_id_mutex();
                profile.set_last_active_unix(Now());
                profile.mutable_presence()->set_status(ping.status());
                *profile.mutable_presence()->mutable_metadata() = ping.metadata();
                NoteApp(call);
            });
    }

    // Both times are renewed at each call, even if platform and version are the same as before.
    void NoteApp(const ReceivedCall& call) {
        wire::ClientAttributes& app = apps[call.userId];
        app.mutable_platform()->set_platform(call.Header("platform"));
        app.mutable_platform()->set_updated_unix(Now());
        app.mutable_version()->set_version(call.Header("version"));
        app.mutable_version()->set_updated_unix(Now());
    }

    void AddUsers() {
        backend.On<wire::GetUserClientAttributesReq, wire::GetUserClientAttributesResp>(
            "UserService/GetUserClientAttributes", [this](auto& request, auto& answer, auto& call) {
                // Noted before the lookup, so a caller who asks about themselves gets the
                // attributes of this very call.
                NoteApp(call);
                answer.set_user_id(request.user_id());
                if (apps.contains(request.user_id())) *answer.mutable_client_attributes() = apps[request.user_id()];
            });
        backend.On<wire::GetUserLastActiveTimeReq, wire::GetUserLastActiveTimeResp>(
            "UserService/GetUserLastActiveTime", [this](auto& request, auto& answer, auto&) {
                answer.set_user_id(request.user_id());
                // Checked first because [] would add an empty profile for an unknown user. Such a
                // user's answer has no time set.
                if (profiles.contains(request.user_id()))
                    answer.set_last_active_time_unix(profiles[request.user_id()].last_active_unix());
            });
    }

    StandInBackend& backend;
    std::map<std::string, wire::PlayerData> profiles;  // by user id, like the others
    std::map<std::string, wire::ClientAttributes> apps;
    std::map<std::string, std::string> installations;
};
}

static StandInServiceOf<StandInPlayers> entry("players");

}
