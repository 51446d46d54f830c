// Characters of the application's own texts. The font atlas reserves space for them.
#pragma once

namespace plom {

// True for all characters below U+0100, and for those of the application's texts in English and the current language.
bool IsInterfaceLetter(char32_t letter);

}  // namespace plom
