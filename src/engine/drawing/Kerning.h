// Kerning: moves certain pairs of letters closer together or farther apart. Reads the pairs in the font's GPOS table.
#pragma once

#include <cstdint>
#include <vector>

namespace plom {

class Kerning {
 public:
  Kerning() = default;
  explicit Kerning(std::vector<std::uint8_t> table);  // the GPOS table; may be empty or damaged

  // Returns by how much the distance between two glyphs changes, in the font's units. Negative values move the glyphs
  // closer together. The parameters are indices of glyphs in the font.
  int AdjustmentBetween(unsigned leftGlyph, unsigned rightGlyph) const;

 private:
  // Parameters such as lookup, subtable and classTable are the offsets of these parts in _gposTable.
  std::size_t ReadUint16(std::size_t offset) const;  // 0 beyond the end of the table
  std::size_t ReadUint32(std::size_t offset) const { return ReadUint16(offset) << 16 | ReadUint16(offset + 2); }
  void AddLookup(std::size_t lookup);
  int CoverageIndex(std::size_t coverageTable, unsigned glyph) const;  // the glyph's index in a coverage table, or -1
  std::size_t GlyphClass(std::size_t classTable, unsigned glyph) const;
  // Returns false if the subtable does not contain the pair.
  bool FindPairAdjustment(std::size_t subtable, unsigned leftGlyph, unsigned rightGlyph, int& adjustment) const;

  std::vector<std::uint8_t> _gposTable;
  std::vector<std::vector<std::size_t>> _subtablesByLookup;  // for each lookup: the subtables' offsets in _gposTable
};

}  // namespace plom
