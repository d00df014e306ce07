#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Math.h"
#include "engine/base/Ref.h"
#include "engine/fwd.h"
#include <memory>

// One line of a debugger screen. A window draws it, a script presses it by its label; both go through
// Press, Type and Switch. It lives until its screen is built again: keep it as a Ref.
class DebugWidget : public Living {
public:
    enum class Kind : uint8_t { Pair, Button, Input, Toggle, Foldout, Separator };

    explicit DebugWidget(Kind kind, std::string label = "") : kind(kind), label(std::move(label)) {}
    virtual void Refresh();                     // reads the producers again
    void Press();                               // a button; a pair copies its text; a foldout opens or closes
    void Type(const std::string& typed);        // into an input, then presses its button
    void Switch(bool on);                       // a toggle

    const Kind kind;
    std::string label;                          // may hold <color=…> tags
    std::string text;                           // a pair's value, what stands in an input
    std::string placeholder;                    // of an input, until something is typed
    bool isOn = false;                          // a toggle, or an open foldout
    int height = 0;                             // of a separator
    std::vector<std::unique_ptr<DebugWidget>> children;         // of a foldout

protected:
    friend class Screen;
    Callback<void()> onPress;
    Callback<void(const std::string&)> onType;
    Callback<void(bool)> onSwitch;
    Callback<std::string()> produceText;
    Callback<bool()> produceState;
};

// A label and a value, perhaps with a button that copies a text to the clipboard.
class DebugTextPair : public DebugWidget {
public:
    explicit DebugTextPair(std::string label) : DebugWidget(Kind::Pair, std::move(label)) {}
    void SetLabel(const std::string& newLabel) { label = newLabel; }        // an empty one is hidden
    void Refresh() override;
    bool ShowsLabel() const { return !label.empty(); }
    bool CanCopy() const { return canCopy; }

    Callback<std::string()> produceLabel;       // asked at each refresh, when given

private:
    friend class Screen;
    friend class DebugWidget;
    std::string TextToCopy() const;
    bool canCopy = false;
    Callback<std::string()> produceCopy;
};

// What a page of the debugger is built on: a plain list of widgets, top to bottom in the order of the
// calls. Widgets between OpenFoldout and CloseFoldout stand in that section; sections don't nest.
class Screen {
public:
    using Producer = Callback<std::string()>;

    DebugTextPair* Label(const std::string& text) { return Label(text, std::string()); }
    DebugTextPair* Label(const std::string& text, const std::string& value);
    DebugTextPair* Label(const std::string& text, Producer refreshFunc);
    DebugTextPair* CopyToClipboard(const std::string& label, const std::string& value);
    DebugTextPair* CopyToClipboard(const std::string& label, Producer refreshFunc);
    DebugTextPair* CopyToClipboard(const std::string& label, const std::string& value, Producer valueToCopy);
    DebugWidget* Button(const std::string& label, Callback<void()> callback);
    DebugWidget* ButtonWithInput(const std::string& label, const std::string& placeholderText,
        Callback<void(const std::string&)> callback, Producer refreshFunc = nullptr);
    DebugWidget* Toggle(
        const std::string& label, bool value, Callback<void(bool)> callback, Callback<bool()> refreshFunc = nullptr);
    DebugWidget* OpenFoldout(const std::string& foldoutTitle, bool opened = false);
    void CloseFoldout() { foldout = nullptr; }
    DebugWidget* Separator(int height);
    void RefreshWidgets();

    void Clear();
    DebugWidget* Find(std::string_view label) const;        // the first with this label, tags left aside; or none
    const std::vector<std::unique_ptr<DebugWidget>>& Widgets() const { return widgets; }

    const Sprite* image = nullptr;              // the page's icon in the menu
    Color imageColor;

private:
    template <class T> T* Add(std::unique_ptr<T> widget);
    std::vector<std::unique_ptr<DebugWidget>> widgets;
    Ref<DebugWidget> foldout;
};

std::string WithoutTags(std::string_view text);             // "<color=red>Lose</color> <3" → "Lose <3"
