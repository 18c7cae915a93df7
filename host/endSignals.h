// Ctrl+C and the like ask a program to end in good order; a second one ends it at once.
#pragma once

void catchEndSignals();
bool askedToEnd();
