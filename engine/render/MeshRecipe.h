#pragma once
#include <string_view>

class MeshBuilder;

// Shapes in words, for template and scene files. Parts are joined by "+"; numbers are units, turns are degrees.
//   rounded box WIDTH HEIGHT DEPTH [RADIUS [EDGE]]        stands on y 0, like all but the ball
//   box WIDTH HEIGHT DEPTH                                with hardly rounded edges
//   cylinder RADIUS HEIGHT [EDGE]
//   ball RADIUS
//   ring RADIUS THICKNESS                                 lying flat
//   bar LENGTH THICKNESS                                  a round one along x
//   frame WIDTH HEIGHT DEPTH RIM [RADIUS]                 a box without its middle
//   plane WIDTH DEPTH                                     flat on the ground
//   NAME                                                  any named mesh, such as tub
// and after each part: at X Y Z, turned X Y Z, scaled X Y Z, tone 0…1 (0 shade, 1 light), color RRGGBB
// "rounded box 1.8 .6 1.8 + ball .3 at 0 .6 0 color ff4040"
bool ReadMeshRecipe(std::string_view text, MeshBuilder& mesh);     // false and logged when a word isn't known
