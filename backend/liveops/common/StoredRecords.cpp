// How the records that several services share stand in their caches.
#include "backend/core/Records.h"
#include "engine/base/TypeTable.h"

// The quoted names are the keys in the stored records. A member can be renamed without harm, but a
// changed key no longer matches what a cache already holds.
RECORD_TABLE(
    Nakama::TimingData, FIELD_AS(startDeltaSeconds, "StartDeltaSeconds"), FIELD_AS(endDeltaSeconds, "EndDeltaSeconds"));
RECORD_TABLE(Nakama::Badge, FIELD_AS(bestInPosition, "BestInPosition"), FIELD_AS(counter, "Counter"),
    FIELD_AS(campaignId, "CampaignId"), FIELD_AS(tier, "Tier"));
RECORD_TABLE(Nakama::NameOverride, FIELD_AS(values, "Values"));
RECORD_TABLE(Nakama::FrameOverride, FIELD_AS(values, "Values"));
// The two overrides are records themselves and are stored by their own tables above.
RECORD_TABLE(Nakama::GuildData, FIELD_AS(id, "Id"), FIELD_AS(name, "Name"), FIELD_AS(logo, "Logo"),
    FIELD_AS(nameOverride, "NameOverride"), FIELD_AS(frameOverride, "FrameOverride"));
RECORD_TABLE(Nakama::PlayerPresence, FIELD_AS(status, "Status"), FIELD_AS(metadata, "Metadata"));
// Badge, guild and presence are nested records in the same way, so a changed key in one of their
// tables also changes how each stored player reads.
RECORD_TABLE(Nakama::PlayerData, FIELD_AS(id, "Id"), FIELD_AS(displayName, "DisplayName"),
    FIELD_AS(avatarUrl, "AvatarUrl"), FIELD_AS(avatarId, "AvatarId"), FIELD_AS(points, "Points"),
    FIELD_AS(positionInRanking, "PositionInRanking"), FIELD_AS(countryCode, "CountryCode"), FIELD_AS(badge, "Badge"),
    FIELD_AS(subscriptionType, "SubscriptionType"), FIELD_AS(frameId, "FrameId"), FIELD_AS(badgeIds, "BadgeIds"),
    FIELD_AS(guild, "Guild"), FIELD_AS(online, "Online"), FIELD_AS(lastActiveUnix, "LastActiveUnix"),
    FIELD_AS(presence, "Presence"));
