#pragma once
#include "engine/scene/Component.h"

class Label;
class ProgressBar;

// What a player sees of a stand-in ad: it runs for a few seconds, and stays until it is closed. Made from the
// template "StandIns/Ad" for one ad.
class StandInAdScreen : public Component {
public:
    static StandInAdScreen* Show(bool isRewarded);
    bool IsClosed() const { return isClosed; }
    bool WasWatched() const { return elapsed >= seconds; }
    void Close() { isClosed = true; }

    // Set in the template.
    float seconds = 5;
    Ref<ProgressBar> progress;
    Ref<Label> countdown;
    Ref<Object> mascot, prize;

protected:
    void OnFrame() override;

private:
    float elapsed = 0;
    bool isClosed = false;
};
