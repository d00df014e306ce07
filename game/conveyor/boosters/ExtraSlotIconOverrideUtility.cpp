/*
 * Swaps old pictures for new ones by matching parts of sprite names. A walk over a hierarchy hands
 * its images to TryReplaceImage, which decides by name whether a picture is concerned, and
 * TryReplaceSprite then picks the new one. The getters share one set of sprites, filled by
 * SetOverrideSprites or by an asset lookup on first use. Nothing is replaced while
 * IsOverrideActive is false.
 */
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Text.h"
#include "engine/scene/Assets.h"
#include "engine/ui/Image.h"
#include <algorithm>

namespace {

struct NewSprites {
    const Sprite *addSlot = nullptr, *combo = nullptr, *iconset = nullptr, *items = nullptr;
};
PerRun<NewSprites> given;

// Takes the field by reference, so a found asset is kept and a sprite set beforehand wins over the
// lookup. A failed lookup leaves null and is tried again at the next call.
const Sprite* GivenOr(const Sprite*& sprite, std::string_view name) {
    if (!sprite) sprite = static_cast<const Sprite*>(FindAsset(typeid(Sprite), name));
    return sprite;
}

// Of a picture that shows the extra slot among other things.
const Sprite* NewGroupPicture(const std::string& name) {
    // Expects the name in lower case. If a new picture can't be found, the tests below still run.
    const Sprite* found = Contains(name, "atlas2_1") ? ExtraSlotIconOverrideUtility::GetComboOverrideSprite() : nullptr;
    if (!found && Contains(name, "battlepass_iconset"))
        found = ExtraSlotIconOverrideUtility::GetIconsetNewOverrideSprite();
    if (!found && Contains(name, "icon_items")) found = ExtraSlotIconOverrideUtility::GetIconItemsNewOverrideSprite();
    return found;
}

bool IsExtraSlot(const std::string& name) {
    constexpr std::string_view marks[] = {"ekstra slot", "ekstraslot", "atlas2_6", "weeklyobjectives-addbox"};
    // The bare name is compared whole: "slot" matches, while "slot-new" does not and is left
    // alone.
    return name == "slot" || std::ranges::any_of(marks, [&](std::string_view mark) { return Contains(name, mark); });
}

}

bool ExtraSlotIconOverrideUtility::IsOverrideActive() {
    return InitializeManager::instance && InitializeManager::instance->remoteNewAddSlot.isGroupB;
}

void ExtraSlotIconOverrideUtility::SetOverrideSprites(
    const Sprite* addSlot, const Sprite* combo, const Sprite* iconset, const Sprite* items) {
    if (addSlot) given->addSlot = addSlot;
    if (combo) given->combo = combo;
    if (iconset) given->iconset = iconset;
    if (items) given->items = items;
}

const Sprite* ExtraSlotIconOverrideUtility::GetOverrideSprite() { return GivenOr(given->addSlot, "slot-new"); }
const Sprite* ExtraSlotIconOverrideUtility::GetComboOverrideSprite() { return GivenOr(given->combo, "Atlas2_1-New"); }
const Sprite* ExtraSlotIconOverrideUtility::GetIconsetNewOverrideSprite() {
    return GivenOr(given->iconset, "Battlepass_Iconset-new");
}
const Sprite* ExtraSlotIconOverrideUtility::GetIconItemsNewOverrideSprite() {
    return GivenOr(given->items, "Icon_items-new");
}

void ExtraSlotIconOverrideUtility::TryReplaceSprite(const Sprite*& sprite) {
    if (!sprite || !IsOverrideActive()) return;
    const Sprite* found = NewGroupPicture(ToLower(sprite->name));
    // The caller vouches for the sprite, so whatever its name, it becomes the add-slot picture.
    if (!found) found = GetOverrideSprite();
    if (found) sprite = found;
}

void ExtraSlotIconOverrideUtility::TryReplaceImage(Image* image) {
    if (!image || !image->sprite || !IsOverrideActive()) return;
    const std::string name = ToLower(image->sprite->name);
    // The name is tested first because TryReplaceSprite would swap any picture. The sprite goes in
    // by reference, so the image itself changes.
    if (NewGroupPicture(name) || IsExtraSlot(name)) TryReplaceSprite(image->sprite);
}

void ExtraSlotIconOverrideUtility::TryReplaceImagesInHierarchy(const Object* root) {
    if (!root || !IsOverrideActive()) return;
    for (Image* image : root->GetAllInChildren<Image>(true)) TryReplaceImage(image);
}
