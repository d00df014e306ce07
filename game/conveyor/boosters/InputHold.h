#pragma once

// Keeps taps off the board and the interface for as long as it lives. A booster's show has one among its local
// variables, so the input comes back whatever ends the show.
class InputHold {
public:
    InputHold();
    ~InputHold();
    InputHold(const InputHold&) = delete;

    static bool IsHeld();
};
