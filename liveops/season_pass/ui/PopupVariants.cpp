/*
 * Chooses between a popup and its twin with the polish suffix, depending on the player's test
 * group. ResolvePopupVariant finds both by name below a root and falls back on whichever exists.
 * ApplyVariantVisibilityUnderRoot does so for each suffixed object that has a base twin, and
 * switches the chosen one on.
 */
#include "liveops/season_pass/ui/PopupVariants.h"
#include "app/startup/InitializeManager.h"

namespace GlimraPass {

static std::vector<Object*> AllBelow(const Object* root) {
    std::vector<Object*> all = root->Children();
    // The list grows while it is walked, so nearer levels come before deeper ones. An index is
    // used because insert may move the elements and invalidate iterators.
    for (size_t i = 0; i < all.size(); i++) {
        const Object* parent = all[i];
        all.insert(all.end(), parent->Children().begin(), parent->Children().end());
    }
    return all;
}

bool PopupVariants::IsRemotePolishGroupB() {
    return InitializeManager::instance && InitializeManager::instance->remotePolishUI.isGroupB;
}

std::string PopupVariants::ToBasePopupName(std::string_view name) {
    if (name.ends_with(PolishSuffix)) name.remove_suffix(PolishSuffix.size());
    return std::string(name);
}

Object* PopupVariants::FindPopupByName(const Object* root, std::string_view name) {
    if (name.empty()) return nullptr;
    if (Object* child = root->Find(name)) return child;
    for (Object* each : AllBelow(root))
        if (each->name == name) return each;
    return nullptr;
}

Object* PopupVariants::ResolvePopupVariant(const Object* root, Object* current) {
    const std::string name = ToBasePopupName(current->name);
    Object* preferred = FindPopupByName(root, name);
    Object* other = FindPopupByName(root, name + std::string(PolishSuffix));
    if (IsRemotePolishGroupB()) std::swap(preferred, other);
    // Switched off only if both exist, so a popup with a single look is never hidden by its group.
    if (preferred && other) other->SetActive(false);
    return preferred ? preferred : other ? other : current;
}

void PopupVariants::ApplyVariantVisibilityUnderRoot(const Object* root) {
    for (Object* polished : AllBelow(root))
        if (polished->name.ends_with(PolishSuffix) && FindPopupByName(root, ToBasePopupName(polished->name)))
            ResolvePopupVariant(root, polished)->SetActive(true);
}

}
