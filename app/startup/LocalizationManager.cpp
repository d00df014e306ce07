/*
 * Gives back a copy of the caller's fallback, whatever the key.
 */
#include "app/startup/LocalizationManager.h"

std::string LocalizationManager::GetLocalizedString(std::string_view, std::string_view, std::string_view fallback) { return std::string(fallback); }     // unbuilt
