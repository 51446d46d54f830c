// Checks the colours of records, which are often empty or in unusual formats.
#pragma once

#include "PlacemarkData.h"

namespace plom {

// True if the text is a colour that HexToColor() accepts. It may be fully transparent.
bool IsColour(std::string_view text);

// Returns the colour if it is valid, else the colour of the record's layer, else grey. For objects that need a colour,
// such as lines, points and marks on the ground.
std::string ColourOrFallback(const PlacemarkDataViewModel& record, const std::string& colour);

}  // namespace plom
