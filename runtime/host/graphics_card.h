#pragma once

// Whether OpenGL runs on a graphics card. Otherwise its driver draws in software, several times slower than our own renderer.
// Asks the driver once, in a hidden window; true if it can't be asked.
bool opengl_has_card();
