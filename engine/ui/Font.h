#pragma once
#include "engine/base/Math.h"
#include "engine/fwd.h"
#include <memory>

// The typefaces of content/fonts, in the order in which a letter is looked for: LoadAsset<Font>("Jua"). All begin with
// Baloo 2, so that digits look alike in every language; then comes Jua for Korean or M PLUS for Japanese, then the
// other. Last comes DejaVu, for prices and names from all over the world. Kept for the process.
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
