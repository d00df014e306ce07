#include "engine/base/EnumName.h"

#include "engine/base/Text.h"

// The list reads "… = {Game::Color::Red, (Game::Color)1, Game::Color::Blue}]": the n-th entry
// belongs to the value n, and one in brackets has no name.
static std::string_view NextEntry(std::string_view& list) {
    size_t end = list.find_first_of(",}");
    std::string_view entry = list.substr(0, end);
    list.remove_prefix(end == std::string_view::npos ? list.size() : end + 1);
    while (!entry.empty() && entry.front() == ' ') entry.remove_prefix(1);
    if (entry.empty() || entry.front() == '(') return {};
    size_t scope = entry.rfind(':');
    return scope == std::string_view::npos ? entry : entry.substr(scope + 1);
}

static std::string_view Entries(const char* list) {
    std::string_view text = list;
    return text.substr(text.find("values = {") + 10);            // near the front of a long text
}

std::string EnumeratorName(const char* list, long long value) {
    std::string_view entries = Entries(list), name;
    if (value >= 0 && value < 160)
        for (long long i = 0; i <= value; i++) name = NextEntry(entries);
    return name.empty() ? std::to_string(value) : std::string(name);
}

bool FindEnumerator(const char* list, std::string_view name, bool ignoreCase, int& value) {
    std::string_view entries = Entries(list);
    for (int i = 0; i < 160 && !name.empty(); i++) {
        std::string_view entry = NextEntry(entries);
        if (ignoreCase ? EqualsIgnoringCase(entry, name) : entry == name) {
            value = i;
            return true;
        }
    }
    return false;
}
