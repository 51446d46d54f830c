// Characters that the application's own texts use. The font atlas reserves room for them.
#pragma once

namespace plom {

// True for characters in texts of the current language or English, and for all below U+0100, such as digits.
bool IsInterfaceLetter(char32_t letter);

}  // namespace plom
