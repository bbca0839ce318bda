// Declarations that the files of the effects share.
#pragma once

#include "runtime/present/effect_chain.h"
#include "runtime/present/gl_present_local.h"

// Textures that tell effects more about the window's picture than its colors. They are made from the renderer's surfaces on
// first use (gl_effect_maps.cpp), and are 0 if that isn't possible.
void effect_maps_set_depth_wanted(bool on);
void begin_effect_maps(const WindowRect& where);
GLuint effect_mask_texture();  // red: 1 where things may glow
GLuint effect_depth_texture(); // red: the console's screen depth; 0 for flat pictures
void free_effect_maps();
