#include "Kerning.h"

#include <algorithm>
#include <bit>
#include <set>

namespace plom {
namespace {

constexpr std::size_t KERN_FEATURE = 0x6B65726E;              // "kern"
constexpr std::size_t PAIR_LOOKUP = 2, EXTENSION_LOOKUP = 9;  // types of lookups in the GPOS table
constexpr std::size_t X_ADVANCE_FLAG = 4;  // a bit in value formats; records store the values of lower bits first

std::size_t ValueRecordBytes(std::size_t valueFormat) {
  return static_cast<std::size_t>(std::popcount(valueFormat)) * 2;
}

// Binary search in records that are sorted by glyph. Returns the index of the first record whose last glyph is this
// glyph or a later one, or `count` if there is none.
template <class LastGlyph>
std::size_t FindRecord(std::size_t count, unsigned glyph, LastGlyph lastGlyph) {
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

Kerning::Kerning(std::vector<std::uint8_t> table) : _gposTable(std::move(table)) {
  const std::size_t featureList = ReadUint16(6), lookupList = ReadUint16(8);
  std::set<std::size_t> lookupIndices;
  for (std::size_t i = 0; i < ReadUint16(featureList); ++i) {
    const std::size_t featureRecord = featureList + 2 + i * 6;
    if (ReadUint32(featureRecord) != KERN_FEATURE) continue;
    const std::size_t feature = featureList + ReadUint16(featureRecord + 4);
    for (std::size_t j = 0; j < ReadUint16(feature + 2); ++j) lookupIndices.insert(ReadUint16(feature + 4 + j * 2));
  }
  for (const std::size_t lookupIndex : lookupIndices)
    AddLookup(lookupList + ReadUint16(lookupList + 2 + lookupIndex * 2));
}

std::size_t Kerning::ReadUint16(std::size_t offset) const {
  return offset + 1 < _gposTable.size() ? static_cast<std::size_t>(_gposTable[offset]) << 8 | _gposTable[offset + 1]
                                        : 0;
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
  if (!subtables.empty()) _subtablesByLookup.push_back(std::move(subtables));
}

int Kerning::CoverageIndex(std::size_t coverageTable, unsigned glyph) const {
  const std::size_t recordCount = ReadUint16(coverageTable + 2);
  if (ReadUint16(coverageTable) == 1) {  // format 1: a list of glyphs
    const auto glyphAt = [&](std::size_t i) { return ReadUint16(coverageTable + 4 + i * 2); };
    const std::size_t i = FindRecord(recordCount, glyph, glyphAt);
    return i < recordCount && glyphAt(i) == glyph ? static_cast<int>(i) : -1;
  }
  // Format 2: ranges of glyphs. Returns the offset of a range's record, which contains the first glyph, the last glyph
  // and the index of the first glyph.
  const auto rangeRecord = [&](std::size_t i) { return coverageTable + 4 + i * 6; };
  const std::size_t i =
      FindRecord(recordCount, glyph, [&](std::size_t recordIndex) { return ReadUint16(rangeRecord(recordIndex) + 2); });
  if (i >= recordCount || ReadUint16(rangeRecord(i)) > glyph) return -1;
  return static_cast<int>(ReadUint16(rangeRecord(i) + 4) + glyph - ReadUint16(rangeRecord(i)));
}

std::size_t Kerning::GlyphClass(std::size_t classTable, unsigned glyph) const {
  if (ReadUint16(classTable) == 1) {  // format 1: consecutive glyphs, each with its class
    const std::size_t firstGlyph = ReadUint16(classTable + 2);
    return glyph >= firstGlyph && glyph - firstGlyph < ReadUint16(classTable + 4)
               ? ReadUint16(classTable + 6 + (glyph - firstGlyph) * 2)
               : 0;
  }
  // Format 2: ranges of glyphs. Returns the offset of a range's record, which contains the first glyph, the last glyph
  // and the class of all glyphs in the range.
  const auto rangeRecord = [&](std::size_t i) { return classTable + 4 + i * 6; };
  const std::size_t recordCount = ReadUint16(classTable + 2);
  const std::size_t i =
      FindRecord(recordCount, glyph, [&](std::size_t recordIndex) { return ReadUint16(rangeRecord(recordIndex) + 2); });
  return i < recordCount && ReadUint16(rangeRecord(i)) <= glyph ? ReadUint16(rangeRecord(i) + 4) : 0;
}

bool Kerning::FindPairAdjustment(std::size_t subtable, unsigned leftGlyph, unsigned rightGlyph, int& adjustment) const {
  const int coverageIndex = CoverageIndex(subtable + ReadUint16(subtable + 2), leftGlyph);
  if (coverageIndex < 0) return false;
  const std::size_t leftValueFormat = ReadUint16(subtable + 4), rightValueFormat = ReadUint16(subtable + 6);
  const std::size_t pairValueBytes = ValueRecordBytes(leftValueFormat) + ValueRecordBytes(rightValueFormat);
  std::size_t valueOffset = 0;
  if (ReadUint16(subtable) == 1) {  // format 1: pairs of glyphs
    const std::size_t pairSet = subtable + ReadUint16(subtable + 10 + static_cast<std::size_t>(coverageIndex) * 2);
    const auto pairRecord = [&](std::size_t i) { return pairSet + 2 + i * (2 + pairValueBytes); };
    const std::size_t i = FindRecord(ReadUint16(pairSet), rightGlyph,
                                     [&](std::size_t recordIndex) { return ReadUint16(pairRecord(recordIndex)); });
    if (i >= ReadUint16(pairSet) || ReadUint16(pairRecord(i)) != rightGlyph) return false;
    valueOffset = pairRecord(i) + 2;
  } else {  // format 2: pairs of classes, which are groups of glyphs with a similar left or right side
    const std::size_t leftClass = GlyphClass(subtable + ReadUint16(subtable + 8), leftGlyph);
    const std::size_t rightClass = GlyphClass(subtable + ReadUint16(subtable + 10), rightGlyph);
    valueOffset = subtable + 16 + (leftClass * ReadUint16(subtable + 14) + rightClass) * pairValueBytes;
  }
  adjustment = leftValueFormat & X_ADVANCE_FLAG
                   ? static_cast<std::int16_t>(
                         ReadUint16(valueOffset + ValueRecordBytes(leftValueFormat & (X_ADVANCE_FLAG - 1))))
                   : 0;
  return true;
}

int Kerning::AdjustmentBetween(unsigned leftGlyph, unsigned rightGlyph) const {
  int totalAdjustment = 0;
  for (const auto& subtables : _subtablesByLookup)
    for (const std::size_t subtable : subtables) {
      int adjustment = 0;
      if (!FindPairAdjustment(subtable, leftGlyph, rightGlyph, adjustment)) continue;
      totalAdjustment += adjustment;
      break;  // in each lookup, only the first subtable with this pair counts
    }
  return totalAdjustment;
}

}  // namespace plom
