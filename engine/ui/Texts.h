#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// The game's texts: content/text/LANGUAGE/TABLE.json, flat lists of keys and texts. Several features may add to one
// table, each with a file of its own: "UIs.shop.json" belongs to "UIs". Tables load while the game runs; a look-up
// never waits.
class Texts {
public:
    static std::string Find(std::string_view table, std::string_view key, std::string_view fallback = "");
    static std::string KeyMissedFor(std::string_view fallback);  // "TABLE/KEY" when a look-up had to answer with it
    static bool IsTableLoaded(std::string_view table);      // in the selected language

    static const std::vector<std::string>& Languages();     // "de", "en", "es", "fr", "ja", "ko"
    static bool IsReady();                      // the selected language can be looked up
    static const std::string& Selected();       // empty until somebody selects one
    static void Select(std::string_view language);          // an unknown one changes nothing
    static PerRun<Event<>> onChanged;           // another language, or another table, is there
    static void FinishLoading();                // for tests and photographs: now instead of soon
};

// Binds the label of its object to a text of the tables, "{0}" or the variable's name ("{amount}") in it to a number.
class LocalizedText : public Component {
public:
    std::string table = "UIs", key;
    std::string fallback;                       // empty: the key, or without one the label's own text
    int variable = 0;
    std::string variableName = "amount";
    Event<std::string> onUpdate;                // the new text, before the label gets it

    void SetKey(std::string_view newTable, std::string_view newKey);
    void SetVariable(int value);
    void UpdateInteger(std::string_view name, int value);   // another name than its variable's is logged
    void Refresh();

protected:
    void OnWake() override;
    void OnEnable() override;
};
