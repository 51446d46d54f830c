// Colours of records. In many records they are empty or in unusual formats.
#pragma once

#include "PlacemarkData.h"

namespace plom {

// True if HexToColor can read the text, also for transparent colours.
bool IsColour(std::string_view text);

// For objects that must be visible, such as lines, points and marks on the ground. Returns the text if it is a colour,
// else the colour of the record's layer, else grey.
std::string VisibleColour(const PlacemarkDataViewModel& record, const std::string& text);

}  // namespace plom
