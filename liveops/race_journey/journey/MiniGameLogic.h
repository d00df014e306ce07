#pragma once
#include "engine/base/Random.h"
#include "liveops/race_journey/journey/GlimraJourneyData.h"
#include <array>

namespace GlimraJourney {

struct GlimraJourneyConfig;

enum CardSymbol : int32_t { Low, Mid, High };

struct RevealResult {
    bool matchFound = false;  // by this card
    int count = 0;  // cards of its kind that lie face up
    bool isCompleted = false;
    int matchedSymbol = -1;

    bool operator==(const RevealResult&) const = default;
};

// The rules of the cards: twelve lie face down, and the first kind of which three are turned up wins.
class MiniGameLogic {
public:
    static constexpr int REQUIRED_MATCH_COUNT = 3;
    static constexpr int TutorialForcedCardIndex = 4;  // the card that the onboarding turns

    static std::vector<int> GenerateBoard(
        const GlimraJourneyConfig& config, RandomStream& rng, int forceHighAtCardIndex = -1);
    static void EnsureSymbolAtIndex(std::vector<int>& board, int cardIndex, int symbol);  // by a swap, if it can
    static RevealResult RevealCard(MiniGameSaveData& state, int cardIndex);
    static std::array<int, 3> CountRevealedSymbols(const MiniGameSaveData& state);  // by symbol
};

}
