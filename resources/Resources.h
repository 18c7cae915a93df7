// The files that the editor carries inside: pictures, mouse pointers, help texts and fonts.
#pragma once

void registerResources();  // makes them readable under ":/"; may be called again

// Loads the fonts, and sets the families that can't be shipped to one of equal widths. Qt forgets all of this with its
// application object: call it after each creation of one. Captions fit their boxes at 96 dots per inch.
void loadFonts();
