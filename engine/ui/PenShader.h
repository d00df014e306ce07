#pragma once
class Shader;

// The shader of the interface: rounded shapes with all their layers, letters, icons and arcs.
// The processor takes every way through a shader for each pixel, so there it gets one for the shapes and one for the
// letters and pictures.
enum class PenKinds { All, Shapes, Pictures };
Shader& PenShader(PenKinds kinds);
Shader& PlainPictureShader();  // a picture as it is, for large ones: each pixel of the other costs as much as all kinds
