// Characters of the application's own texts. The font atlas reserves space for them.
#pragma once

namespace plom {

// True for characters in the application's texts in the current language or English, and for all below U+0100.
bool IsInterfaceLetter(char32_t letter);

}  // namespace plom
