/*
 * Turns a LERC blob into a grid of float heights without gaps. LercToEllipsoidData reads the
 * blob's header first and checks its size and layers before it allocates memory and decodes. Cells
 * that the blob's mask or ValidHeight rejects become gaps, which GapFiller then fills from their
 * neighbours.
 */
#include "LercDecode.h"

#include <Lerc_c_api.h>

#include "ShownHeights.h"

namespace plom {
namespace {

// Bounds the memory that a damaged header can demand: 4096 × 4096 cells are 16,777,216 doubles, or
// 128 MiB. It also keeps cell indices within int.
constexpr int MAX_CELLS_PER_SIDE = 4096;  // tiles have a few hundred

// Indices of the values that lerc_getBlobInfo returns.
enum BlobInfoIndex {
  VERSION,
  DATA_TYPE,
  DEPTH,
  COLUMNS,
  ROWS,
  BANDS,
  VALID_CELLS,
  BLOB_SIZE,
  MASKS,
  DEPTH_AGAIN,
  INFO_ARRAY_SIZE
};
enum HeightRangeIndex { LOWEST, HIGHEST, TOLERANCE, DATA_RANGE_ARRAY_SIZE };

void ThrowIfFailed(lerc_status status) {
  if (status != 0) throw std::runtime_error("The terrain blob cannot be read, status " + std::to_string(status) + ".");
}

// Fills cells without a height, such as water, the ground below buildings, and the area beyond the edge of a survey.
// Begins next to the cells with a height and continues ring by ring. Each cell gets the mean of its neighbours'
// heights.
class GapFiller {
 public:
  // The mask has one number for each cell: 0 if the cell has no height.
  GapFiller(EllipsoidData& terrain, std::vector<unsigned char> validHeightMask)
      : _terrain(terrain), _cellStates(std::move(validHeightMask)) {}

  // The cells of a ring stay QUEUED until the heights of the whole ring are computed, so the
  // result does not depend on their order. For example, the single row 10, gap, gap, 40 becomes
  // 10, 10, 40, 40, as neither gap counts the other.
  void FillGaps() {
    std::vector<int> currentGapRing;
    for (int cell = 0; cell < static_cast<int>(_cellStates.size()); ++cell)
      if (CellStateAt(cell) == HAS_HEIGHT) QueueGapsAround(cell, currentGapRing);
    while (!currentGapRing.empty()) {
      std::vector<float> ringHeights;
      for (const int cell : currentGapRing) ringHeights.push_back(MeanHeightAround(cell));
      for (std::size_t i = 0; i < currentGapRing.size(); ++i) HeightAt(currentGapRing[i]) = ringHeights[i];
      for (const int cell : currentGapRing) CellStateAt(cell) = HAS_HEIGHT;
      std::vector<int> nextGapRing;
      for (const int cell : currentGapRing) QueueGapsAround(cell, nextGapRing);
      currentGapRing = std::move(nextGapRing);
    }
  }

 private:
  // GAP and HAS_HEIGHT must stay 0 and 1, because the decoder's mask is used directly as the
  // states. QUEUED keeps a cell from entering a ring twice.
  enum State : unsigned char { GAP, HAS_HEIGHT, QUEUED };
  unsigned char& CellStateAt(int cell) { return _cellStates[static_cast<std::size_t>(cell)]; }
  float& HeightAt(int cell) { return _terrain.Heights[static_cast<std::size_t>(cell)]; }

  // The limits cut the 3 × 3 block off at the grid's edges. With 4 columns, cell 5 is row 1,
  // column 1, while the corner cell 0 visits just 0, 1, 4 and 5.
  template <class Visit>
  void VisitCellAndNeighbours(int cell, Visit visit) const {
    const int row = cell / _terrain.Columns, column = cell % _terrain.Columns;
    for (int r = std::max(row - 1, 0); r <= std::min(row + 1, _terrain.Rows - 1); ++r)
      for (int c = std::max(column - 1, 0); c <= std::min(column + 1, _terrain.Columns - 1); ++c)
        visit(r * _terrain.Columns + c);
  }
  void QueueGapsAround(int cell, std::vector<int>& ring) {
    VisitCellAndNeighbours(cell, [&](int other) {
      if (CellStateAt(other) != GAP) return;
      CellStateAt(other) = QUEUED;
      ring.push_back(other);
    });
  }
  float MeanHeightAround(int cell) {
    float heightSum = 0, heightCount = 0;
    VisitCellAndNeighbours(cell, [&](int other) {
      if (CellStateAt(other) != HAS_HEIGHT) return;
      heightSum += HeightAt(other);
      ++heightCount;
    });
    // The count is at least 1, because a cell is queued only next to a cell that has a height.
    return heightSum / heightCount;
  }

  EllipsoidData& _terrain;
  std::vector<unsigned char> _cellStates;
};

}  // namespace

EllipsoidData LercToEllipsoidData(std::string_view lercData) {
  const auto* blob = reinterpret_cast<const unsigned char*>(lercData.data());
  const auto blobSize = static_cast<unsigned>(lercData.size());
  std::array<unsigned, INFO_ARRAY_SIZE> blobInfo{};
  std::array<double, DATA_RANGE_ARRAY_SIZE> heightRange{};
  ThrowIfFailed(
      lerc_getBlobInfo(blob, blobSize, blobInfo.data(), heightRange.data(), INFO_ARRAY_SIZE, DATA_RANGE_ARRAY_SIZE));
  if (blobInfo[COLUMNS] > MAX_CELLS_PER_SIDE || blobInfo[ROWS] > MAX_CELLS_PER_SIDE)
    throw std::runtime_error("The terrain blob is larger than any tile.");
  if (blobInfo[BANDS] != 1 || blobInfo[DEPTH] != 1)
    throw std::runtime_error("The terrain blob holds more than one layer of heights.");

  EllipsoidData terrain;
  terrain.Columns = static_cast<int>(blobInfo[COLUMNS]);
  terrain.Rows = static_cast<int>(blobInfo[ROWS]);
  terrain.Min = static_cast<float>(heightRange[LOWEST]);
  terrain.Max = static_cast<float>(heightRange[HIGHEST]);
  std::vector<double> heights(static_cast<std::size_t>(terrain.Columns) * static_cast<std::size_t>(terrain.Rows));
  std::vector<unsigned char> validHeightMask(heights.size());
  // The decoder writes one mask byte and one double per cell, so both vectors must already have
  // their full size.
  ThrowIfFailed(lerc_decodeToDouble(blob, blobSize, 1, validHeightMask.data(), 1, terrain.Columns, terrain.Rows, 1,
                                    heights.data()));
  for (std::size_t i = 0; i < heights.size(); ++i)
    if (!ValidHeight(heights[i])) validHeightMask[i] = 0;  // surveys may store a special number for a missing height
  const auto gapCount = static_cast<std::size_t>(std::ranges::count(validHeightMask, 0));
  // With no height at all, GapFiller would have nowhere to begin, so Heights stays empty.
  if (gapCount == heights.size()) return terrain;
  terrain.Heights.assign(heights.begin(), heights.end());
  if (gapCount > 0) GapFiller(terrain, std::move(validHeightMask)).FillGaps();
  return terrain;
}

}  // namespace plom
