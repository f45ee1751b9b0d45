// What SIGINT and SIGTERM do. The first one ends the input, so that the stream is finished and kept. The
// second one ends the program at once, and what is written until then stays in the unfinished files
// (output_file.h).
#pragma once

// To be called when there is something to keep: until then, the first signal ends the program.
void catch_signals();

// Returns true if a signal has ended the input.
bool is_interrupted();

// To be called when the input has ended. A first signal that comes now can't end anything, but it is
// answered: else a second one would soon follow.
void answer_signals();

// Waits until there is something to read, or the file has ended. Returns false if a signal has come.
bool wait_for_input(int file);
