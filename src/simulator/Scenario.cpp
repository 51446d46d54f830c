#include "Scenario.h"

#include <set>

namespace plom {
namespace {

const std::set<std::string, std::less<>> COMMANDS{"site",     "house",  "kerb",     "walk", "ar-drift",
                                                  "ar-start", "screen", "location", "gnss", "compass",
                                                  "extras",   "direct", "silence"};

}  // namespace

Scenario::Scenario(const std::filesystem::path& path) : _lines(ReadLines(path)) {
  for (const FileLine& line : _lines)
    if (!COMMANDS.contains(line.Command())) line.Fail("there is no command \"" + line.Command() + "\" in a scenario.");
}

std::vector<FileLine> Scenario::Lines(std::string_view command) const {
  std::vector<FileLine> found;
  for (const FileLine& line : _lines)
    if (line.Command() == command) found.push_back(line);
  return found;
}

const FileLine* Scenario::Line(std::string_view command) const {
  const auto line =
      std::find_if(_lines.rbegin(), _lines.rend(), [&](const FileLine& l) { return l.Command() == command; });
  return line == _lines.rend() ? nullptr : &*line;
}

}  // namespace plom
