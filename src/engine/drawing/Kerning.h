// How much closer two letters of a font stand than their widths say: the pairs of its GPOS table.
#pragma once

#include <cstdint>
#include <vector>

namespace plom {

class Kerning {
 public:
  Kerning() = default;
  explicit Kerning(std::vector<std::uint8_t> table);  // what is damaged kerns nothing

  // In the font's units, negative when closer; glyphs by their index in the font.
  int Between(unsigned left, unsigned right) const;

 private:
  std::size_t Number(std::size_t place) const;  // two bytes; 0 beyond the end
  std::size_t Long(std::size_t place) const { return Number(place) << 16 | Number(place + 2); }
  void AddLookup(std::size_t lookup);
  int CoverageOf(std::size_t coverage, unsigned glyph) const;  // its index there, or -1
  std::size_t ClassOf(std::size_t classes, unsigned glyph) const;
  bool FindPair(std::size_t subtable, unsigned left, unsigned right, int& advance) const;

  std::vector<std::uint8_t> _table;
  std::vector<std::vector<std::size_t>> _lookups;  // the places of their subtables
};

}  // namespace plom
