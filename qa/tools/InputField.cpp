/*
 * Edits a line of text with the frame's keys and mirrors it, or the placeholder, to the Label.
 */
#include "qa/tools/InputField.h"
#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "engine/input/TypedText.h"
#include "engine/scene/Need.h"
#include "engine/ui/DebugWindow.h"
#include "engine/ui/Label.h"

TYPE_TABLE(InputField, Component, FIELD(placeholder));

// Drops a whole UTF-8 character: "ş" is C5 9F, so the trailing 9F goes first, then C5.
static void DropLastLetter(std::string& text) {
    while (!text.empty() && (text.back() & 0xC0) == 0x80) text.pop_back();
    if (!text.empty()) text.pop_back();
}

void InputField::OnFrame() {
    if (DebugWindow::IsOpen()) return;          // the keys are its own
    if (Input::KeyWentDown(KeyCode::Delete)) DropLastLetter(text);
    text += TypedText::OfFrame();
    Need<Label>(this).SetText(text.empty() ? placeholder : text);
}
