#include "LercDecode.h"

#include <Lerc_c_api.h>

namespace plom {
namespace {

constexpr int MAXIMUM_SIDE = 4096;  // cells; a tile has some hundred

// What the library tells about a blob, in the order of its information array.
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

void Check(lerc_status status) {
  if (status != 0) throw std::runtime_error("The terrain blob cannot be read, status " + std::to_string(status) + ".");
}

}  // namespace

EllipsoidData LercToEllipsoidData(std::string_view lercData) {
  const auto* blob = reinterpret_cast<const unsigned char*>(lercData.data());
  const auto size = static_cast<unsigned>(lercData.size());
  std::array<unsigned, INFO_ARRAY_SIZE> info{};
  std::array<double, DATA_RANGE_ARRAY_SIZE> range{};
  Check(lerc_getBlobInfo(blob, size, info.data(), range.data(), INFO_ARRAY_SIZE, DATA_RANGE_ARRAY_SIZE));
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
  std::vector<unsigned char> mask(heights.size());  // unused; without it the library refuses blobs with gaps
  Check(lerc_decodeToDouble(blob, size, 1, mask.data(), 1, data.Columns, data.Rows, 1, heights.data()));
  data.Heights.assign(heights.begin(), heights.end());
  return data;
}

}  // namespace plom
