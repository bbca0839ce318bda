#pragma once

void ws_census_note(); // the primitive that is about to be drawn
bool ws_shows_signs_of_3d(); // scenes.cpp
