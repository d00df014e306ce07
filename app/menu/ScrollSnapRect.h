#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

class BackKey;

// Leads between the menu's pages: shop, home, settings. A swipe or a tab moves there, and the view comes to rest on
// one. On the scroll view that holds them.
class ScrollSnapRect : public Component {
public:
    static PerRun<Ref<ScrollSnapRect>> instance;

    void LerpToPage(int page);  // beyond the ends: the last one
    void NextScreen() { LerpToPage(_currentPage + 1); }
    void PreviousScreen() { LerpToPage(_currentPage - 1); }
    void ShowShop() { LerpToPage(0); }
    void ShowHome() { LerpToPage(1); }
    void ShowSettings() { LerpToPage(2); }
    int CurrentPage() const { return _currentPage; }
    bool IsAtHome() const { return _currentPage == 1; }
    void DisableUIForPhysics(bool isFrozen = true);  // while the Play animation runs

    // Set in the scene file.
    std::vector<Ref<RectTransform>> pages;
    std::vector<Ref<Object>> pageSelectList;  // a tab for each; "Current" or "Rest" in it is shown
    Ref<Object> topBar, shopBar;  // the latter, which belongs to the shop's page, takes the place of the former there
    std::vector<Ref<BackKey>> waysHome;  // of the tabs: at home the phone's way back presses nothing
    int startingPage = 1;
    bool useInternalBottomNavAnimation = true;  // the second look moves its tabs by itself
    float snapSpeed = 0.5f;  // seconds to another page
    float fastSwipeThresholdTime = 0.3f;  // a swipe as quick as this …
    float fastSwipeThresholdDistance = 100;  // … and as long turns the page, however little it moved it

protected:
    friend struct TypeTableOf<ScrollSnapRect>;
    void OnWake() override;
    void OnStart() override;
    void OnFrame() override;

private:
    void BeginDrag();
    void EndDrag();
    float DistanceOf(const RectTransform* page) const;  // from the view's middle, in pixels of the display
    int NearestPage() const;
    float Offset() const;
    void KeepPageInView();
    void ShowBars();
    void ShowTabs();

    int _currentPage = 1;  // shown or moved to
    int _axis = 0;  // along which the pages lie: 0 side by side, 1 below one another
    float _length = 0;  // of the view, along that
    double _timeStamp = 0;  // unscaled, of the drag's begin
    float _startPosition = 0;
};
