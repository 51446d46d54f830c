#include "LercDecode.h"

#include <Lerc_c_api.h>

#include "ShownHeights.h"

namespace plom {
namespace {

constexpr int MAXIMUM_SIDE = 4096;  // cells; tiles have a few hundred

// Indices of the numbers with which the compression library describes a blob of heights.
enum Info {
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
enum DataRange { LOWEST, HIGHEST, TOLERANCE, DATA_RANGE_ARRAY_SIZE };

void ThrowIfFailed(lerc_status status) {
  if (status != 0) throw std::runtime_error("The terrain blob cannot be read, status " + std::to_string(status) + ".");
}

// Fills cells without data, such as water, the ground below buildings, and the area beyond the edge of a survey. Begins
// next to the valid cells and goes on ring by ring. Each cell gets the mean height of its neighbours that have one.
class GapFiller {
 public:
  // The mask has one number for each cell: 0 if the cell has no height.
  GapFiller(EllipsoidData& data, std::vector<unsigned char> mask) : _data(data), _cellStates(std::move(mask)) {}

  void Run() {
    std::vector<int> currentRing;
    for (int cell = 0; cell < static_cast<int>(_cellStates.size()); ++cell)
      if (StateAt(cell) == HAS_HEIGHT) QueueGapsAround(cell, currentRing);
    while (!currentRing.empty()) {
      std::vector<float> heights;
      for (const int cell : currentRing) heights.push_back(MeanAround(cell));
      for (std::size_t i = 0; i < currentRing.size(); ++i) HeightAt(currentRing[i]) = heights[i];
      for (const int cell : currentRing) StateAt(cell) = HAS_HEIGHT;
      std::vector<int> nextRing;
      for (const int cell : currentRing) QueueGapsAround(cell, nextRing);
      currentRing = std::move(nextRing);
    }
  }

 private:
  enum State : unsigned char { GAP, HAS_HEIGHT, QUEUED };
  unsigned char& StateAt(int cell) { return _cellStates[static_cast<std::size_t>(cell)]; }
  float& HeightAt(int cell) { return _data.Heights[static_cast<std::size_t>(cell)]; }

  template <class Visit>
  void VisitAround(int cell, Visit visit) const {
    const int row = cell / _data.Columns, column = cell % _data.Columns;
    for (int r = std::max(row - 1, 0); r <= std::min(row + 1, _data.Rows - 1); ++r)
      for (int c = std::max(column - 1, 0); c <= std::min(column + 1, _data.Columns - 1); ++c)
        visit(r * _data.Columns + c);
  }
  void QueueGapsAround(int cell, std::vector<int>& ring) {
    VisitAround(cell, [&](int other) {
      if (StateAt(other) != GAP) return;
      StateAt(other) = QUEUED;
      ring.push_back(other);
    });
  }
  float MeanAround(int cell) {
    float sum = 0, count = 0;
    VisitAround(cell, [&](int other) {
      if (StateAt(other) != HAS_HEIGHT) return;
      sum += HeightAt(other);
      ++count;
    });
    return sum / count;
  }

  EllipsoidData& _data;
  std::vector<unsigned char> _cellStates;
};

}  // namespace

EllipsoidData LercToEllipsoidData(std::string_view lercData) {
  const auto* blob = reinterpret_cast<const unsigned char*>(lercData.data());
  const auto size = static_cast<unsigned>(lercData.size());
  std::array<unsigned, INFO_ARRAY_SIZE> info{};
  std::array<double, DATA_RANGE_ARRAY_SIZE> range{};
  ThrowIfFailed(lerc_getBlobInfo(blob, size, info.data(), range.data(), INFO_ARRAY_SIZE, DATA_RANGE_ARRAY_SIZE));
  if (info[COLUMNS] > MAXIMUM_SIDE || info[ROWS] > MAXIMUM_SIDE)
    throw std::runtime_error("The terrain blob is larger than any tile.");
  if (info[BANDS] != 1 || info[DEPTH] != 1)
    throw std::runtime_error("The terrain blob holds more than one layer of heights.");

  EllipsoidData data;
  data.Columns = static_cast<int>(info[COLUMNS]);
  data.Rows = static_cast<int>(info[ROWS]);
  data.Min = static_cast<float>(range[LOWEST]);
  data.Max = static_cast<float>(range[HIGHEST]);
  std::vector<double> heights(static_cast<std::size_t>(data.Columns) * static_cast<std::size_t>(data.Rows));
  std::vector<unsigned char> mask(heights.size());
  ThrowIfFailed(lerc_decodeToDouble(blob, size, 1, mask.data(), 1, data.Columns, data.Rows, 1, heights.data()));
  for (std::size_t i = 0; i < heights.size(); ++i)
    if (!ValidHeight(heights[i])) mask[i] = 0;  // surveys may store a special number for a missing height
  const auto gapCount = static_cast<std::size_t>(std::ranges::count(mask, 0));
  if (gapCount == heights.size()) return data;
  data.Heights.assign(heights.begin(), heights.end());
  if (gapCount > 0) GapFiller(data, std::move(mask)).Run();
  return data;
}

}  // namespace plom
