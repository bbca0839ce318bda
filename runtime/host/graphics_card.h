#pragma once

// Returns whether OpenGL runs on a graphics card. Without one, its driver draws in software, several times slower than our own
// renderer. The driver is only asked once, in a hidden window. Returns true if it can't be asked.
bool opengl_has_card();
