// The formats in which nodes come, all little-endian. Whatever a file tells is checked before it is used.
#pragma once

#include "BinConverter.h"

namespace plom {

// Triangles with three vertices of their own, and the range of triangles of each element. n vertices, c elements:
//   int32 n · int32 c · n × 3 float position · n × 3 float normal · n × 2 float texture place · n × 4 byte colour ·
//   n × 4 uint16 region, if the node has them · c × int64 element · c × 2 int32 first and last triangle
// Stored are x east, y north, z up. One chunk for each element that can be selected, else one for all.
class I3sMeshConverter : public BaseBinConverter {
 public:
  std::vector<Conversion> Plan(const BimNodeViewModel& node, const NodeResources& resources) const override;
};

// One chunk after the other, each an element in one colour. i indices, n vertices:
//   int32 size of all this · int64 element · red, green, blue, 255 - alpha · int32 i · int32 n · i × int32 ·
//   n × 3 double position · n × 3 float normal · n × 2 float texture place
// Stored are x east, y north, z up.
class IModelConverter : public BaseBinConverter {
 public:
  std::vector<Conversion> Plan(const BimNodeViewModel& node, const NodeResources& resources) const override;
};

// Binary glTF 2.0: always one chunk, whose meshes are the nodes of the file. A file that refers to other files, or
// needs an extension that changes the shape, is refused; pictures that cannot be had are left out.
class GlbModelConverter : public BaseBinConverter {
 public:
  std::vector<Conversion> Plan(const BimNodeViewModel& node, const NodeResources& resources) const override;
};

}  // namespace plom
