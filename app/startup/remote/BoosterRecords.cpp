#include "app/startup/remote/BoosterRecords.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "game/conveyor/boosters/BoosterIconsData.h"
#include <algorithm>

RECORD_TABLE(RemoteBoosterConfig, FIELD(activeBoosters), FIELD(unlockLevels), FIELD(boosters));
RECORD_TABLE(RemoteFeatureBooster, FIELD(extraSlotUnlockLevel), FIELD(moveBlockedBucketUnlockLevel),
    FIELD(fillABucketUnlockLevel), FIELD(featureLevels));
RECORD_TABLE(RemoteFeatureBooster218, FIELD(extraSlotUnlockLevel), FIELD(moveBlockedBucketUnlockLevel),
    FIELD(fillABucketUnlockLevel), FIELD(featureLevels));
RECORD_TABLE(RemoteFeatureBooster219, FIELD(extraSlotUnlockLevel), FIELD(moveBlockedBucketUnlockLevel),
    FIELD(fillABucketUnlockLevel), FIELD(featureLevels));
RECORD_TABLE(RemoteFeatureBooster220, FIELD(extraSlotUnlockLevel), FIELD(moveBlockedBucketUnlockLevel),
    FIELD(fillABucketUnlockLevel), FIELD(featureLevels));

namespace {
constexpr int OwnPlaces = 4;  // places of the bar that have numbers of their own in reports and stores

// The first of four numbers that count on with the place, or the fallback for any other place.
template <class Code> Code ByPlace(int place, Code first, Code otherwise) {
    return place >= 0 && place < OwnPlaces ? Code(int(first) + place) : otherwise;
}
}

const std::vector<BoosterTypes>& RemoteBoosterConfig::Boosters() {
    if (boosters.empty()) InitBoosters();
    return boosters;
}

void RemoteBoosterConfig::InitBoosters() {
    if (activeBoosters.empty()) {
        RemoteFeatureBooster220 defaults;
        const auto* hub = InitializeManager::instance.Get().Get();
        const auto& levels = hub ? hub->remoteFeatureBooster : defaults;
        unlockLevels = {
            levels.extraSlotUnlockLevel, levels.moveBlockedBucketUnlockLevel, levels.fillABucketUnlockLevel};
        return;
    }
    useNewFill = useNewMove = false;
    boosters.assign(activeBoosters.size(), BoosterTypes::ExtraSlot);
    for (size_t i = 0; i < activeBoosters.size(); i++) {
        const std::string& name = activeBoosters[i];
        if (!TryParseBooster(name, boosters[i])) LogError("{0} is not recognised as a booster!", name);
        if (name == VACUUM) useNewFill = true;
        if (name == PICKER) useNewMove = true;
    }
}

bool RemoteBoosterConfig::TryParseBooster(const std::string& name, BoosterTypes& type) {
    static constexpr struct {
        const char* name;
        BoosterTypes type;
    } known[] = {{EXTRA_SLOT, BoosterTypes::ExtraSlot}, {MOVE_BLOCK, BoosterTypes::MoveBlockedBucket},
        {PICKER, BoosterTypes::MoveBlockedBucket}, {FILL, BoosterTypes::FillABucket},
        {VACUUM, BoosterTypes::FillABucket}, {SHUFFLE, BoosterTypes::Shuffle}, {STASH, BoosterTypes::Stash},
        {MANIA, BoosterTypes::Mania}};
    type = BoosterTypes::ExtraSlot;
    for (const auto& booster : known)
        if (name == booster.name) {
            type = booster.type;
            return true;
        }
    return false;
}

bool RemoteBoosterConfig::TryGetBoosterAt(int slot, BoosterTypes& type) const {
    type = BoosterTypes::ExtraSlot;
    if (slot < 0 || slot >= int(boosters.size())) return false;
    if (!activeBoosters.empty()) {
        BoosterTypes named;
        if (slot >= int(activeBoosters.size()) || !TryParseBooster(activeBoosters[size_t(slot)], named) ||
            named != boosters[size_t(slot)])
            return false;
    }
    type = boosters[size_t(slot)];
    return true;
}

bool RemoteBoosterConfig::IsConfigB() const {
    return activeBoosters.size() >= 3 &&
           !(activeBoosters[0] == EXTRA_SLOT && activeBoosters[1] == MOVE_BLOCK && activeBoosters[2] == FILL);
}

bool RemoteBoosterConfig::IsTutorialLevel(int level, int& boosterIndex) const {
    const auto found = std::find(unlockLevels.begin(), unlockLevels.end(), level);
    boosterIndex = found == unlockLevels.end() ? -1 : int(found - unlockLevels.begin());
    return boosterIndex >= 0;
}

int RemoteBoosterConfig::GetUnlockLevel(BoosterTypes type, int defValue) const {
    const int slot = GetBoosterIndex(type);
    return slot >= 0 && slot < int(unlockLevels.size()) ? unlockLevels[size_t(slot)] : defValue;
}

int RemoteBoosterConfig::GetBoosterIndex(BoosterTypes type) const {
    const auto found = std::find(boosters.begin(), boosters.end(), type);
    return found == boosters.end() ? -1 : int(found - boosters.begin());
}

std::string RemoteBoosterConfig::GetEventBoosters() {
    std::string names;
    for (BoosterTypes type : Boosters()) names += (names.empty() ? "" : ", ") + GetBoosterEventName(type);
    return "[" + names + "]";
}

std::string RemoteBoosterConfig::GetBoosterEventName(BoosterTypes type) const {
    switch (type) {
        case BoosterTypes::ExtraSlot: return "booster_extra_slot";
        case BoosterTypes::MoveBlockedBucket: return useNewMove ? "booster_picker" : "booster_move_blocked";
        case BoosterTypes::FillABucket: return "booster_fill_a_bucket";
        case BoosterTypes::Shuffle: return "booster_shuffle";
        case BoosterTypes::Stash: return "booster_stash";
        case BoosterTypes::Mania: return "booster_mania";
    }
    LogError("{0} is not recognised as a booster!", EnumName(type));
    return "booster_undefined";
}

static const BoosterIconsData* Icons() {
    const InitializeManager* hub = InitializeManager::instance;
    return hub ? hub->boosterIcons : nullptr;
}
const Sprite* RemoteBoosterConfig::GetBoosteerIcon(BoosterTypes type) const {
    return Icons() ? Icons()->GetBoosterIcon(type) : nullptr;
}
const Sprite* RemoteBoosterConfig::GetPassComboBigIcon() const {
    for (BoosterTypes type : {BoosterTypes::Shuffle, BoosterTypes::Stash, BoosterTypes::Mania})
        if (Icons() && GetBoosterIndex(type) >= 0) return Icons()->GetPassPackPreview(type);
    return nullptr;
}

ItemIAP RemoteBoosterConfig::GetBoosterIAP(BoosterTypes type) const {
    return ByPlace(GetBoosterIndex(type), ItemIAP::booster_1, ItemIAP::booster_1);
}
Placement RemoteBoosterConfig::GetBoosterUsedPlacement(BoosterTypes type) const {
    return ByPlace(GetBoosterIndex(type), Placement::used_booster_1, Placement::debugger_booster_1);
}
Placement RemoteBoosterConfig::GetBoosterBuyPlacement(BoosterTypes type) const {
    return ByPlace(GetBoosterIndex(type), Placement::buy_booster_1, Placement::debugger_booster_1);
}
Placement RemoteBoosterConfig::GetBoosterAddPopupPlacement(BoosterTypes type) const {
    return ByPlace(GetBoosterIndex(type), Placement::add_popup_booster_1, Placement::debugger_booster_1);
}
Placement RemoteBoosterConfig::GetBoosterRVPopupPlacement(BoosterTypes type) const {
    return ByPlace(GetBoosterIndex(type), Placement::rv_popup_booster_1, Placement::debugger_booster_1);
}
BoosterTypes RemoteBoosterConfig::ToSaveBoosterType(BoosterTypes type) const {
    return ByPlace(GetBoosterIndex(type), BoosterTypes::ExtraSlot, type);
}
