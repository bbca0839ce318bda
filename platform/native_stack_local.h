// Shared by the stack walk and the fault handler.
#pragma once

// Called first in every fault: when the calling thread was walking a stack, the walk ends and this doesn't return.
void leave_broken_stack_walk();
