#include "app/services/cloud_save/ZubrikProgressionStorage.h"

#include "engine/base/TypeTable.h"
#include <algorithm>

TYPE_TABLE(VroskTemplate::NakamaIntegration::ZubrikProgressionStorage, Nakama::StorageObject,
    FIELD_AS(schemaVersion, "SchemaVersion"), FIELD_AS(level, "Level"), FIELD_AS(nonLoopLevel, "NonLoopLevel"),
    FIELD_AS(markers.rushJoined, "RushJoinedSeasonKeys"), FIELD_AS(markers.passStarted, "PassStartedSeasonKeys"),
    FIELD_AS(markers.tutorialCompletion, "TutorialCompletionKeys"), COMPUTED(IsNewPlayer, "IsDefault"));

namespace VroskTemplate::NakamaIntegration {

static constexpr ParticipationMarkers::Kind AllKinds[] = {
    &ParticipationMarkers::rushJoined, &ParticipationMarkers::passStarted, &ParticipationMarkers::tutorialCompletion};

void ParticipationMarkers::Normalize() {
    for (const Kind kind : AllKinds) {
        Keys& keys = this->*kind;
        std::erase(keys, "");
        std::sort(keys.begin(), keys.end());
        keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
    }
}

void ParticipationMarkers::Add(const ParticipationMarkers& others) {
    if (&others != this)
        for (const Kind kind : AllKinds)
            (this->*kind).insert((this->*kind).end(), (others.*kind).begin(), (others.*kind).end());
    Normalize();
}

void ParticipationMarkers::Remove(const ParticipationMarkers& others) {
    for (const Kind kind : AllKinds)
        std::erase_if(this->*kind, [&](const std::string& key) { return others.Has(kind, key); });
}

bool ParticipationMarkers::Has(Kind kind, const std::string& key) const {
    return std::find((this->*kind).begin(), (this->*kind).end(), key) != (this->*kind).end();
}

bool ParticipationMarkers::ContainsAll(const ParticipationMarkers& others) const {
    for (const Kind kind : AllKinds)
        for (const std::string& key : others.*kind)
            if (!key.empty() && !Has(kind, key)) return false;
    return true;
}

void ZubrikProgressionStorage::MergeParticipationMarkersFrom(const ZubrikProgressionStorage* source) {
    markers.Add(source ? source->markers : markers);
}

}
