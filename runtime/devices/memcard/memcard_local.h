// What the files of this folder share.
#pragma once

#include <string>

// Written cards lie in the system's memory at first: a crash of ours takes nothing away, a power cut does. They are brought to
// the disk on a thread of their own, since that may take long.
void card_settle_soon(const std::string& path); // once no card was written for half a second
void card_settle_now();                         // returns when it is done
