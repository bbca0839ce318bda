// Keeps small copies of what the window showed in the last ten seconds, to check afterwards what a player saw. Takes memory and
// time only once it is armed, by PSX_PRESENT_IMAGE_RING=1 or by a call. One thread presents; any thread may query.
#pragma once

#include "common/types.h"
#include <vector>

constexpr int PRESENT_IMAGE_HEIGHT = 120, PRESENT_IMAGE_CAPACITY = 600;
// Returns the width of the small copy of a w x h picture, 1 to 720. Returns 0 if the picture has no copy.
int present_image_ring_thumb_w(int w, int h);

bool present_image_ring_arm();               // returns false if there is no memory for it
void present_image_ring_set_frozen(bool on); // while frozen, no new pictures are added
bool present_image_ring_frozen();

// --- For presenters ---
bool present_image_ring_accepting();
// Adds a small picture: PRESENT_IMAGE_HEIGHT rows with four bytes per pixel: red, green, blue and an unused one.
void present_image_ring_push(u32 frame, const u8* rgba, int width, bool lowest_row_first);
void present_image_ring_push_argb(u32 frame, const u32* argb, int w, int h); // adds a picture of any size

// --- Reading the pictures ---
struct PresentImageSpan {
    int count;
    u32 first_frame, last_frame, first_sequence, last_sequence;
};
PresentImageSpan present_image_ring_span();

struct PresentImage {
    u32 frame, sequence; // `sequence` counts all pictures, from 1
    int width;
    std::vector<u8> rgb;
};
// Returns false if the picture isn't kept anymore, or not yet.
bool present_image_ring_get(u32 frame, PresentImage& out);
bool present_image_ring_get_sequence(u32 sequence, PresentImage& out);
