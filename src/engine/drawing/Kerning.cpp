#include "Kerning.h"

#include <algorithm>
#include <bit>
#include <set>

namespace plom {
namespace {

constexpr std::size_t KERN_FEATURE = 0x6B65726E;  // "kern"
constexpr std::size_t PAIRS = 2, EXTENSION = 9;   // kinds of lookups
constexpr std::size_t X_ADVANCE = 4;              // bit of a value format; two fields may stand before it

std::size_t BytesOf(std::size_t valueFormat) { return static_cast<std::size_t>(std::popcount(valueFormat)) * 2; }

// Searches sorted records for the first that does not lie before the glyph.
template <class LastGlyph>
std::size_t FirstNotBefore(std::size_t count, unsigned glyph, LastGlyph lastGlyph) {
  std::size_t low = 0;
  while (low < count) {
    const std::size_t middle = (low + count) / 2;
    if (lastGlyph(middle) < glyph)
      low = middle + 1;
    else
      count = middle;
  }
  return low;
}

}  // namespace

Kerning::Kerning(std::vector<std::uint8_t> table) : _table(std::move(table)) {
  const std::size_t features = Number(6), lookups = Number(8);
  std::set<std::size_t> wanted;
  for (std::size_t i = 0; i < Number(features); ++i) {
    const std::size_t record = features + 2 + i * 6;
    if (Long(record) != KERN_FEATURE) continue;
    const std::size_t feature = features + Number(record + 4);
    for (std::size_t j = 0; j < Number(feature + 2); ++j) wanted.insert(Number(feature + 4 + j * 2));
  }
  for (const std::size_t index : wanted) AddLookup(lookups + Number(lookups + 2 + index * 2));
}

std::size_t Kerning::Number(std::size_t place) const {
  return place + 1 < _table.size() ? static_cast<std::size_t>(_table[place]) << 8 | _table[place + 1] : 0;
}

void Kerning::AddLookup(std::size_t lookup) {
  const std::size_t kind = Number(lookup);
  std::vector<std::size_t> subtables;
  for (std::size_t i = 0; i < Number(lookup + 4); ++i) {
    const std::size_t subtable = lookup + Number(lookup + 6 + i * 2);
    if (kind == PAIRS)
      subtables.push_back(subtable);
    else if (kind == EXTENSION && Number(subtable + 2) == PAIRS)
      subtables.push_back(subtable + Long(subtable + 4));
  }
  if (!subtables.empty()) _lookups.push_back(std::move(subtables));
}

int Kerning::CoverageOf(std::size_t coverage, unsigned glyph) const {
  const std::size_t count = Number(coverage + 2);
  if (Number(coverage) == 1) {  // a list of glyphs
    const auto glyphAt = [&](std::size_t i) { return Number(coverage + 4 + i * 2); };
    const std::size_t i = FirstNotBefore(count, glyph, glyphAt);
    return i < count && glyphAt(i) == glyph ? static_cast<int>(i) : -1;
  }
  const auto range = [&](std::size_t i) { return coverage + 4 + i * 6; };  // first, last, index of the first
  const std::size_t i = FirstNotBefore(count, glyph, [&](std::size_t at) { return Number(range(at) + 2); });
  if (i >= count || Number(range(i)) > glyph) return -1;
  return static_cast<int>(Number(range(i) + 4) + glyph - Number(range(i)));
}

std::size_t Kerning::ClassOf(std::size_t classes, unsigned glyph) const {
  if (Number(classes) == 1) {  // one class for each glyph from a first one on
    const std::size_t first = Number(classes + 2);
    return glyph >= first && glyph - first < Number(classes + 4) ? Number(classes + 6 + (glyph - first) * 2) : 0;
  }
  const auto range = [&](std::size_t i) { return classes + 4 + i * 6; };  // first, last, class
  const std::size_t count = Number(classes + 2);
  const std::size_t i = FirstNotBefore(count, glyph, [&](std::size_t at) { return Number(range(at) + 2); });
  return i < count && Number(range(i)) <= glyph ? Number(range(i) + 4) : 0;
}

bool Kerning::FindPair(std::size_t subtable, unsigned left, unsigned right, int& advance) const {
  const int index = CoverageOf(subtable + Number(subtable + 2), left);
  if (index < 0) return false;
  const std::size_t leftFormat = Number(subtable + 4), rightFormat = Number(subtable + 6);
  const std::size_t valueBytes = BytesOf(leftFormat) + BytesOf(rightFormat);
  std::size_t values = 0;
  if (Number(subtable) == 1) {  // single pairs
    const std::size_t pairs = subtable + Number(subtable + 10 + static_cast<std::size_t>(index) * 2);
    const auto pair = [&](std::size_t i) { return pairs + 2 + i * (2 + valueBytes); };
    const std::size_t i = FirstNotBefore(Number(pairs), right, [&](std::size_t at) { return Number(pair(at)); });
    if (i >= Number(pairs) || Number(pair(i)) != right) return false;
    values = pair(i) + 2;
  } else {  // classes of letters that look alike at that side
    const std::size_t row = ClassOf(subtable + Number(subtable + 8), left);
    const std::size_t column = ClassOf(subtable + Number(subtable + 10), right);
    values = subtable + 16 + (row * Number(subtable + 14) + column) * valueBytes;
  }
  advance =
      leftFormat & X_ADVANCE ? static_cast<std::int16_t>(Number(values + BytesOf(leftFormat & (X_ADVANCE - 1)))) : 0;
  return true;
}

int Kerning::Between(unsigned left, unsigned right) const {
  int sum = 0;
  for (const auto& subtables : _lookups)
    for (const std::size_t subtable : subtables) {
      int advance = 0;
      if (!FindPair(subtable, left, right, advance)) continue;
      sum += advance;
      break;  // the first subtable that knows the pair settles it
    }
  return sum;
}

}  // namespace plom
