#pragma once
#include "engine/fwd.h"

namespace GlimraPass {

// A popup, or a part of one, may have a twin for the menu's second look, whose name ends in the suffix.
struct PopupVariants {
    static constexpr std::string_view PolishSuffix = "-[Polish]";

    static bool IsRemotePolishGroupB();
    static std::string ToBasePopupName(std::string_view name);
    static Object* FindPopupByName(const Object* root, std::string_view name);  // at any depth, the nearest first
    static Object* ResolvePopupVariant(const Object* root, Object* current);  // the player's; the other is switched off
    static void ApplyVariantVisibilityUnderRoot(const Object* root);
};

}
