#include "engine/ui/DebugWindow.h"

#ifdef DEVELOPMENT
#include "engine/base/PerRun.h"
#include "engine/input/Input.h"
#include "engine/platform/Display.h"
#include "engine/render/Gpu.h"
#include "engine/render/Picture.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Object.h"
#include "engine/scene/Time.h"
#include "engine/ui/Sprite.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <imgui/imgui.h>

namespace {
struct WindowState {
    bool isOpen = false;
    bool isFrameOpen = false;                   // widgets can be said now
    Ref<Object> catcher;                        // takes the touches that belong to the window
    ~WindowState() {
        if (isFrameOpen) ImGui::EndFrame();
    }
};
}
static constinit PerRun<WindowState> state;
static int widgets = 0;                         // said in this window so far: tells equal labels apart

static Texture& Letters() {
    static Texture& letters = *new Texture;
    return letters;
}

static void Prepare() {
    static float builtFor = 0;
    if (!ImGui::GetCurrentContext()) {
        ImGui::CreateContext();
        ImGui::GetIO().IniFilename = nullptr;
        ImGui::StyleColorsDark();
    }
    const float scale = std::max(1.0f, std::round(Display::Size().y / 640));        // letters for fingers
    if (scale == builtFor) return;
    ImGuiIO& io = ImGui::GetIO();
    io.Fonts->Clear();
    ImFontConfig font;
    font.SizePixels = 13 * scale;
    io.Fonts->AddFontDefault(&font);
    unsigned char* rgba = nullptr;
    int width = 0, height = 0;
    io.Fonts->GetTexDataAsRGBA32(&rgba, &width, &height);
    Letters() = Texture(Pixels{width, height, std::vector<uint8_t>(rgba, rgba + size_t(width) * height * 4)});
    io.Fonts->SetTexID(&Letters());
    ImGuiStyle& style = ImGui::GetStyle();
    style = ImGuiStyle();
    ImGui::StyleColorsDark(&style);
    style.ScaleAllSizes(scale);
    builtFor = scale;
}

static void PassKeys(ImGuiIO& io) {
    io.KeyMap[ImGuiKey_Backspace] = int(KeyCode::Delete);
    io.KeyMap[ImGuiKey_Enter] = int(KeyCode::Return);
    io.KeyMap[ImGuiKey_LeftArrow] = int(KeyCode::Left);
    io.KeyMap[ImGuiKey_RightArrow] = int(KeyCode::Right);
    io.KeyMap[ImGuiKey_Tab] = int(KeyCode::Tab);
    for (int key = 0; key < int(KeyCode::Count); key++) io.KeysDown[key] = Input::IsKeyDown(KeyCode(key));
    const bool isLarge = Input::IsKeyDown(KeyCode::Shift);
    for (int i = 0; i < 26; i++)
        if (Input::KeyWentDown(KeyCode(int(KeyCode::A) + i))) io.AddInputCharacter(unsigned((isLarge ? 'A' : 'a') + i));
    for (int i = 0; i < 10; i++)
        if (Input::KeyWentDown(KeyCode(int(KeyCode::Digit0) + i))) io.AddInputCharacter(unsigned('0' + i));
    if (Input::KeyWentDown(KeyCode::Space)) io.AddInputCharacter(' ');
}

static FrameStep beginWindow(FramePhase::Input, 10, "debug window", [] {
    if (!state->isOpen) return;
    if (state->isFrameOpen) ImGui::EndFrame();
    Prepare();
    ImGuiIO& io = ImGui::GetIO();
    const Vector2 display = Display::Size(), pointer = Input::PointerPosition();
    io.DisplaySize = {display.x, display.y};
    io.DeltaTime = std::max(Time::UnscaledDelta(), 1e-4f);
    io.MousePos = {pointer.x, display.y - pointer.y};
    io.MouseDown[0] = Input::IsPointerDown() || Input::PointerWentDown();          // a short tap counts
    PassKeys(io);
    ImGui::NewFrame();
    state->isFrameOpen = true;
});

// What lies under the window doesn't feel a finger on it.
static TouchLayer windowLayer(-100, [](Vector2 position, bool) -> std::vector<Object*> {
    if (!state->isOpen || !ImGui::GetCurrentContext()) return {};
    const ImDrawData* drawn = ImGui::GetDrawData();
    const float y = Display::Size().y - position.y;
    for (int i = 0; drawn && i < drawn->CmdListsCount; i++)
        for (const ImDrawCmd& part : drawn->CmdLists[i]->CmdBuffer) {
            const ImVec4& area = part.ClipRect;
            if (position.x < area.x || position.x > area.z || y < area.y || y > area.w) continue;
            if (!state->catcher) {
                state->catcher = Object::Create("DebugWindow");
                state->catcher->KeepAcrossScenes();
            }
            return {state->catcher};
        }
    return {};
});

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
    ImGui::Render();
    state->isFrameOpen = false;
});

static PictureLayer windowPicture(900, "debug window", [] {
    const ImDrawData* drawn = state->isOpen && ImGui::GetCurrentContext() ? ImGui::GetDrawData() : nullptr;
    if (!drawn) return;
    static const VertexLayout layout({{"position", 2}, {"place", 2}, {"color", 4, VertexField::Byte}});
    static_assert(sizeof(ImDrawVert) == 20);
    Shader& shader = WindowShader();
    shader.Set("display", Display::Size());
    std::vector<ImDrawVert> corners;
    for (int i = 0; i < drawn->CmdListsCount; i++) {
        const ImDrawList& list = *drawn->CmdLists[i];
        for (const ImDrawCmd& part : list.CmdBuffer) {
            corners.clear();
            for (unsigned k = 0; k + 2 < part.ElemCount; k += 3) {  // a triangle is a quad with two equal corners
                for (const unsigned corner : {0u, 1u, 2u, 2u})
                    corners.push_back(
                        list.VtxBuffer[int(part.VtxOffset + list.IdxBuffer[int(part.IdxOffset + k + corner)])]);
            }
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
void DebugWindow::SetOpen(bool open) { state->isOpen = open; }

bool DebugWindow::Begin(std::string_view title) {
    if (!state->isFrameOpen) return false;
    widgets = 0;
    const Display::Insets unsafe = Display::Unsafe();
    const Vector2 display = Display::Size();
    ImGui::SetNextWindowPos({unsafe.left, unsafe.top}, ImGuiCond_Appearing);
    ImGui::SetNextWindowSize({display.x - unsafe.left - unsafe.right, (display.y - unsafe.top - unsafe.bottom) * 0.75f},
        ImGuiCond_Appearing);
    if (ImGui::Begin(std::string(title).c_str())) return true;
    ImGui::End();
    return false;
}
void DebugWindow::End() { ImGui::End(); }

void DebugWindow::Text(std::string_view text) {
    ImGui::PushTextWrapPos(0);
    ImGui::TextUnformatted(text.data(), text.data() + text.size());
    ImGui::PopTextWrapPos();
}
void DebugWindow::Pair(std::string_view label, std::string_view value) {
    ImGui::TextDisabled("%.*s", int(label.size()), label.data());
    ImGui::SameLine();
    Text(value);
}
bool DebugWindow::Button(std::string_view label) { return ImGui::Button(Own(label).c_str()); }
bool DebugWindow::Toggle(std::string_view label, bool& value) { return ImGui::Checkbox(Own(label).c_str(), &value); }
bool DebugWindow::Number(std::string_view label, int& value) { return ImGui::InputInt(Own(label).c_str(), &value); }
bool DebugWindow::Slider(std::string_view label, float& value, float least, float most) {
    return ImGui::SliderFloat(Own(label).c_str(), &value, least, most);
}

bool DebugWindow::Field(std::string_view label, std::string& value) {
    char typed[1024] = {};
    value.copy(typed, sizeof typed - 1);
    if (!ImGui::InputText(Own(label).c_str(), typed, sizeof typed)) return false;
    value = typed;
    return true;
}

bool DebugWindow::Choice(std::string_view label, int& index, const std::vector<std::string>& options) {
    const bool isKnown = index >= 0 && index < int(options.size());
    if (!ImGui::BeginCombo(Own(label).c_str(), isKnown ? options[size_t(index)].c_str() : "")) return false;
    const int before = index;
    for (int i = 0; i < int(options.size()); i++)
        if (ImGui::Selectable(options[size_t(i)].c_str(), i == index)) index = i;
    ImGui::EndCombo();
    return index != before;
}

bool DebugWindow::BeginFold(std::string_view title, bool opened) {
    return ImGui::TreeNodeEx(Own(title).c_str(), opened ? ImGuiTreeNodeFlags_DefaultOpen : ImGuiTreeNodeFlags_None);
}
void DebugWindow::EndFold() { ImGui::TreePop(); }
void DebugWindow::SameLine() { ImGui::SameLine(); }
void DebugWindow::Separator() { ImGui::Separator(); }
void DebugWindow::Picture(const Sprite* sprite, Vector2 size) {
    if (sprite) ImGui::Image(const_cast<Texture*>(&sprite->Whole()), {size.x, size.y});
}

#else  // players have no such window
bool DebugWindow::IsOpen() { return false; }
void DebugWindow::SetOpen(bool) {}
bool DebugWindow::Begin(std::string_view) { return false; }
void DebugWindow::End() {}
void DebugWindow::Text(std::string_view) {}
void DebugWindow::Pair(std::string_view, std::string_view) {}
bool DebugWindow::Button(std::string_view) { return false; }
bool DebugWindow::Toggle(std::string_view, bool&) { return false; }
bool DebugWindow::Number(std::string_view, int&) { return false; }
bool DebugWindow::Slider(std::string_view, float&, float, float) { return false; }
bool DebugWindow::Field(std::string_view, std::string&) { return false; }
bool DebugWindow::Choice(std::string_view, int&, const std::vector<std::string>&) { return false; }
bool DebugWindow::BeginFold(std::string_view, bool) { return false; }
void DebugWindow::EndFold() {}
void DebugWindow::SameLine() {}
void DebugWindow::Separator() {}
void DebugWindow::Picture(const Sprite*, Vector2) {}
#endif
