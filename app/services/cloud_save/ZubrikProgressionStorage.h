#pragma once
#include "backend/storage/StorageObject.h"

namespace VroskTemplate::NakamaIntegration {

// One-time facts about live events, as keys: joined, started, tutorial seen. They only ever grow.
struct ParticipationMarkers {
    using Keys = std::vector<std::string>;
    using Kind = Keys ParticipationMarkers::*;
    Keys rushJoined, passStarted, tutorialCompletion;

    void Normalize();                           // sorted, without empty and double ones
    void Add(const ParticipationMarkers& others);
    void Remove(const ParticipationMarkers& others);
    bool Has(Kind kind, const std::string& key) const;
    bool ContainsAll(const ParticipationMarkers& others) const;
    bool IsEmpty() const { return ParticipationMarkers().ContainsAll(*this); }
};

// An account's level and its markers in the synced storage.
class ZubrikProgressionStorage : public Nakama::StorageObject {
public:
    static constexpr const char* Key = "zubrikprogression";
    static constexpr int SchemaVersionValue = 1;

    int schemaVersion = SchemaVersionValue;
    int level = 1, nonLoopLevel = 1;
    ParticipationMarkers markers;

    bool IsNewPlayer() const { return level == 1 && nonLoopLevel == 1 && markers.IsEmpty(); }  // "IsDefault" in JSON
    void NormalizeParticipationMarkers() { markers.Normalize(); }
    void MergeParticipationMarkersFrom(const ZubrikProgressionStorage* source);  // may be none
};

}
