#pragma once
#include <string>
#include <vector>

namespace GlimraPass {

// The one door through which the pass reads and writes its preferences. All of them belong to the device, whoever is
// signed in. Nothing here saves by itself. What is saved also goes into the second file, so that a season that was paid
// for outlives the preferences, with what was won and claimed in it.
class PassEnvironmentSaveScope {
public:
    static constexpr const char* CurrentIdentity = "local";
    static void Initialize() {}
    static void TakeBack(bool isOldState);  // at the start: the preferences are lost, or those of an earlier day
    static bool IsIdentityBound() { return true; }
    static bool CanUsePassState() { return true; }
    static bool TryBindCurrentIdentity() { return true; }
    static bool IsDevelopment();
    static bool IsProduction() { return !IsDevelopment(); }
    static std::string_view Key(std::string_view key) { return key; }

    static bool HasKey(std::string_view key);
    static int GetInt(std::string_view key, int fallback = 0);
    static void SetInt(std::string_view key, int value);
    static std::string GetString(std::string_view key, std::string_view fallback = "");
    static void SetString(std::string_view key, std::string_view value);
    static float GetFloat(std::string_view key, float fallback = 0);
    static void SetFloat(std::string_view key, float value);
    static void DeleteKey(std::string_view key);
};
using PassStore = PassEnvironmentSaveScope;

// Whole numbers in the order in which they were added, each once.
struct PassNumberSet {
    std::vector<int> numbers;

    bool Has(int number) const;
    void Add(int number);
};

// Which tiers of a season were handed out, track by track.
class PassClaimSave {
public:
    static PassNumberSet LoadFreeClaimed(int season);
    static PassNumberSet LoadPremiumClaimed(int season);
    static void SaveFreeClaim(int season, int tier);
    static void SavePremiumClaim(int season, int tier);
    static void ClearSeason(int season);
    static void ClearAll(int maxSeasonIndex);

    static PassNumberSet LoadSet(const std::string& key);  // passes over what is no number
    static void SaveSet(const std::string& key, const PassNumberSet& set);
    static void SaveClaim(const std::string& key, int tier);
};

}
