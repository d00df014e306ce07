#pragma once
#include "engine/base/Math.h"
#include "engine/fwd.h"
#include <memory>

// A typeface of content/fonts and the ones that stand in for what it lacks: LoadAsset<Font>("Jua"). The game's own
// is Baloo 2, then Jua for Korean, then M PLUS for Japanese; all others end with these too. Kept for the process.
class Font {
public:
    std::string name;
    static const Font& Standard();

    struct Face;                                // one font file, see FontFaces.h
    const Face* FaceFor(char32_t letter, float weight) const;       // none when no file has it

private:
    friend struct FontShelf;
    std::vector<const Face*> bold, regular;
};
