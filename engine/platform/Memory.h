#pragma once

// Where the processor draws, each picture takes and frees up to 40 MB: they stay with the program from now on.
void KeepMemoryForDrawing();
