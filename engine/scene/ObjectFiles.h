#pragma once
#include "engine/base/JsonValue.h"
#include "engine/fwd.h"

// Templates and scenes as files: JSON with comments, one object within another.
//
//     {
//         "name": "Shop", "active": false,                     // also "tag", "layer"
//         "position": [0, 1, 0], "rotation": [0, 90, 0], "scale": 1.2,
//         "Plate": { "style": "card" },                        // a component and its fields; [{…}, {…}]: two of them
//         "ShopPanel": { "coins": "Top/Coins", "card": "UI/ShopCard" },
//         "children": [
//             { "name": "Close", "template": "UI/RoundButton", "Button": { "onClick": "Shop.SetActive(false)" } }
//         ]
//     }
//
// - A reference names an object by its path: below the object itself, else below its parent, and so on outwards.
//   "." is the object itself, ".." its parent, whatever its name is. Which of its components is meant follows from the field.
// - An event names listeners as "PATH.Method" or "PATH.Method(true)", or a list of them; "Method" alone is one of
//   the object itself.
// - "template" starts from that template; what stands beside it wins. Its children are found by name and changed in
//   the same way; "remove": true takes one away, null a component.
// - templates/NAME.json with "like" makes a whole folder from another one:
//   { "like": "Prefabs", "replace": { "toys/": "wood/" } } gives Prefabs_New/Ball the materials of wood/.
//
// A scene is all files in scenes/NAME. Each holds a list of such objects, which may say where they belong:
// "parent": "Canvas/Popups" (a path from the scene's root, also into another file) and "order": 20 (among its
// siblings; 0 where nothing is said, equal ones by file name, then as written).
class ObjectFiles {
public:
    static bool HasTemplate(std::string_view path);
    // With all templates in it written out; null and logged when missing or broken.
    static JsonValue Template(std::string_view path);
    static std::vector<JsonValue> Scene(std::string_view name);  // its root objects

    // Which file an object comes from, for log lines; kept in the object under this key.
    static constexpr std::string_view FileKey = "file";
};
