/*
 * Reads the whole file when constructed, stops at the first line with an unknown command, and then
 * answers searches by command. The arguments are not checked here, but by the code that uses a
 * line.
 */
#include "Scenario.h"

#include "Text.h"

namespace plom {
namespace {

// A new command must be added here, or the constructor rejects scenarios that use it.
const std::vector<std::string> COMMANDS{"site",   "slope",  "hill",      "house",   "table",    "hedge",    "trench",
                                        "kerb",   "walk",   "ar-drift",  "screen",  "gnss",     "location", "compass",
                                        "extras", "direct", "accessory", "silence", "daylight", "hand",     "floors"};

}  // namespace

Scenario::Scenario(const std::filesystem::path& path) : _lines(ReadLines(path)) {
  for (const FileLine& line : _lines)
    if (std::find(COMMANDS.begin(), COMMANDS.end(), line.Command()) == COMMANDS.end())
      line.ThrowError("expected one of " + Join(COMMANDS, ", ") + ", not \"" + line.Command() + "\".");
}

std::vector<FileLine> Scenario::FindLines(std::string_view command) const {
  std::vector<FileLine> matchingLines;
  for (const FileLine& line : _lines)
    if (line.Command() == command) matchingLines.push_back(line);
  return matchingLines;
}

const FileLine* Scenario::FindLastLine(std::string_view command) const {
  const auto line =
      std::find_if(_lines.rbegin(), _lines.rend(), [&](const FileLine& l) { return l.Command() == command; });
  // Points into _lines, so it is valid only while this scenario exists unchanged.
  return line == _lines.rend() ? nullptr : &*line;
}

}  // namespace plom
