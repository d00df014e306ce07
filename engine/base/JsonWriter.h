// The commas, brackets and line breaks of a JSON text. Only for the writers of this folder.
#pragma once
#include "engine/base/JsonValue.h"

class JsonWriter {
public:
    JsonWriter(std::string& json, bool indented) : json(json), indented(indented) {}

    void Open(char bracket) {
        json += bracket;
        depth++;
        isEmpty = true;
    }
    void Close(char bracket) {
        depth--;
        if (!isEmpty) NewLine();
        json += bracket;
        isEmpty = false;
    }
    void Item() {                               // before each item of a list
        if (!isEmpty) json += ',';
        isEmpty = false;
        NewLine();
    }
    void Key(std::string_view key) {
        Item();
        AppendJsonText(json, key);
        json += indented ? ": " : ":";
    }

    std::string& json;

private:
    void NewLine() {
        if (!indented) return;
        json += '\n';
        json.append(size_t(depth) * 4, ' ');
    }
    int depth = 0;
    bool indented, isEmpty = true;
};
