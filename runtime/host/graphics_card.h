// Whether OpenGL runs on a graphics card. Otherwise its driver draws in software, several times slower than our own renderer.
#pragma once

// Returns whether OpenGL runs on a graphics card. Asks the driver only once, in a hidden window. Returns true if the driver
// can't be asked.
bool opengl_has_card();
