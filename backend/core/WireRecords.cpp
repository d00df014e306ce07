/*
 * Copies protobuf messages field by field into the program's own records, and one record back into
 * its message. Nested messages go through the overload for their type, so an account converts its
 * user and a player its guild and presence. Absent submessages are asked for with has_ first,
 * because protobuf's getter would hand out a default instance that looks like real data.
 * Enumerations pass through KnownOrFirst, which keeps unknown numbers out of the records.
 */
#include "backend/core/WireRecords.h"

namespace wire = nakama::api;

namespace Nakama {

std::optional<DateTime> FromWire(const google::protobuf::Timestamp* time) {
    if (!time) return std::nullopt;
    // A tick is 100 ns, so 1500 nanos become 15 ticks and what is below a tick is dropped.
    return DateTime::FromUnixSeconds(time->seconds()) + TimeSpan(time->nanos() / 100);
}

User FromWire(const wire::User& user) {
    User made;
    made.id = user.id();
    made.displayName = user.display_name();
    made.countryCode = user.country_code();
    made.avatarId = user.avatar_id();
    made.avatarUrl = user.avatar_url();
    made.frameId = user.frame_id();
    made.badgeIds = ToList(user.badge_ids());
    made.facebookId = user.facebook_id();
    made.googleId = user.google_id();
    // Without the has_ check a missing time would read as second 0, the start of 1970. Here it
    // becomes DateTime(), while the disableTime of an account stays none.
    made.createTime = FromWire(user.has_create_time() ? &user.create_time() : nullptr).value_or(DateTime());
    made.updateTime = FromWire(user.has_update_time() ? &user.update_time() : nullptr).value_or(DateTime());
    made.appleId = user.apple_id();
    made.gameCenterId = user.gamecenter_id();
    made.deviceIds = ToList(user.device_ids());
    made.mavrinIds = ToList(user.mavrin_ids());
    return made;
}

Account FromWire(const wire::Account& account) {
    Account made;
    // An account without a user keeps the default User, with its empty id.
    if (account.has_user()) made.user = FromWire(account.user());
    made.email = account.email();
    for (const wire::AccountDevice& device : account.devices()) made.devices.push_back({device.id()});
    made.disableTime = FromWire(account.has_disable_time() ? &account.disable_time() : nullptr);
    return made;
}

static GuildData FromWire(const wire::GuildData& guild) {
    // The overrides start as none. One that was sent with an empty list is still set, so that it
    // can be told from one that wasn't sent.
    GuildData made{guild.id(), guild.name(), guild.logo(), {}, {}};
    if (guild.has_name_override()) made.nameOverride = NameOverride{ToList(guild.name_override().values())};
    if (guild.has_frame_override()) made.frameOverride = FrameOverride{ToList(guild.frame_override().values())};
    return made;
}

PlayerData FromWire(const wire::PlayerData& player) {
    PlayerData made;
    made.id = player.user_id();
    made.displayName = player.display_name();
    made.avatarUrl = player.avatar_url();
    made.avatarId = player.avatar_id();
    made.points = player.points();
    made.positionInRanking = player.position_in_ranking();
    made.countryCode = player.country_code();
    if (player.has_badge())
        made.badge = Badge{player.badge().best_position(), player.badge().counter(), player.badge().campaign_id(),
            player.badge().tier()};
    // The second argument must be the last enumerator: once another is appended and this isn't
    // moved along, the new one reads as the first.
    made.subscriptionType = KnownOrFirst(player.subscription_type(), SubscriptionType::Elite);
    made.frameId = player.frame_id();
    made.badgeIds = ToList(player.badge_ids());
    if (player.has_guild()) made.guild = FromWire(player.guild());
    made.online = player.online();
    made.lastActiveUnix = player.last_active_unix();
    if (player.has_presence()) made.presence = GrpcPresenceProtoMapper::MapPlayerPresence(player.presence());
    return made;
}

PresenceStatus GrpcPresenceProtoMapper::MapStatus(wire::PresenceStatus status) {
    return KnownOrFirst(status, PresenceStatus::InGame);
}
// The type of the second argument picks the enumeration that comes out, so the same helper serves
// both directions. The two enumerations must keep the same numbers.
wire::PresenceStatus GrpcPresenceProtoMapper::MapStatus(PresenceStatus status) {
    return KnownOrFirst(int(status), wire::PRESENCE_STATUS_IN_GAME);
}
PresenceInstallationMutexStatus GrpcPresenceProtoMapper::MapInstallationMutexStatus(
    wire::PresenceInstallationMutexStatus status) {
    return KnownOrFirst(status, PresenceInstallationMutexStatus::Conflict);
}
PresencePingResult GrpcPresenceProtoMapper::MapPingResult(const wire::PresencePingResp& response) {
    return {MapInstallationMutexStatus(response.installation_mutex_status()), response.next_ping_in_secs()};
}
PlayerPresence GrpcPresenceProtoMapper::MapPlayerPresence(const wire::PlayerPresence& presence) {
    return {MapStatus(presence.status()), {presence.metadata().begin(), presence.metadata().end()}};
}

// Fills a message that the caller owns, so that it can be a part of a larger request without a
// copy.
void ToWire(const AccountGameCenter& account, wire::AccountGameCenter& wire) {
    wire.set_player_id(account.playerId);
    wire.set_bundle_id(account.bundleId);
    wire.set_timestamp_seconds(account.timestampSeconds);
    wire.set_salt(account.salt);
    wire.set_signature(account.signature);
    wire.set_public_key_url(account.publicKeyUrl);
}

}
