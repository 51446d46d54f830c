#include "Kerning.h"

#include <algorithm>
#include <bit>
#include <set>

namespace plom {
namespace {

constexpr std::size_t KERN_FEATURE = 0x6B65726E;              // "kern"
constexpr std::size_t PAIR_LOOKUP = 2, EXTENSION_LOOKUP = 9;  // types of lookups in the GPOS table
constexpr std::size_t X_ADVANCE = 4;                          // flag for the distance; fields of lower flags come first

std::size_t SizeOf(std::size_t valueFormat) { return static_cast<std::size_t>(std::popcount(valueFormat)) * 2; }

// Binary search in sorted records: returns the first one whose last glyph is this glyph or a later one.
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
  const std::size_t features = ReadUint16(6), lookups = ReadUint16(8);
  std::set<std::size_t> lookupIndices;
  for (std::size_t i = 0; i < ReadUint16(features); ++i) {
    const std::size_t record = features + 2 + i * 6;
    if (ReadUint32(record) != KERN_FEATURE) continue;
    const std::size_t feature = features + ReadUint16(record + 4);
    for (std::size_t j = 0; j < ReadUint16(feature + 2); ++j) lookupIndices.insert(ReadUint16(feature + 4 + j * 2));
  }
  for (const std::size_t index : lookupIndices) AddLookup(lookups + ReadUint16(lookups + 2 + index * 2));
}

std::size_t Kerning::ReadUint16(std::size_t offset) const {
  return offset + 1 < _table.size() ? static_cast<std::size_t>(_table[offset]) << 8 | _table[offset + 1] : 0;
}

void Kerning::AddLookup(std::size_t lookup) {
  const std::size_t lookupType = ReadUint16(lookup);
  std::vector<std::size_t> subtables;
  for (std::size_t i = 0; i < ReadUint16(lookup + 4); ++i) {
    const std::size_t subtable = lookup + ReadUint16(lookup + 6 + i * 2);
    if (lookupType == PAIR_LOOKUP)
      subtables.push_back(subtable);
    else if (lookupType == EXTENSION_LOOKUP && ReadUint16(subtable + 2) == PAIR_LOOKUP)
      subtables.push_back(subtable + ReadUint32(subtable + 4));
  }
  if (!subtables.empty()) _lookups.push_back(std::move(subtables));
}

int Kerning::CoverageIndex(std::size_t coverage, unsigned glyph) const {
  const std::size_t count = ReadUint16(coverage + 2);
  if (ReadUint16(coverage) == 1) {  // format 1: a list of glyphs
    const auto glyphAt = [&](std::size_t i) { return ReadUint16(coverage + 4 + i * 2); };
    const std::size_t i = FirstNotBefore(count, glyph, glyphAt);
    return i < count && glyphAt(i) == glyph ? static_cast<int>(i) : -1;
  }
  const auto range = [&](std::size_t i) { return coverage + 4 + i * 6; };  // first glyph, last glyph, index of first
  const std::size_t i = FirstNotBefore(count, glyph, [&](std::size_t at) { return ReadUint16(range(at) + 2); });
  if (i >= count || ReadUint16(range(i)) > glyph) return -1;
  return static_cast<int>(ReadUint16(range(i) + 4) + glyph - ReadUint16(range(i)));
}

std::size_t Kerning::GlyphClass(std::size_t classes, unsigned glyph) const {
  if (ReadUint16(classes) == 1) {  // format 1: a first glyph, then one class for each glyph
    const std::size_t first = ReadUint16(classes + 2);
    return glyph >= first && glyph - first < ReadUint16(classes + 4) ? ReadUint16(classes + 6 + (glyph - first) * 2)
                                                                     : 0;
  }
  const auto range = [&](std::size_t i) { return classes + 4 + i * 6; };  // first glyph, last glyph, their class
  const std::size_t count = ReadUint16(classes + 2);
  const std::size_t i = FirstNotBefore(count, glyph, [&](std::size_t at) { return ReadUint16(range(at) + 2); });
  return i < count && ReadUint16(range(i)) <= glyph ? ReadUint16(range(i) + 4) : 0;
}

bool Kerning::FindPair(std::size_t subtable, unsigned left, unsigned right, int& advance) const {
  const int index = CoverageIndex(subtable + ReadUint16(subtable + 2), left);
  if (index < 0) return false;
  const std::size_t leftFormat = ReadUint16(subtable + 4), rightFormat = ReadUint16(subtable + 6);
  const std::size_t valueBytes = SizeOf(leftFormat) + SizeOf(rightFormat);
  std::size_t values = 0;
  if (ReadUint16(subtable) == 1) {  // format 1: pairs of glyphs
    const std::size_t pairs = subtable + ReadUint16(subtable + 10 + static_cast<std::size_t>(index) * 2);
    const auto pair = [&](std::size_t i) { return pairs + 2 + i * (2 + valueBytes); };
    const std::size_t i =
        FirstNotBefore(ReadUint16(pairs), right, [&](std::size_t at) { return ReadUint16(pair(at)); });
    if (i >= ReadUint16(pairs) || ReadUint16(pair(i)) != right) return false;
    values = pair(i) + 2;
  } else {  // format 2: pairs of classes, which are letters with a similar shape on that side
    const std::size_t row = GlyphClass(subtable + ReadUint16(subtable + 8), left);
    const std::size_t column = GlyphClass(subtable + ReadUint16(subtable + 10), right);
    values = subtable + 16 + (row * ReadUint16(subtable + 14) + column) * valueBytes;
  }
  advance =
      leftFormat & X_ADVANCE ? static_cast<std::int16_t>(ReadUint16(values + SizeOf(leftFormat & (X_ADVANCE - 1)))) : 0;
  return true;
}

int Kerning::Between(unsigned left, unsigned right) const {
  int sum = 0;
  for (const auto& subtables : _lookups)
    for (const std::size_t subtable : subtables) {
      int advance = 0;
      if (!FindPair(subtable, left, right, advance)) continue;
      sum += advance;
      break;  // only the first subtable that has the pair counts
    }
  return sum;
}

}  // namespace plom
