/*
 * Builds and operates the widgets of a debugger page. The builder calls append to the open
 * foldout, or to the screen itself when none is open, and hand back a plain pointer while the
 * screen keeps ownership. Values come either fixed from the builder or from producers that Refresh
 * reads again. Drawing code and scripts both act through Press, Type and Switch, which update the
 * widget first and then run the page's callback.
 */
#include "sdk/debugger/Screen.h"

#include "engine/platform/Device.h"
#include <algorithm>

std::string WithoutTags(std::string_view text) {
    std::string plain;
    while (!text.empty()) {
        const bool isTag = text.starts_with("<color=") || text.starts_with("</color>");
        // A colour tag without a closing '>' isn't skipped but falls through and is kept as text.
        if (const size_t end = isTag ? text.find('>') : text.npos; end != text.npos) {
            text.remove_prefix(end + 1);
            continue;
        }
        // Searching from position 1 takes at least one character, so a '<' that starts no colour
        // tag can't stall the loop. "<html> 5 < 6" is copied as "<html> 5 " and then "< 6".
        const size_t length = std::min(text.find('<', 1), text.size());
        plain.append(text.substr(0, length));
        text.remove_prefix(length);
    }
    return plain;
}

void DebugWidget::Refresh() {
    // Without a producer the present value stays, so typed text and fixed values survive a
    // refresh.
    if (produceText) text = produceText();
    if (produceState) isOn = produceState();
}

void DebugWidget::Press() {
    if (kind == Kind::Foldout) isOn = !isOn;
    if (kind == Kind::Toggle) return Switch(!isOn);
    // Pressing an input submits what already stands in it.
    if (kind == Kind::Input) return Type(text);
    if (kind == Kind::Pair)
        if (auto* pair = static_cast<DebugTextPair*>(this); pair->canCopy) Device::SetClipboard(pair->TextToCopy());
    if (onPress) onPress();                     // may build the screen anew, and end this widget
}

void DebugWidget::Type(const std::string& typed) {
    if (kind != Kind::Input) return;
    text = typed;
    // The copy lives until the callback returns. On a press, typed refers to this widget's own
    // text, which would be gone if the callback rebuilt the screen.
    if (onType) onType(std::string(typed));
}

void DebugWidget::Switch(bool on) {
    if (kind != Kind::Toggle) return;
    // Stored before the callback, so code that runs there already sees the new state.
    isOn = on;
    if (onSwitch) onSwitch(on);
}

void DebugTextPair::Refresh() {
    DebugWidget::Refresh();
    if (produceLabel) SetLabel(produceLabel());
}

// What is copied can differ from what is shown: the pair may display "a…z" and copy "abcxyz".
std::string DebugTextPair::TextToCopy() const { return produceCopy ? produceCopy() : text; }

template <class T> T* Screen::Add(std::unique_ptr<T> widget) {
    // Taken before the move, which leaves widget empty.
    T* added = widget.get();
    (foldout ? foldout->children : widgets).push_back(std::move(widget));
    return added;
}

DebugTextPair* Screen::Label(const std::string& text, const std::string& value) {
    DebugTextPair* pair = Add(std::make_unique<DebugTextPair>(text));
    pair->text = value;
    return pair;
}

DebugTextPair* Screen::Label(const std::string& text, Producer refreshFunc) {
    DebugTextPair* pair = Add(std::make_unique<DebugTextPair>(text));
    pair->produceText = std::move(refreshFunc);
    // Reads the producers at once, so that the value is there before the first refresh of the
    // screen.
    pair->Refresh();
    return pair;
}

DebugTextPair* Screen::CopyToClipboard(const std::string& label, const std::string& value) {
    DebugTextPair* pair = Label(label, value);
    pair->canCopy = true;
    return pair;
}

DebugTextPair* Screen::CopyToClipboard(const std::string& label, Producer refreshFunc) {
    DebugTextPair* pair = Label(label, std::move(refreshFunc));
    pair->canCopy = true;
    return pair;
}

DebugTextPair* Screen::CopyToClipboard(const std::string& label, const std::string& value, Producer valueToCopy) {
    DebugTextPair* pair = CopyToClipboard(label, value);
    pair->produceCopy = std::move(valueToCopy);
    return pair;
}

DebugWidget* Screen::Button(const std::string& label, Callback<void()> callback) {
    DebugWidget* button = Add(std::make_unique<DebugWidget>(DebugWidget::Kind::Button, label));
    button->onPress = std::move(callback);
    return button;
}

DebugWidget* Screen::ButtonWithInput(const std::string& label, const std::string& placeholderText,
    Callback<void(const std::string&)> callback, Producer refreshFunc) {
    DebugWidget* input = Add(std::make_unique<DebugWidget>(DebugWidget::Kind::Input, label));
    input->placeholder = placeholderText;
    input->onType = std::move(callback);
    input->produceText = std::move(refreshFunc);
    input->Refresh();
    return input;
}

DebugWidget* Screen::Toggle(
    const std::string& label, bool value, Callback<void(bool)> callback, Callback<bool()> refreshFunc) {
    DebugWidget* toggle = Add(std::make_unique<DebugWidget>(DebugWidget::Kind::Toggle, label));
    // Unlike a label or an input, a toggle isn't refreshed here: it shows the given value until
    // the screen is next refreshed, and then what refreshFunc says, if there is one.
    toggle->isOn = value;
    toggle->onSwitch = std::move(callback);
    toggle->produceState = std::move(refreshFunc);
    return toggle;
}

DebugWidget* Screen::OpenFoldout(const std::string& foldoutTitle, bool opened) {
    // Without this the new section would land among the children of the open one, and Find and
    // RefreshWidgets look only one level deep.
    CloseFoldout();
    DebugWidget* section = Add(std::make_unique<DebugWidget>(DebugWidget::Kind::Foldout, foldoutTitle));
    section->isOn = opened;
    foldout = section;
    return section;
}

DebugWidget* Screen::Separator(int height) {
    DebugWidget* separator = Add(std::make_unique<DebugWidget>(DebugWidget::Kind::Separator));
    separator->height = height;
    return separator;
}

void Screen::RefreshWidgets() {
    // Goes by index and asks for the size each time, so a widget appended by a producer on the way
    // leaves no invalid iterator.
    for (size_t i = 0; i < widgets.size(); i++) {
        widgets[i]->Refresh();
        for (size_t k = 0; k < widgets[i]->children.size(); k++) widgets[i]->children[k]->Refresh();
    }
}

void Screen::Clear() {
    // Widgets added after this go to the top level again, not into a section that is about to be
    // destroyed. The page's image is left as it is.
    foldout = nullptr;
    widgets.clear();
}

// Goes from top to bottom, a foldout before its children, and looks into closed foldouts too. Tags
// are removed only from the widgets' labels, so the label asked for must come without them.
DebugWidget* Screen::Find(std::string_view label) const {
    for (const auto& widget : widgets) {
        if (WithoutTags(widget->label) == label) return widget.get();
        for (const auto& child : widget->children)
            if (WithoutTags(child->label) == label) return child.get();
    }
    return nullptr;
}
