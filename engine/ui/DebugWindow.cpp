/*
 * Runs an ImGui window on the engine's input and drawing. In each frame beginWindow passes the
 * input on and opens an ImGui frame, the DebugWindow functions add widgets to it, endWindow
 * renders it and windowPicture draws the result as quads. The window's touches are caught by
 * windowLayer, which looks at the same draw data. Widgets may be added only after Begin has
 * returned true, and End belongs to just that case. Without DEVELOPMENT the functions do nothing.
 */
#include "engine/ui/DebugWindow.h"

#ifdef DEVELOPMENT
#include "engine/base/Content.h"
#include "engine/base/PerRun.h"
#include "engine/input/Input.h"
#include "engine/input/TypedText.h"
#include "engine/platform/Device.h"
#include "engine/platform/Display.h"
#include "engine/render/Gpu.h"
#include "engine/render/Picture.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Object.h"
#include "engine/scene/Time.h"
#include "engine/ui/Sprite.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <imgui/imgui.h>

namespace {
struct WindowState {
    bool isOpen = false;
    bool isFrameOpen = false;                   // widgets can be said now
    Ref<Object> catcher;                        // takes the touches that belong to the window
    // The ImGui context isn't part of this state and lives on, so a frame still open is ended
    // here.
    ~WindowState() {
        if (isFrameOpen) ImGui::EndFrame();
    }
};
}
static constinit PerRun<WindowState> state;
// Begin sets it to 0, and Own appends it to the label after ##, which ImGui uses for the identity
// but doesn't show. A widget therefore stays the same one from frame to frame only while equally
// many come before it.
static int widgets = 0;                         // said in this window so far: tells equal labels apart

// Made on first use and never freed. Its address has to stay the same, as it serves as ImGui's
// texture ID and tells windowPicture which texture holds the letters.
static Texture& Letters() {
    static Texture& letters = *new Texture;
    return letters;
}

// Creates the context once and builds font and style again only when the scale has changed, so it
// can be called in every frame.
static void Prepare() {
    static float builtFor = 0;
    if (!ImGui::GetCurrentContext()) {
        ImGui::CreateContext();
        ImGui::GetIO().IniFilename = nullptr;
        ImGui::GetIO().SetClipboardTextFn = [](void*, const char* text) { Device::SetClipboard(text); };
        ImGui::GetIO().GetClipboardTextFn = [](void*) {
            // Static, because ImGui reads the returned pointer after this function has ended.
            static std::string text;
            return (text = Device::Clipboard()).c_str();
        };
    }
    // A display 1280 pixels high gives a scale of 2 and letters of 26 pixels. Below 640 it stays
    // at 1.
    const float scale = std::max(1.0f, Display::Size().y / 640);        // letters for fingers
    if (scale == builtFor) return;
    ImGuiIO& io = ImGui::GetIO();
    io.Fonts->Clear();
    // Pairs of first and last character, closed by 0; a pair of equal values is a single
    // character. Static, because ImGui keeps only the pointer until the atlas is built.
    static const ImWchar letters[] = {0x20, 0x17F, 0x2010, 0x2026, 0x20AC, 0x20AC, 0x2190, 0x2193, 0x2212, 0x2212,
        0x2264, 0x2265, 0x25BA, 0x25BC, 0x2713, 0x2717, 0};
    ImFontConfig font;
    font.OversampleH = 1;
    io.Fonts->AddFontFromFileTTF(Content::FullPath("fonts/DejaVuSans.ttf").c_str(), 13 * scale, &font, letters);
    unsigned char* rgba = nullptr;
    int width = 0, height = 0;
    io.Fonts->GetTexDataAsRGBA32(&rgba, &width, &height);
    // The pixels belong to the atlas, so they are copied, four bytes each. Assigning to the
    // existing texture keeps its address.
    Letters() = Texture(Pixels{width, height, std::vector<uint8_t>(rgba, rgba + size_t(width) * height * 4)});
    io.Fonts->SetTexID(&Letters());
    ImGuiStyle& style = ImGui::GetStyle();
    // Back to the defaults first, because ScaleAllSizes multiplies what it finds: going from scale
    // 2 to 3, sizes not set below would otherwise end up six times as large.
    style = ImGuiStyle();
    ImGui::StyleColorsDark(&style);
    style.FramePadding = {7, 6};
    style.FrameRounding = 4;
    style.Colors[ImGuiCol_WindowBg] = {0.07f, 0.08f, 0.12f, 0.98f};
    style.Colors[ImGuiCol_Button] = {0.17f, 0.22f, 0.34f, 1};
    style.Colors[ImGuiCol_ButtonHovered] = {0.21f, 0.28f, 0.43f, 1};
    style.Colors[ImGuiCol_ButtonActive] = {0.26f, 0.36f, 0.56f, 1};
    style.Colors[ImGuiCol_FrameBg] = {0.13f, 0.15f, 0.21f, 1};
    style.ScaleAllSizes(scale);
    builtFor = scale;
}

// KeyMap names the index in KeysDown at which ImGui looks for a key. Here the indices are KeyCode
// values, so KeysDown has to have room for KeyCode::Count of them.
static void PassKeys(ImGuiIO& io) {
    io.KeyMap[ImGuiKey_Backspace] = int(KeyCode::Delete);
    io.KeyMap[ImGuiKey_Enter] = int(KeyCode::Return);
    io.KeyMap[ImGuiKey_LeftArrow] = int(KeyCode::Left);
    io.KeyMap[ImGuiKey_RightArrow] = int(KeyCode::Right);
    io.KeyMap[ImGuiKey_Tab] = int(KeyCode::Tab);
    for (int key = 0; key < int(KeyCode::Count); key++)  // a short press counts
        io.KeysDown[key] = Input::IsKeyDown(KeyCode(key)) || Input::KeyWentDown(KeyCode(key));
    // The letters that ImGui needs for select all, copy, paste and cut.
    for (auto [shortcut, key] : {std::pair(ImGuiKey_A, KeyCode::A), {ImGuiKey_C, KeyCode::C}, {ImGuiKey_V, KeyCode::V},
             {ImGuiKey_X, KeyCode::X}})
        io.KeyMap[shortcut] = int(key);
    io.KeyCtrl = Input::IsKeyDown(KeyCode::Control);
    io.KeyShift = Input::IsKeyDown(KeyCode::Shift);
    io.AddInputCharactersUTF8(TypedText::OfFrame().c_str());
}

static FrameStep beginWindow(FramePhase::Input, 10, "debug window", [] {
    if (!state->isOpen) return;
    // A frame that wasn't rendered has to end before Prepare, which may rebuild the font atlas,
    // and ImGui locks that during a frame.
    if (state->isFrameOpen) ImGui::EndFrame();
    Prepare();
    ImGuiIO& io = ImGui::GetIO();
    const Vector2 display = Display::Size(), pointer = Input::PointerPosition();
    io.DisplaySize = {display.x, display.y};
    // ImGui wants a time above zero, even if none has passed.
    io.DeltaTime = std::max(Time::UnscaledDelta(), 1e-4f);
    // Input counts y from the bottom and ImGui from the top: on a display 1920 high, 1900 becomes
    // 20.
    io.MousePos = {pointer.x, display.y - pointer.y};
    io.MouseWheel = Input::WheelTurned();
    io.MouseDown[0] = Input::IsPointerDown() || Input::PointerWentDownAnywhere();          // a short tap counts
    PassKeys(io);
    ImGui::NewFrame();
    state->isFrameOpen = true;
});

// What lies under the window doesn't feel a finger on it.
static TouchLayer windowLayer(-100, [](Vector2 position, bool) -> std::vector<Object*> {
    if (!state->isOpen || !ImGui::GetCurrentContext()) return {};
    // ImGui has draw data only from Render until the next NewFrame. In between this is null, and
    // the loop ends at once.
    const ImDrawData* drawn = ImGui::GetDrawData();
    const float y = Display::Size().y - position.y;
    for (int i = 0; drawn && i < drawn->CmdListsCount; i++)
        for (const ImDrawCmd& part : drawn->CmdLists[i]->CmdBuffer) {
            // The clip area decides, not the painted shapes, so a touch on an empty spot of the
            // window is caught as well.
            const ImVec4& area = part.ClipRect;
            if (position.x < area.x || position.x > area.z || y < area.y || y > area.w) continue;
            // Made at the first hit. One object stands for the whole window, whichever widget was
            // touched.
            if (!state->catcher) {
                state->catcher = Object::Create("DebugWindow");
                state->catcher->KeepAcrossScenes();
            }
            return {state->catcher};
        }
    return {};
});

// Takes display pixels with y downwards: x = 0 becomes -1 and y = 0 becomes 1, the upper edge. The
// result carries colour multiplied by alpha. With isMultiplied at 0 the texel is multiplied here,
// at 1 it is taken as it comes.
static Shader& WindowShader() {
    static Shader& shader = *new Shader(R"(
in vec2 position; in vec2 place; in vec4 color; uniform vec2 display; out vec2 at; out vec4 tint;
void main() { at = place; tint = color; gl_Position = vec4(position.x / display.x * 2. - 1., 1. - position.y / display.y * 2., 0., 1.); })",
        R"(
in vec2 at; in vec4 tint; uniform sampler2D picture; uniform float isMultiplied; out vec4 color;
void main() { vec4 texel = texture(picture, at); texel.rgb *= mix(texel.a, 1., isMultiplied); color = texel * vec4(tint.rgb * tint.a, tint.a); })");
    return shader;
}

static FrameStep endWindow(FramePhase::Layout, 100, "debug window", [] {
    if (!state->isFrameOpen) return;
    // Render also ends the frame, so no EndFrame follows. From here on Begin returns false until
    // the next frame is opened.
    ImGui::Render();
    state->isFrameOpen = false;
});

static PictureLayer windowPicture(900, "debug window", [] {
    const ImDrawData* drawn = state->isOpen && ImGui::GetCurrentContext() ? ImGui::GetDrawData() : nullptr;
    if (!drawn) return;
    static const VertexLayout layout({{"position", 2}, {"place", 2}, {"color", 4, VertexField::Byte}});
    // Two floats of position, two of place and four bytes of colour make 8 + 8 + 4 = 20 bytes. The
    // layout has to match ImGui's struct exactly.
    static_assert(sizeof(ImDrawVert) == 20);
    Shader& shader = WindowShader();
    shader.Set("display", Display::Size());
    std::vector<ImDrawVert> corners;
    for (int i = 0; i < drawn->CmdListsCount; i++) {
        const ImDrawList& list = *drawn->CmdLists[i];
        for (const ImDrawCmd& part : list.CmdBuffer) {
            corners.clear();
            // Six elements give k = 0 and 3, thus two quads with eight corners. Indices 5, 6, 7
            // turn into 5, 6, 7, 7.
            for (unsigned k = 0; k + 2 < part.ElemCount; k += 3) {  // a triangle is a quad with two equal corners
                for (const unsigned corner : {0u, 1u, 2u, 2u})
                    corners.push_back(
                        list.VtxBuffer[int(part.VtxOffset + list.IdxBuffer[int(part.IdxOffset + k + corner)])]);
            }
            // Texture IDs have to be pointers to Texture: that of Letters, or the one MenuRow
            // passes for an icon.
            const auto* texture = static_cast<const Texture*>(part.GetTexID());
            shader.Set("picture", *texture);
            shader.Set("isMultiplied", texture == &Letters() ? 0.0f : 1.0f);
            const ImVec4& area = part.ClipRect;
            DrawState how;
            how.clips = true;
            how.clip = {int(area.x), int(area.y), int(area.z - area.x), int(area.w - area.y)};
            if (!corners.empty() && how.clip.width > 0 && how.clip.height > 0)
                Gpu::Get().DrawQuads(shader, layout, corners.data(), int(corners.size() / 4), how);
        }
    }
});

// ---- what is said

static std::string Own(std::string_view label) { return std::string(label) + "##" + std::to_string(widgets++); }

bool DebugWindow::IsOpen() { return state->isOpen; }
// Leaves a frame under way alone: when closed in the middle of it, endWindow still renders it, but
// windowPicture no longer draws it.
void DebugWindow::SetOpen(bool open) { state->isOpen = open; }

// On true the caller has to call End. On false there is nothing to close, as a window that ImGui
// reports as not visible is ended here.
bool DebugWindow::Begin(std::string_view title) {
    if (!state->isFrameOpen) return false;
    widgets = 0;
    const Display::Insets unsafe = Display::Unsafe();
    // The window spans the width between the insets and 85 % of the height, which leaves a strip
    // below it free.
    const Vector2 display = Display::Size();
    ImGui::SetNextWindowPos({unsafe.left, unsafe.top});
    ImGui::SetNextWindowSize(
        {display.x - unsafe.left - unsafe.right, (display.y - unsafe.top - unsafe.bottom) * 0.85f});
    if (ImGui::Begin(std::string(title).c_str(), nullptr, ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove))
        return true;
    ImGui::End();
    return false;
}
void DebugWindow::End() { ImGui::End(); }

// A finger that scrolls presses nothing.
static bool WasDragged() {
    // Both sides are squares: with letters of 26 pixels, a finger that was ever more than 26
    // pixels from where it went down has dragged. Coming back doesn't undo that.
    return ImGui::GetIO().MouseDragMaxDistanceSqr[0] > ImGui::GetFontSize() * ImGui::GetFontSize();
}

void DebugWindow::BeginList(std::string_view name) { ImGui::BeginChild(std::string(name).c_str()); }
void DebugWindow::EndList() {
    const ImGuiIO& io = ImGui::GetIO();
    // A press to the right of the content began on the scroll bar, which moves the list itself.
    // The content's edge is relative to the window, so the window's position is added.
    const bool isOnBar = io.MouseClickedPos[0].x > ImGui::GetWindowPos().x + ImGui::GetContentRegionMax().x;
    // The content follows the finger: 10 pixels down take 10 off the scroll position. This has to
    // come before EndChild, while the list is still the current window.
    if (io.MouseDown[0] && WasDragged() && !isOnBar) ImGui::SetScrollY(ImGui::GetScrollY() - io.MouseDelta.y);
    ImGui::EndChild();
}

namespace {
// A text with colour tags, broken into lines of a given width.
class WrappedText {
public:
    // The words are views into the text, so it has to outlive this object. Each turn takes a tag,
    // a line break or a word off the front.
    WrappedText(std::string_view text, float width) : width(width) {
        constexpr std::string_view open = "<color=", close = "</color>";
        // Works as a stack, with the normal text colour at the bottom. A closing tag too many
        // leaves that one in place.
        std::vector<ImU32> colors{ImGui::GetColorU32(ImGuiCol_Text)};
        while (!text.empty()) {
            // Without a '>' find returns npos, and adding 1 makes it 0, so an unfinished colour
            // tag is shown as plain text. Words are searched from their second byte on, so a space
            // goes with the word after it: "go now" gives "go" and " now".
            size_t length = text.find('>') + 1;
            if (text.starts_with(open) && length > 0)
                colors.push_back(ColorOf(text.substr(open.size(), length - open.size() - 1), colors[0]));
            else if (text.starts_with(close)) colors.resize(std::max<size_t>(colors.size() - 1, 1));
            else if (text[0] == '\n') length = NewLine();
            else length = AddWord(text.substr(0, text.find_first_of(" \n<", 1)), colors.back());
            text.remove_prefix(length);
        }
    }
    // pen.y is the top of the last line, hence one more letter height: two lines at size 20 take
    // 23 + 20 = 43.
    float Height() const { return pen.y + ImGui::GetFontSize(); }
    void Draw(ImVec2 corner) const {
        for (const Word& word : words)
            ImGui::GetWindowDrawList()->AddText(
                {corner.x + word.place.x, corner.y + word.place.y}, word.color, word.text.begin(), word.text.end());
    }

private:
    struct Word {
        std::string_view text;
        ImVec2 place;
        ImU32 color;
    };

    // A known name is first swapped for its digits, then both kinds are read alike: "red" becomes
    // #FF6B6B, thus 255, 107, 107. Anything that doesn't yield three numbers gets the fallback.
    static ImU32 ColorOf(std::string_view name, ImU32 fallback) {
        static constexpr std::pair<std::string_view, std::string_view> named[] = {{"red", "#FF6B6B"},
            {"green", "#5EE06A"}, {"blue", "#6C9BFF"}, {"yellow", "#FFE14D"}, {"orange", "#FFA53D"},
            {"cyan", "#4DE8F0"}, {"magenta", "#FF6BF0"}, {"grey", "#A0A6B4"}};
        for (const auto& [word, digits] : named)
            if (name == word) name = digits;
        unsigned red = 0, green = 0, blue = 0;
        return std::sscanf(std::string(name).c_str(), "#%2x%2x%2x", &red, &green, &blue) == 3
                   ? IM_COL32(red, green, blue, 255)
                   : fallback;
    }

    size_t NewLine() {
        pen = {0, pen.y + ImGui::GetFontSize() * 1.15f};
        return 1;
    }

    // How many of its bytes were taken: a word longer than a line is cut.
    size_t AddWord(std::string_view word, ImU32 color) {
        // Set by CalcTextSizeA to where the width ran out. The limit is at least two letter
        // heights, so that a very narrow column still takes something.
        const char* end = nullptr;
        const float length = ImGui::GetFont()
                                 ->CalcTextSizeA(ImGui::GetFontSize(), std::max(width, 2 * ImGui::GetFontSize()), 0,
                                     word.begin(), word.end(), &end)
                                 .x;
        // Doesn't fit behind what is already there. A leading space is dropped by returning 1;
        // otherwise 0 is returned and the same word comes again. As pen.x is then 0, it can't end
        // up here twice in a row.
        if (pen.x > 0 && pen.x + length > width) {
            NewLine();
            return word.starts_with(' ');
        }
        words.push_back({{word.begin(), end}, pen, color});
        pen.x += length;
        // At least one byte, or the loop in the constructor would never end.
        return std::max<size_t>(words.back().text.size(), 1);
    }

    const float width;
    ImVec2 pen{0, 0};
    std::vector<Word> words;
};
}

static bool WrappedButton(std::string_view label, float width, float indent = 0, float spare = 0) {
    // Read before the button moves the cursor on. The button itself has no visible label, and the
    // wrapped, coloured text is drawn over it.
    const ImVec2 corner = ImGui::GetCursorScreenPos(), padding = ImGui::GetStyle().FramePadding;
    const WrappedText text(label, width - indent - 2 * padding.x);
    const bool isPressed = ImGui::Button(Own("").c_str(), {width, text.Height() + 2 * (padding.y + spare)});
    text.Draw({corner.x + padding.x + indent, corner.y + padding.y + spare});
    return isPressed && !WasDragged();
}

void DebugWindow::Text(std::string_view text) {
    const ImVec2 corner = ImGui::GetCursorScreenPos();
    const float width = ImGui::GetContentRegionAvail().x, padding = ImGui::GetStyle().FramePadding.y;
    const WrappedText wrapped(text, width);
    // Reserves the room, as text drawn straight into the draw list doesn't move the cursor.
    ImGui::Dummy({width, wrapped.Height() + padding});
    wrapped.Draw({corner.x, corner.y + padding});
}
bool DebugWindow::Row(std::string_view label) { return WrappedButton(label, ImGui::GetContentRegionAvail().x); }
bool DebugWindow::MenuRow(std::string_view label, const Sprite* icon, Color tint) {
    // At a font size of 20 the icon is 36 wide, the label starts 46.8 further in and 6 pixels are
    // spare above and below.
    const float side = 1.8f * ImGui::GetFontSize();
    const bool isPressed = WrappedButton(label, ImGui::GetContentRegionAvail().x, 1.3f * side, side / 6);
    // The last item is still the button, since drawing its text adds none. The icon is centred on
    // its height.
    const ImVec2 corner(ImGui::GetItemRectMin().x + ImGui::GetStyle().FramePadding.x,
        ImGui::GetItemRectMin().y + (ImGui::GetItemRectSize().y - side) / 2);
    if (icon)
        ImGui::GetWindowDrawList()->AddImage(const_cast<Texture*>(&icon->Whole()), corner,
            {corner.x + side, corner.y + side}, {0, 0}, {1, 1}, ImColor(tint.r, tint.g, tint.b, tint.a));
    return isPressed;
}
bool DebugWindow::Entry(std::string_view label, std::string_view placeholder, std::string& value) {
    // Room for 1023 bytes and the closing zero, which comes from the initializer, as copy writes
    // none.
    char typed[1024] = {};
    value.copy(typed, sizeof typed - 1);
    const std::string hint(placeholder);
    const float width = ImGui::GetContentRegionAvail().x,
                hintWidth = ImGui::CalcTextSize(hint.c_str()).x + 2 * ImGui::GetStyle().FramePadding.x;
    // As wide as the hint, within limits that leave room for the row beside it: of 1000 pixels, a
    // hint of 300 gets 560.
    ImGui::SetNextItemWidth(std::clamp(hintWidth, 0.56f * width, 0.7f * width));
    if (ImGui::InputTextWithHint(Own("").c_str(), hint.c_str(), typed, sizeof typed)) value = typed;
    // Has to be asked before the next widget, as it refers to the last one. Tapping elsewhere also
    // ends the entry, so only the key shows that it was confirmed.
    const bool isConfirmed = ImGui::IsItemDeactivated() && Input::IsKeyDown(KeyCode::Return);
    ImGui::SameLine();
    // Row comes first, because the other way round it wouldn't be drawn in a frame where the entry
    // was confirmed.
    return Row(label) || isConfirmed;
}
bool DebugWindow::Button(std::string_view label) { return ImGui::Button(Own(label).c_str()); }
bool DebugWindow::Toggle(std::string_view label, bool& value) {
    return ImGui::Checkbox(Own(label).c_str(), &value) && !WasDragged();
}
void DebugWindow::SameLine() { ImGui::SameLine(); }
void DebugWindow::Separator() { ImGui::Separator(); }

#else  // players have no such window
bool DebugWindow::IsOpen() { return false; }
void DebugWindow::SetOpen(bool) {}
// Returning false makes callers skip the contents, so they need no DEVELOPMENT check of their own.
bool DebugWindow::Begin(std::string_view) { return false; }
void DebugWindow::End() {}
void DebugWindow::BeginList(std::string_view) {}
void DebugWindow::EndList() {}
void DebugWindow::Text(std::string_view) {}
bool DebugWindow::Row(std::string_view) { return false; }
bool DebugWindow::MenuRow(std::string_view, const Sprite*, Color) { return false; }
bool DebugWindow::Entry(std::string_view, std::string_view, std::string&) { return false; }
bool DebugWindow::Button(std::string_view) { return false; }
bool DebugWindow::Toggle(std::string_view, bool&) { return false; }
void DebugWindow::SameLine() {}
void DebugWindow::Separator() {}
#endif
