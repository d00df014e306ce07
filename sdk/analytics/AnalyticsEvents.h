#pragma once
#include "engine/base/EnumName.h"
#include "engine/base/JsonValue.h"
#include <optional>
#include <string>
#include <vector>

// The publisher's own, two outside services, attribution.
enum class AnalyticsProvider { MavrinAnalytics, Second, Third, Attribution };

enum class TransactionType { In, Out };
enum class ItemType { soft_currency, hard_currency, consumable, persistent, other, unknown };
enum class ResourceType { COINS, GEMS, ENERGY, HEARTS, XP, TOKENS, KEYS, MATERIALS, TICKETS, OTHER };

// Any enumerator of the game, with its name; the SDK doesn't know the game's enumerations.
struct EnumValue {
    EnumValue() = default;
    template <class E>
        requires std::is_enum_v<E>
    EnumValue(E enumerator) : value(int(enumerator)), name(EnumName(enumerator)) {}
    int value = 0;
    std::string name;                           // empty: none was given
};

// A level attempt began.
struct GameStartedParameters {
    std::string level;
    int ordinal = 0;
    int loop = 1;
    std::string levelDefinitionID;
    EnumValue progression;
    int levelMoves = 0, additionalMovesGranted = 0;
    std::optional<float> numberOfObjectives;
    EnumValue gameMode;
    std::string seed;
    JsonValue eventContextProperties;           // an object: texts, numbers and flags by name
};

// A level attempt ended.
struct GameFinishedParameters {
    int gameDuration = 0;                       // seconds
    std::string level;
    bool status = false;                        // it was won
    float score = 0;
    std::string levelDefinitionID = "level";
    EnumValue gameEndReason;
    std::optional<int> nbStars, movesUsed, movesLeft, objectivesLeft;
    float softCurrencyUsed = 0, hardCurrencyUsed = 0;
    int egpsUsed = 0, egpsRvUsed = 0;
    std::optional<int> levelMoves, additionalMovesGranted, egpMoves, nbInGameBoostersUsed;
    JsonValue eventContextProperties;
};

struct ItemTransactionInfo {
    std::string itemName;
    ItemType itemType = ItemType::unknown;
};

// Something was earned, spent or bought.
struct ItemTransactionParameters {
    ItemTransactionParameters(ItemTransactionInfo item, double nbUnits, TransactionType transactionType)
        : item(std::move(item)), nbUnits(nbUnits), transactionType(transactionType) {}
    ItemTransactionInfo item;
    double nbUnits;
    TransactionType transactionType;
    std::string level;
    std::optional<double> unitCost;
    EnumValue currencyUsed;
    std::optional<double> balance;
    std::string iapLocalCurrency, placement, subPlacement, placementId;
    JsonValue eventContextProperties;
    std::optional<ResourceType> resourceType;
};

// One event on its way to the analytics providers, which listen to Dravik::AnalyticsEvents.
struct AnalyticsEvent {
    std::string name;                           // "game_start", "item_transaction", "offer_shown"…
    std::string type;                           // empty: the provider's own choice
    JsonValue data;                             // what the SDK knows of it, or null
    JsonValue context;                          // the game's properties, as they were given
    std::vector<AnalyticsProvider> providers;   // empty: the usual ones
};
