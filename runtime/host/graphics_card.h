#pragma once

// Whether OpenGL has a graphics card to draw on. Without one its driver uses the processor, several times slower than our own
// renderer does. Asks the driver once, with a window that nobody sees; true when there is none to ask.
bool opengl_has_card();
