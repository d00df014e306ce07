#pragma once
#include "engine/base/PerRun.h"
#include "engine/input/Input.h"
#include "engine/scene/Component.h"

// The latest steps of the popups after a loss, for a look on a device. Silent until the controller switches it on.
class EGPDebugTrace {
public:
    static constexpr int MaxLines = 60;
    static PerRun<bool> Enabled;

    static void Log(const std::string& area, const std::string& message);
    static const std::vector<std::string>& GetLines();  // oldest first
    static int Count() { return int(GetLines().size()); }
    static void Clear();
};

// The steps of a last-chance purchase, under one tag.
class EgpLastChanceIapLog {
public:
    static constexpr const char* Tag = "[EGP-LastChance-IAP] ";
    static PerRun<bool> MasterEnabled, Verbose;  // all lines; steps too

    static void Milestone(const std::string& message);
    static void Step(const std::string& message);
    static void Warning(const std::string& message);
    static void Error(const std::string& message);
    static void SetRuntimeVerbose(bool on) { Verbose = on; }
    static void SetSessionEnabledForEgpController(bool on);
};

// Shows the controller's state and the trace in the developers' window, where the scene file switches it on.
class EGPRuntimeDebugger : public Component {
public:
    static std::string BuildSnapshotText();

    bool enableRuntimeTools = false, startWithPanelVisible = false, showCornerToggle = true;
    KeyCode toggleKey = KeyCode::F7;

protected:
    void OnWake() override;
    void OnFrame() override;

private:
    void ShowPanel(bool isVisible);
    void DrawPanel();

    bool _panelVisible = false;
};
