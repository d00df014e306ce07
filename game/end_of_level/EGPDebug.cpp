/*
 * Records what the popup chain does and shows it to testers while the game runs. Messages go into
 * a bounded list and to the log, purchase steps to the log alone under a common tag, and a debug
 * window draws the list below a snapshot of the current state. The controller switches trace and
 * purchase log together when it is enabled. The window only reads that shared trace and builds its
 * snapshot anew each time it draws the panel.
 */
#include "game/end_of_level/EGPDebug.h"
#include "app/services/purchases/IAPManager.h"
#include "app/services/shop_ui/ProductItemUI.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "engine/ui/DebugWindow.h"
#include "game/end_of_level/EGPController.h"
#include "game/end_of_level/EndPanel.h"
#include "game/flow/UIManager.h"
#include "game/flow/lives/LifePanelInGame.h"

TYPE_TABLE(
    EGPRuntimeDebugger, Component, FIELD(enableRuntimeTools), FIELD(startWithPanelVisible), FIELD(showCornerToggle));

PerRun<bool> EGPDebugTrace::Enabled, EgpLastChanceIapLog::MasterEnabled, EgpLastChanceIapLog::Verbose;
static PerRun<std::vector<std::string>> traceLines;

void EGPDebugTrace::Log(const std::string& area, const std::string& message) {
    // Callers have already built their text when this is reached, so a trace that is off still
    // costs the formatting.
    if (!*Enabled) return;
    // Room is made before the new line goes in: at MaxLines the oldest is dropped, and the list is
    // back at MaxLines after the push.
    if (Count() >= MaxLines) traceLines->erase(traceLines->begin());
    traceLines->push_back(Format("[{0:F2}s] [{1}] {2}", Time::RealSinceStart(), area, message));
    LogInfo("[EGP-DBG] {0}", traceLines->back());
}
const std::vector<std::string>& EGPDebugTrace::GetLines() { return *traceLines; }
void EGPDebugTrace::Clear() { traceLines->clear(); }

void EgpLastChanceIapLog::Milestone(const std::string& message) {
    if (*MasterEnabled) LogInfo("{0}{1}", Tag, message);
}
void EgpLastChanceIapLog::Step(const std::string& message) {
    // Needs both switches, since Milestone tests MasterEnabled again; Verbose alone prints
    // nothing.
    if (*Verbose) Milestone(message);
}
void EgpLastChanceIapLog::Warning(const std::string& message) {
    if (*MasterEnabled) LogWarning("{0}{1}", Tag, message);
}
void EgpLastChanceIapLog::Error(const std::string& message) {
    if (*MasterEnabled) LogError("{0}{1}", Tag, message);
}
void EgpLastChanceIapLog::SetSessionEnabledForEgpController(bool on) { *MasterEnabled = *Verbose = on; }

// ---- the panel

void EGPRuntimeDebugger::OnWake() {
    if (!enableRuntimeTools) return SetEnabled(false);
    if (startWithPanelVisible) ShowPanel(true);
    EGPDebugTrace::Log("UI", "EGPRuntimeDebugger aktif. Sol üst EGP DBG / F7 — panel");
}

void EGPRuntimeDebugger::OnFrame() {
    if (Input::KeyWentDown(toggleKey)) {
        // Written before the toggle, so the word is chosen from the old state: a panel still
        // visible here is reported as closed.
        EGPDebugTrace::Log("UI", Format("Panel {0} (F7)", _panelVisible ? "kapandı" : "açıldı"));
        ShowPanel(!_panelVisible);
    }
    // With neither the corner button nor the panel wanted, no window is begun at all. End belongs
    // only to a Begin that returned true.
    if ((!showCornerToggle && !_panelVisible) || !DebugWindow::Begin("EGP Runtime Debugger")) return;
    // May flip the flag that the next line tests, so the panel appears or goes within the same
    // frame.
    if (showCornerToggle && DebugWindow::Button("EGP\nDBG")) ShowPanel(!_panelVisible);
    if (_panelVisible) DrawPanel();
    DebugWindow::End();
}

// The window goes with it: left open, it would cover the game.
void EGPRuntimeDebugger::ShowPanel(bool isVisible) {
    _panelVisible = isVisible;
    DebugWindow::SetOpen(isVisible);
}

void EGPRuntimeDebugger::DrawPanel() {
    DebugWindow::Text(BuildSnapshotText());
    if (DebugWindow::Button("Trace temizle")) {
        EGPDebugTrace::Clear();
        // Logged after the clearing, so that the emptied trace starts with a note of why it is
        // short.
        EGPDebugTrace::Log("UI", "Trace manuel temizlendi");
    }
    DebugWindow::SameLine();
    if (DebugWindow::Button("Paneli kapat")) ShowPanel(false);
    DebugWindow::Text("— Son loglar (EGPDebugTrace) —");
    DebugWindow::BeginList("Trace");
    for (const std::string& line : EGPDebugTrace::GetLines()) DebugWindow::Text(line);
    DebugWindow::EndList();
}

std::string EGPRuntimeDebugger::BuildSnapshotText() {
    EGPController* chain = EGPController::Instance;
    IAPManager* store = IAPManager::Instance;
    // Asking through the controller also fills its reference when that was empty, so drawing the
    // panel can change what later state lines report.
    const LifePanelInGame* lives = chain ? chain->ResolveLifePanelInGame() : FindFirst<LifePanelInGame>(true);
    // Taken from UIManager and not from the controller, whose own reference shows in its state
    // line. The two can thus be compared when one of them is not set.
    const EndPanel* end = UIManager::instance ? UIManager::instance->endPanel.Get() : nullptr;
    // Each part has a text for a missing object, so the snapshot also works in a scene without the
    // chain, the store or the panels.
    return Format("=== Anlık durum ===\n{0}\n{1}\n{2}\n{3}\nScene: {4}",
        chain ? chain->GetDebugStateLine() : "EGPController: YOK (sahneye ekle veya EGP_Canvas)",
        !store                   ? "IAPManager: yok"
        : store->IsInitialized() ? "IAPManager: Initialized"
                                 : "IAPManager: HAYIR (mağaza çağrısı yok/bekle)",
        lives ? lives->GetDebugStateLine() : "LifePanelInGame: yok (gamePanel altı)",
        end ? "EndPanel: " + end->object->name +
                  "  failOffer=" + (end->failOffer ? "var id=" + end->failOffer->productID : "YOK")
            : "UIManager.endPanel: yok",
        Scenes::ActiveName());
}
