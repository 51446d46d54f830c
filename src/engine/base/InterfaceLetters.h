// The letters with which the application itself speaks: of its texts in the current language, and what is written in
// every language, as digits.
#pragma once

namespace plom {

bool IsInterfaceLetter(char32_t letter);

}  // namespace plom
