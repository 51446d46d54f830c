// The colours that records name. Offices leave them empty or write them in ways of their own.
#pragma once

#include "PlacemarkData.h"

namespace plom {

// Whether HexToColor can read it; also one that is transparent.
bool IsColour(std::string_view text);

// For what has to be seen, such as lines, points and marks on the ground: the text itself, or where that is no colour,
// the colour of the record's layer, else grey.
std::string VisibleColour(const PlacemarkDataViewModel& record, const std::string& text);

}  // namespace plom
