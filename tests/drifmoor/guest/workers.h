// Threads that send each other work and share what they make of it.
#pragma once

// Starts them, waits for their end, and reports the order in which the work was done.
void RunWorkers();
