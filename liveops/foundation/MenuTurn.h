#pragma once
#include "engine/scene/Time.h"
#include "liveops/foundation/MainMenuPopupCollision.h"

// A feature's turn on the menu comes when it need not wait any more, and at the latest after MostSecondsOfWait:
//     co_await Until(MenuTurn(&MustWait));
struct MenuTurn {
    explicit MenuTurn(bool (*mustWait)()) : mustWait(mustWait) {}
    bool operator()() const { return !mustWait() || Time::UnscaledNow() >= latest; }

    bool (*mustWait)();
    double latest = Time::UnscaledNow() + MainMenuPopupCollision::MostSecondsOfWait;
};
