#pragma once
#include <memory>
#include <string>

namespace Nakama {

// A class that a game may plug into the account, offered by the name under which the settings choose it:
//     static StrategyClass<IAccountConflictResolver> offer("ConflictScreen", &MakeConflictScreen);
template <class Interface> class StrategyClass {
public:
    using Make = std::shared_ptr<Interface> (*)();
    StrategyClass(const char* name, Make make) : name(name), make(make), next(first) { first = this; }

    static std::shared_ptr<Interface> Create(const std::string& className) {  // none: nobody offers it
        for (const StrategyClass* offer = first; offer; offer = offer->next)
            if (className == offer->name) return offer->make();
        return nullptr;
    }

private:
    const char* name;
    Make make;
    StrategyClass* next;
    static inline constinit StrategyClass* first = nullptr;
};

}
