#pragma once
#include "engine/ui/Graphic.h"
#include "engine/ui/Styles.h"

// A crisp rounded shape: button face, card, tile, well, pill, disc, dimmed background. Its style says how it looks;
// what a file or code sets in "look" wins.
class Plate : public Graphic {
public:
    Plate() { takesTouches = true; }

    std::string style = "plain";  // such as "card" or "button.go": content/settings/UI/Styles.json
    PlateLook look;
    void SetStyle(std::string_view name);  // replaces the whole look

    float press = 0;  // 0 … 1: how far its face is pushed down; all that stands on it goes along
    float arcWidth = 0;  // above 0: only a ring of that width, between two places on the way round,
    float arcFrom = 0, arcTo = 1;  // from the top, clockwise

protected:
    bool HidesAll() const override;
    void OnWake() override;
    void Draw(Pen& pen) override;

private:
    friend struct InterfaceDrawing;
    float PressDepth() const;
};
