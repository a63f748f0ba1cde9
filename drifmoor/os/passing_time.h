// Gives the devices their turn while the game works, as interrupts do on the console: a thread that
// never waits must neither silence the sound nor hold up a more urgent one.
//
// Nothing happens inside of callbacks, or while the game has interrupts off.
//
// Threads: main thread.
#pragma once

// Serves what is due of sound, retraces and alarms, once a millisecond at most, and then runs the
// threads that this woke. Called wherever the game comes by.
void LetTimePass();

// After host code that ran callbacks: a thread that they made ready runs now, if it is more urgent
// than the running one.
void RunWokenThreads();
