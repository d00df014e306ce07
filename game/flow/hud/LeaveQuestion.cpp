#include "engine/base/Format.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Component.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "game/end_of_level/EventsAtStake.h"

namespace {

// Says beside the question whether to leave a level what the player would lose. From the template UI/LeaveLevel.
class LeaveQuestion : public Component {
public:
    Ref<Label> text;

protected:
    void OnWake() override { Texts::onChanged->Add(this, &LeaveQuestion::Tell); }
    void OnEnable() override { Tell(); }

private:
    void Tell() {
        const std::vector<const char*> events = EventsAtStake::All();
        std::string all = Texts::Find("UIs", "a life");
        for (const char* event : events)
            all = Format(Texts::Find("UIs", event == events.back() ? "{0} and {1}" : "{0}, {1}"), all,
                Texts::Find("UIs", event));
        text->SetText(events.empty() ? Texts::Find("UIs", "You will lose a life.")
                                     : Format(Texts::Find("UIs", "You will lose {0}."), all));
    }
};

}

TYPE_TABLE(LeaveQuestion, Component, FIELD(text));
