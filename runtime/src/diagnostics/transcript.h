// console.log: everything that the process writes to its standard output and error, kept in the
// run's log folder beside the crash files.
//
// Both descriptors lead into pipes; a thread for each copies what arrives to the console and to
// the file. So output of libraries and of the C streams is caught too.
#pragma once

// Starts the transcript; once per process. Without a writable log folder the process runs on
// without one. Also makes std::cerr hand on whole lines, so that threads don't mix theirs.
void InitializeProcessTranscript(int argc, char** argv);

// Ends it: the last lines arrive, the descriptors mean the console again, the file is closed.
// Safe when it never started.
void ShutdownProcessTranscript();

// For a process that is about to end without a shutdown: waits at most about a second until all
// written so far has reached the file and the console. Later output goes to the console alone.
// Takes no lock that another thread could hold for long. Any thread, also inside a fault.
void DrainProcessTranscript() noexcept;
