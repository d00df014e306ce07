#pragma once
#include "engine/ui/Graphic.h"
#include "engine/ui/Styles.h"

// A crisp rounded shape: button face, card, tile, well, pill, disc, dimmed background. Its style says how it looks; what
// a file or code sets in "look" wins.
class Plate : public Graphic {
public:
    Plate() { takesTouches = true; }

    std::string style;                          // such as "card" or "button.go": content/settings/UI/Styles.json
    PlateLook look;
    void SetStyle(std::string_view name);       // replaces the whole look

    float press = 0;                            // 0 … 1: how far its face is pushed down; children go with it
    float arcStart = 0, arcEnd = 1;             // part of the way round that is there, from the top, clockwise

protected:
    void OnWake() override;
    void Draw(Pen& pen) override;

private:
    friend struct InterfaceDrawing;
    float PressDepth() const;
};
