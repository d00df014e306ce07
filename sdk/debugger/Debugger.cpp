/*
 * Keeps the debugger's state for a run: the pages, which of them is shown, and a stack of popups.
 * Pages register themselves in a linked list while the program loads; the first Open turns that
 * list into sorted Page objects, and each page's widgets are built only when it is first shown or
 * previewed. Scripts come in through Press, Type and TextOf, which open the debugger and the right
 * page as needed and then act on the widget they find.
 */
#include "sdk/debugger/Debugger.h"

#include "engine/base/PerRun.h"
#include "sdk/DravikLog.h"
#include <algorithm>
#include <deque>

// Constant initialisation is essential: pages in other source files add themselves during static
// initialisation, in no fixed order, and a later run-time initialiser would wipe out those already
// in the list.
constinit DebuggerPageBase* DebuggerPageBase::first = nullptr;
constinit bool DebuggerHost::exists = false;

namespace {
// Held by unique_ptr, so its address survives sorting. That matters because shown, and callbacks
// that captured the screen, point into it.
struct Page {
    std::unique_ptr<CustomDebugger> content;
    std::string title;
    int order = 0;
    Screen screen;
    bool wasBuilt = false;
};
struct State {
    bool isOpen = false;
    std::vector<std::unique_ptr<Page>> pages;
    Page* shown = nullptr;
    std::deque<Debugger::Popup> popups;
};
PerRun<State> state;

LogCategory& Log() { return DravikLog("Debugger"); }
}

// The list runs from the last page registered to the first, which depends on link order. Sorting
// by order and then title gives the same menu in each build.
static std::vector<std::unique_ptr<Page>> MakePages() {
    std::vector<std::unique_ptr<Page>> pages;
    for (DebuggerPageBase* page = DebuggerPageBase::first; page; page = page->next) {
        auto made = std::make_unique<Page>();
        made->content = page->create();
        made->title = made->content->GetTitle();
        made->order = made->content->GetOrderIndex();
        Log().DebugFormat("CustomDebugger '{0}' found", made->title);
        pages.push_back(std::move(made));
    }
    std::sort(pages.begin(), pages.end(),
        [](const auto& a, const auto& b) { return std::tie(a->order, a->title) < std::tie(b->order, b->title); });
    return pages;
}

void Debugger::Open() {
    if (!DebuggerHost::exists) return;
    if (state->pages.empty()) state->pages = MakePages();
    state->isOpen = true;
}

// Pages and their widgets are kept, so opening again doesn't build them anew. Popups stay as well.
void Debugger::Close() {
    state->isOpen = false;
    state->shown = nullptr;
}

bool Debugger::IsOpen() { return state->isOpen; }

std::vector<std::string> Debugger::Titles() {
    std::vector<std::string> titles;
    for (const auto& page : state->pages)
        if (page->content->CanDisplay()) titles.push_back(page->title);
    return titles;
}

// Asks CanDisplay at each call, so a page can appear or vanish while the debugger is open.
static Page* Offered(std::string_view title) {
    for (const auto& page : state->pages)
        if (page->title == title && page->content->CanDisplay()) return page.get();
    return nullptr;
}

static void Build(Page& page) {
    // Set before the setup runs, so a page that throws isn't tried again at each preview. It keeps
    // the widgets it had added by then.
    page.wasBuilt = true;
    page.screen.Clear();
    try {
        page.content->SetupScreen(page.screen);
    } catch (...) {
        Log().Exception(std::current_exception(), "Page '" + page.title + "' is incomplete");
    }
}

bool Debugger::Show(std::string_view title) {
    if (!IsOpen()) Open();
    Page* page = Offered(title);
    if (!page) return false;
    state->shown = page;
    if (!page->wasBuilt || page->content->ReSetupScreenOnShown()) Build(*page);
    else page->screen.RefreshWidgets();         // the game has gone on since
    return true;
}

// For a page already built this returns the screen as it stands, without a refresh, and it doesn't
// change which page is shown.
const Screen* Debugger::Preview(std::string_view title) {
    Page* page = Offered(title);
    if (page && !page->wasBuilt) Build(*page);
    return page ? &page->screen : nullptr;
}

Screen* Debugger::Shown() { return state->shown ? &state->shown->screen : nullptr; }
std::string_view Debugger::ShownTitle() { return state->shown ? std::string_view(state->shown->title) : ""; }
void Debugger::Back() { state->shown = nullptr; }

void Debugger::DisplayPopup(const std::string& title, const std::string& message) {
    state->popups.push_back({title, message});
}
const Debugger::Popup* Debugger::ShownPopup() { return state->popups.empty() ? nullptr : &state->popups.back(); }
void Debugger::ClosePopup() {
    if (!state->popups.empty()) state->popups.pop_back();
}

// Opens the page that the path names, unless it is the one shown, and looks for the widget there.
static DebugWidget* FindWidget(std::string_view path) {
    if (!Debugger::IsOpen()) Debugger::Open();
    for (const std::string& title : Debugger::Titles()) {
        if (!path.starts_with(title + "/")) continue;
        // Skipped for the page already shown, because Show would rebuild or refresh it and could
        // lose what was typed.
        if (Debugger::ShownTitle() != title) Debugger::Show(title);
        path.remove_prefix(title.size() + 1);
        break;
    }
    // A path without a known title is looked up whole on the current page, so after "Wallet/Pay" a
    // script can simply say "Lucky".
    return Debugger::Shown() ? Debugger::Shown()->Find(path) : nullptr;
}

bool Debugger::Press(std::string_view path) {
    // Only "Ok" goes to the popup; other labels still reach the page beneath it.
    if (ShownPopup() && path == "Ok") {
        ClosePopup();
        return true;
    }
    DebugWidget* widget = FindWidget(path);
    if (widget) widget->Press();
    // Says only whether a widget was found. The press may have destroyed it, so nothing may be
    // read from it here.
    return widget;
}

bool Debugger::Type(std::string_view path, const std::string& text) {
    DebugWidget* widget = FindWidget(path);
    if (widget) widget->Type(text);
    return widget;
}

bool Debugger::TextOf(std::string_view path, std::string& text) {
    DebugWidget* widget = FindWidget(path);
    // A toggle has no text of its own and answers "True" or "False". When no widget is found, text
    // keeps its old value.
    if (widget) text = widget->kind == DebugWidget::Kind::Toggle ? (widget->isOn ? "True" : "False") : widget->text;
    return widget;
}
