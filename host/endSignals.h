// Ctrl+C, a closed terminal and the like ask a program to end in good order; a second Ctrl+C ends it at once.
#pragma once

void catchEndSignals();
bool askedToEnd();
