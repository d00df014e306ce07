#include "liveops/race_journey/journey/MiniGameLogic.h"
#include "liveops/race_journey/EventConfigs.h"
#include <algorithm>

namespace GlimraJourney {

static bool IsSymbol(int symbol) { return symbol >= Low && symbol <= High; }

std::vector<int> MiniGameLogic::GenerateBoard(
    const GlimraJourneyConfig& config, RandomStream& rng, int forceHighAtCardIndex) {
    const float total = config.probMid + config.probHigh + config.probLow;
    const float highBelow = total > 0 ? config.probHigh / total * 100 : 10;
    const float midBelow = highBelow + (total > 0 ? config.probMid / total * 100 : 30);
    int room[] = {config.maxLowCards, config.maxMidCards, config.maxHighCards};
    const auto symbolFor = [&](float draw) {
        if (draw < highBelow && room[High] > 0) return High;
        if (draw < midBelow && room[Mid] > 0) return Mid;
        for (CardSymbol symbol : {Low, Mid, High})
            if (room[symbol] > 0) return symbol;
        return Low;
    };

    std::vector<int> board(TOTAL_CARDS);
    for (int& symbol : board) {
        symbol = symbolFor(rng.Value() * 100);
        room[symbol]--;
    }
    rng.Shuffle(board);
    EnsureSymbolAtIndex(board, forceHighAtCardIndex, High);
    return board;
}

void MiniGameLogic::EnsureSymbolAtIndex(std::vector<int>& board, int cardIndex, int symbol) {
    if (cardIndex < 0 || cardIndex >= int(board.size()) || !IsSymbol(symbol)) return;
    int& card = board[size_t(cardIndex)];
    if (card == symbol) return;
    if (const auto other = std::ranges::find(board, symbol); other != board.end()) *other = card;
    card = symbol;
}

RevealResult MiniGameLogic::RevealCard(MiniGameSaveData& state, int cardIndex) {
    if (cardIndex < 0 || cardIndex >= TOTAL_CARDS) return {};
    if (state.isCompleted || state.revealedCards.at(size_t(cardIndex)))
        return {false, state.matchCount, state.isCompleted, state.matchedSymbol};

    state.revealedCards[size_t(cardIndex)] = true;
    const std::array<int, 3> counts = CountRevealedSymbols(state);
    for (CardSymbol symbol : {Low, Mid, High}) {
        if (counts[symbol] < REQUIRED_MATCH_COUNT) continue;
        state.matchedSymbol = symbol;
        state.matchCount = REQUIRED_MATCH_COUNT;
        state.isCompleted = true;
        return {true, REQUIRED_MATCH_COUNT, true, symbol};
    }
    return {.count = counts.at(size_t(state.boardSymbols.at(size_t(cardIndex))))};
}

std::array<int, 3> MiniGameLogic::CountRevealedSymbols(const MiniGameSaveData& state) {
    std::array<int, 3> counts{};
    for (size_t i = 0; i < std::min(state.revealedCards.size(), state.boardSymbols.size()); i++)
        if (state.revealedCards[i] && IsSymbol(state.boardSymbols[i])) counts[size_t(state.boardSymbols[i])]++;
    return counts;
}

}
