#pragma once
#include "engine/fwd.h"

// For players who have the new way to add a slot, puts the new pictures of that booster in place of the old ones. It
// knows the old ones by the names of their sprites.
class ExtraSlotIconOverrideUtility {
public:
    static bool IsOverrideActive();
    static void TryReplaceImage(Image* image);
    static void TryReplaceImagesInHierarchy(const Object* root);
    static void TryReplaceSprite(const Sprite*& sprite);        // one that is known to show the extra slot

    // A shop may bring pictures of its own; none keeps the one that is there.
    static void SetOverrideSprites(
        const Sprite* addSlot, const Sprite* combo, const Sprite* iconset, const Sprite* items);
    static const Sprite* GetOverrideSprite();
    static const Sprite* GetComboOverrideSprite();
    static const Sprite* GetIconsetNewOverrideSprite();
    static const Sprite* GetIconItemsNewOverrideSprite();
};
