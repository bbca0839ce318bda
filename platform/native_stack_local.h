// Declarations shared by the stack walk and the fault handler.
#pragma once

// Called first at every fault. If the calling thread was walking a stack, this ends the walk and doesn't return.
void leave_broken_stack_walk();
