// Converters for the file formats of nodes. All numbers are little-endian. Everything in a file is checked before it is
// used.
#pragma once

#include "BinConverter.h"

namespace plom {

// Each triangle has three vertices of its own, and each element a range of triangles. n vertices and c elements
// are stored like this:
//   int32 n · int32 c · n × 3 float position · n × 3 float normal · n × 2 float texture coordinates ·
//   n × 4 byte colour · n × 4 uint16 region, if the node has them · c × int64 element ·
//   c × 2 int32 first and last triangle
// In the file, x is east, y north and z up. There is one chunk for each element if the user can select elements, or
// else one chunk for all.
class I3sMeshConverter : public BaseBinConverter {
 public:
  std::vector<Conversion> CreateConversions(const BimNodeViewModel& node,
                                            const NodeResources& resources) const override;
};

// Each chunk is an element with one colour. A chunk with i indices and n vertices is stored like this:
//   int32 size of the chunk · int64 element · red, green, blue, 255 - alpha · int32 i · int32 n · i × int32 ·
//   n × 3 double position · n × 3 float normal · n × 2 float texture coordinates
// In the file, x is east, y north and z up.
class IModelConverter : public BaseBinConverter {
 public:
  std::vector<Conversion> CreateConversions(const BimNodeViewModel& node,
                                            const NodeResources& resources) const override;
};

// Binary glTF 2.0. There is always one chunk; its meshes are the nodes of the file. Leaves out missing or unsupported
// textures, and meshes in an unsupported format. Throws std::runtime_error if all meshes are left out, or if geometry
// is in another file.
class GlbModelConverter : public BaseBinConverter {
 public:
  std::vector<Conversion> CreateConversions(const BimNodeViewModel& node,
                                            const NodeResources& resources) const override;
};

}  // namespace plom
