// Between wire messages and records; for .cpp files only.
#pragma once
#include "accounts.pb.h"
#include "backend/core/Records.h"
#include "generic.pb.h"

namespace Nakama {

template <class T> std::vector<std::string> ToList(const T& texts) { return {texts.begin(), texts.end()}; }
template <class T> std::map<std::string, T> ToMap(const google::protobuf::Map<std::string, T>& map) {
    return {map.begin(), map.end()};
}
// The enumerator of that number; one that this build doesn't know counts as the first.
template <class E> E KnownOrFirst(int number, E last) { return number >= 0 && number <= int(last) ? E(number) : E(); }
std::optional<DateTime> FromWire(const google::protobuf::Timestamp* time);  // none for none; UTC
User FromWire(const nakama::api::User& user);
Account FromWire(const nakama::api::Account& account);
PlayerData FromWire(const nakama::api::PlayerData& player);
inline TimingData FromWire(const nakama::api::TimingData& timing) {
    return {timing.start_delta_seconds(), timing.end_delta_seconds()};
}
void ToWire(const AccountGameCenter& account, nakama::api::AccountGameCenter& wire);

// Whether a player is there, as pings, profiles and leaderboards tell it. An unknown number is the first one.
struct GrpcPresenceProtoMapper {
    static PresenceStatus MapStatus(nakama::api::PresenceStatus status);
    static nakama::api::PresenceStatus MapStatus(PresenceStatus status);
    static PresenceInstallationMutexStatus MapInstallationMutexStatus(
        nakama::api::PresenceInstallationMutexStatus status);
    static PresencePingResult MapPingResult(const nakama::api::PresencePingResp& response);
    static PlayerPresence MapPlayerPresence(const nakama::api::PlayerPresence& presence);
};

}
