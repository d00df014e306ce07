// The shaders that Painter draws with.
#pragma once
#include "engine/render/Shader.h"

Shader& ToyShader();            // everything solid or clear: soft light, edges, gloss
Shader& GroundShader();
Shader& ShadowShader();
Shader& PictureShader();
Shader& RimShader();            // a coloured rim round a thing
Shader& FootShader();           // where things stand, seen from above
Shader& BlurShader();
